#pragma once

#include <array>
#include <atomic>

#include "CPnUnknown.h"
#include "IKivEncoder.h"
#include "KivEncoderOption.h"

namespace torva {

// Up to nine strategies that a host switched on; id 0 marks a free entry.
using KivVideoStrategies = std::array<KivVideoStrategy, 9>;

// What all encoders share: their sinks, the metadata units that go ahead of each picture, and the bit-rate log.
// It takes no lock: the owner serialises the calls into one encoder.
class CKivVideoEncoder : public CPnUnknown<IKivEncoder> {
public:
    KivResult GetCodecType(uint32_t* codec_type) override;
    KivResult SetDataSink(IKivDataSink* sink) override;
    KivResult Reserved9() override { return ZEL_E_NOTIMPL; }
    KivResult SetStatistics(const KivEncoderStatistics*) override { return ZEL_E_NOTIMPL; }
    KivResult GetStatistics(KivEncoderStatistics*) override { return ZEL_E_NOTIMPL; }
    KivResult EncodeFrame(IKivVideoSample* sample) override;
    KivResult GetPauseFrame(const KivVideoFormat*, const uint8_t*, int32_t, const uint8_t**,
                            uint32_t*) override {
        return ZEL_E_NOTIMPL;
    }
    KivResult OnLTRRecoveryRequest(const uint8_t*) override { return ZEL_E_NOTIMPL; }
    KivResult OnLTRMarkFeedback(const uint8_t*) override { return ZEL_E_NOTIMPL; }
    KivResult SetOption(uint32_t, const void*) override { return ZEL_E_NOTIMPL; }
    KivResult GetOption(uint32_t, void*) override { return ZEL_E_NOTIMPL; }
    KivResult NotifyDataDropped(uint32_t, uint32_t, uint32_t, uint32_t) override { return ZEL_E_NOTIMPL; }

    virtual KivResult EncodeRawFrame(const KivVideoFormat*, const uint8_t*, uint32_t) { return ZEL_E_NOTIMPL; }
    virtual void ResetBitrateStatistics();

    // False when the table is full, or when an empty one is to be cleared.
    static bool SetStrategy(KivVideoStrategies& table, KivVideoStrategy strategy);

protected:
    CKivVideoEncoder() = default;

    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) override;
    static bool IsValid(const KivEncodeParam& param);  // hosts make them too
    void UpdateParamInfo(const KivEncodeParam& param);
    void ResetSinks();
    void DeliverEncodedFrame(const KivEncodedOutput& output);
    void LogEncodedBitrate(uint32_t codec_type, uint32_t now_ms, uint32_t source_type);

    IKivEncoderSink* m_pEncoderSink = nullptr;
    IKivDataSink* m_pDataSink = nullptr;
    bool m_bHasStreams = false;
    std::atomic<uint32_t> m_eCodecType{1};
    bool m_bInitialized = false;
    KivVideoStrategies m_VideoStrategies{};
    uint32_t m_uBytesInWindow = 0;
    uint32_t m_uAvgEncodeMs = 0;
    uint32_t m_uAvgFrameQp = 0;

private:
    void InsertMetadata(uint32_t kind, const KivEncodedOutput& output);

    uint32_t m_uWindowStartMs = 0;                           // 0: not started
    std::array<uint32_t, 2> m_uMetadataTimeStamp{~0u, ~0u};  // per kind: the picture it was last asked for
};

}  // namespace torva
