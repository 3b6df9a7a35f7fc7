#pragma once

#include "CKivParsingDecoder.h"

namespace torva {

// Decodes nothing: hands every NAL unit on, with the size of its pictures, for a stream that is relayed.
class CKivH264SvcParser : public CKivParsingDecoder {
public:
    explicit CKivH264SvcParser(IKivVideoSampleAllocator* allocator)
        : CKivParsingDecoder("CKivH264SvcParser", allocator) {}

    KivResult Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                   IKivVideoDecoderSink* sink) override;
    KivResult Uninit() override;
    KivResult Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length, uint8_t* units_out,
                          uint8_t last_unit) override;

    // Of the unit behind a start code of any length; 0 when there is none.
    static uint8_t GetNalTypeAfterStartCode(const uint8_t* bytes, int32_t length);

private:
    ~CKivH264SvcParser() override;
    KivResult HandleParseError(int32_t state, uint32_t time_stamp);
    void ScanForParamSets(const CodecParseInfo& info) const;
};

}  // namespace torva
