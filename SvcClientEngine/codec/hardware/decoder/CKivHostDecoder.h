#pragma once

#include <array>
#include <memory>

#include "IHWMediaCodec.h"
#include "IKivHWDecoder.h"

namespace torva {

class CKivHostDecoderSink;

// A decoder that the host has registered. Its pictures go to the sink at once, on whichever thread they come.
class CKivHostDecoder final : public IKivHWDecoder {
public:
    // Null: the host has none. The sink is not called after Silence.
    static std::shared_ptr<IKivHWDecoder> Create(IKivVideoDecoderSink* sink);
    // The host may wait for its own threads meanwhile, and they for the engine: no lock may be held.
    ~CKivHostDecoder() override;

    KivResult Reset(const KivAccessUnit& unit) override;
    void SetFrameInfo(uint32_t time_stamp, uint32_t csi, uint32_t vid, const KivViewInfo& view) override;
    KivResult DecodeFrame(const KivAccessUnit& unit) override;
    void Silence() override;

private:
    explicit CKivHostDecoder(IKivVideoDecoderSink* sink);

    const std::shared_ptr<CKivHostDecoderSink> m_sink;  // the host calls it until Destroy has returned
    zel::IHWMediaCodec* m_codec = nullptr;
    uint8_t m_pps[zel::kHWMediaMostPps][zel::kHWMediaMostSetBytes];
    std::array<uint32_t, zel::kHWMediaMostPps> m_pps_lengths{};
};

}  // namespace torva
