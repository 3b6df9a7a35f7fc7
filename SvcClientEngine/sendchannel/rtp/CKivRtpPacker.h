#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "CKivDumpStream.h"
#include "IKivEncoder.h"
#include "IKivRtpChannel.h"
#include "KivEncodeParam.h"
#include "MediaSourceInfo.h"

namespace torva {

// What RTP stacks call a codec of the engine; KIV_RTP_NO_CODEC for what they don't carry.
KivRtpCodec ConvertCodeType(uint32_t codec_type);

// The way from an encoder to the RTP stack: one record for each unit, which points into the encoder's buffer.
// Ahead of a picture it tells the receivers of each stream what they should know of its source.
class CKivRtpPacker final : public IKivDataSink {
public:
    // These are called with the lock that serialises the encoder's calls.
    KivResult OnOutputData(const KivEncodedOutput* output) override;
    KivResult GetMetadataUnit(uint32_t kind, const KivEncodedOutput* output, KivMetadataUnit* unit) override;
    // Not referenced. Null detaches, also from inside a call to it.
    void SetRecordSink(IKivRtpMedia* media) { m_sink = media; }
    void SetMaxPayloadSize(uint32_t bytes) { m_max_payload_size = bytes; }  // 0: no limit
    void SetMediaSourceInfo(const MediaSourceInfo& source) { m_source_info = source; }

    // These come from any thread.
    void SetSharpness(uint8_t sharpness) { m_sharpness = sharpness; }  // as ContentInfo has it
    void SetRotationInTimeStamp(bool on) { m_rotation_in_time_stamp = on; }
    // The stack's, a KivRtpCodec. It goes into dumps; with AV1 there are none.
    void SetStackCodec(uint32_t codec) { m_stack_codec = codec; }
    // Units so far that were larger than the payload size; they are sent all the same.
    uint32_t GetOversizeCount() const { return m_oversize_count; }

private:
    // What the receivers of a stream were last told.
    struct Told {
        std::optional<uint8_t> sharpness;
        uint32_t pictures_since = 0;
        MediaSourceInfo source_info{};
    };

    struct Dump : CKivDumpStream {
        Dump() : CKivDumpStream(KIV_DUMP_ENCODED_TO_RTP, {.ms = 5000}) {}
    };

    bool WriteSharpness(const KivEncodedOutput& output, Told& told);
    bool WriteMediaSource(const KivEncodedOutput& output, Told& told);
    void DumpUnit(const KivEncodedOutput& output, const uint8_t* unit, uint32_t length);

    IKivRtpMedia* m_sink = nullptr;
    uint32_t m_max_payload_size = 0;
    MediaSourceInfo m_source_info{};
    std::array<Told, kMaxEncodeStreams> m_told;
    std::vector<uint8_t> m_unit;
    std::array<Dump, kMaxEncodeStreams> m_dumps;  // of each stream

    std::atomic<uint8_t> m_sharpness{100};
    std::atomic<bool> m_rotation_in_time_stamp{false};
    std::atomic<uint32_t> m_stack_codec{~0u};
    std::atomic<uint32_t> m_oversize_count{0};
};

}  // namespace torva
