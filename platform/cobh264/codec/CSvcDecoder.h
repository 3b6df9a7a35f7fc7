#pragma once

#include <cstdint>
#include <memory>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "CReferenceTracker.h"
#include "CTrace.h"
#include "cobh264.h"

// Decodes access units, or parses them for others to decode, and reports what is damaged.
class CSvcDecoder final : public CodecDecoder {
public:
    int32_t Open(const CodecDecoderOpenRecord* record) override;
    int32_t Close() override;
    int32_t DecodeFrame2(const uint8_t* data, int32_t length, uint8_t* planes[3],
                         CodecPictureInfo* info) override;
    int32_t DecodeParser(const uint8_t* data, int32_t length, CodecParseInfo* info) override;
    int32_t SetParam(int32_t option, const void* value) override;
    int32_t GetParam(int32_t option, void* value) override;
    void Dispose(int32_t destroy) override;

private:
    struct FreeContext {
        void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    };
    struct FreeFrame {
        void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    };
    struct FreePacket {
        void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    };

    bool OpenCodec();
    int32_t KeepInput(const uint8_t* data, int32_t length, uint64_t time_stamp);
    int32_t Decode(uint8_t* planes[3], CodecPictureInfo& info);
    // The state of the last picture; `broken`: decoding met damage inside it.
    int32_t JudgePicture(bool broken);
    struct Outcome {
        bool has_picture;  // in m_frame
        bool broken;
    };
    Outcome Feed(std::span<const uint8_t> access_unit);
    int32_t Report(int32_t state);
    void OutputPicture(uint8_t* planes[3], CodecPictureInfo& info);
    void ReportContent() const;
    void UpdateStatistics(int64_t microseconds);
    int32_t Parse(CodecParseInfo& info);

    int32_t ApplyOption(int32_t option, const void* value);
    int32_t ReadOption(int32_t option, void* value) const;

    CTrace m_trace;
    bool m_open = false;
    bool m_parseOnly = false;
    bool m_conceal = true;
    CodecContentCallback m_content{};

    std::unique_ptr<AVCodecContext, FreeContext> m_codec;
    std::unique_ptr<AVFrame, FreeFrame> m_frame;
    std::unique_ptr<AVPacket, FreePacket> m_packet;
    CReferenceTracker m_tracker;

    std::vector<uint8_t> m_input;  // the access unit and the codec's padding
    int32_t m_inputSize = 0;       // 0: none waits
    uint64_t m_inputTimeStamp = 0;
    std::vector<uint8_t> m_units;  // of the parser
    std::vector<int32_t> m_unitLengths;

    bool m_marked = false;  // the last picture became a long-term reference, as every intact key picture does
    int32_t m_lastIntact = -1;
    int32_t m_lastState = 0;
    CodecDecoderStatistics m_statistics{};
};
