#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "CKivDataDumpFile.h"
#include "IKivEncoder.h"
#include "IKivRtpChannel.h"
#include "KivEncodeParam.h"
#include "MediaSourceInfo.h"

namespace torva {

// How an RTP stack names a KivCodecType.
KivRtpCodec ConvertCodeType(uint32_t codec_type);

// Hands what an encoder makes to the RTP stack, a record for each unit, and adds the units that tell receivers
// about the source. Nothing is copied.
//
// Its user serialises all calls but those that any thread may make.
class CKivRtpPacker final : public IKivDataSink {
public:
    CKivRtpPacker();
    ~CKivRtpPacker();
    CKivRtpPacker(const CKivRtpPacker&) = delete;
    CKivRtpPacker& operator=(const CKivRtpPacker&) = delete;

    // Null: units are refused. It is not referenced.
    void SetRecordSink(IKivRtpMedia* sink) { m_sink = sink; }
    void SetMaxPayloadSize(uint32_t bytes) { m_max_payload_size = bytes; }  // only to count larger ones; 0: any
    void SetMediaSourceInfo(const MediaSourceInfo& info) { m_source_info = info; }

    KivResult OnOutputData(const KivEncodedOutput* output) override;
    KivResult GetMetadataUnit(uint32_t kind, const KivEncodedOutput* output, KivMetadataUnit* unit) override;

    // Any thread
    void SetSharpness(uint32_t sharpness) { m_iSharpnessValue = sharpness; }  // 0 to 100
    void SetStackCodec(uint32_t codec) { m_stack_codec = codec; }  // KivRtpCodec; with AV1 nothing is dumped
    // The low bits of time stamps are quarter turns.
    void SetRotationInTimeStamp(bool on) { m_rotation_in_time_stamp = on; }
    uint32_t GetOversizeCount() const { return m_oversize_count; }

private:
    // What a stream's receivers were last told.
    struct Told {
        std::optional<uint32_t> sharpness;
        uint32_t pictures_since = 0;
        std::optional<MediaSourceInfo> source_info;
    };
    struct Dump {
        std::unique_ptr<CKivDataDumpFile> file;
        uint64_t opened = 0;  // ms: when that was tried; 0: not yet
    };

    void GetSharpnessUnit(const KivEncodedOutput& output, Told& told, KivMetadataUnit& unit);
    void MediaSourceInfoMetaData(const KivEncodedOutput& output, Told& told, KivMetadataUnit& unit);
    void DumpUnit(const KivEncodedOutput& output, const uint8_t* unit, uint32_t length);

    IKivRtpMedia* m_sink = nullptr;
    uint32_t m_max_payload_size = 0;
    MediaSourceInfo m_source_info{};
    std::array<Told, kMaxEncodeStreams> m_told;
    std::array<Dump, kMaxEncodeStreams> m_dumps;
    std::vector<uint8_t> m_unit;  // the last one that was given out

    std::atomic<uint32_t> m_iSharpnessValue{100};
    std::atomic<uint32_t> m_stack_codec{~0u};
    std::atomic<uint32_t> m_oversize_count{0};
    std::atomic<bool> m_rotation_in_time_stamp{false};
};

}  // namespace torva
