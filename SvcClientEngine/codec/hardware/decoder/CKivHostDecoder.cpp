#include "CKivHostDecoder.h"

#include <algorithm>

#include "CKivHostLink.h"
#include "IKivVideoSample.h"
#include "KivMediaUtil.h"
#include "KivProcessState.h"

namespace torva {

// What the host's decoder calls.
class CKivHostDecoderSink final : public zel::IHWMediaCodecSink {
public:
    explicit CKivHostDecoderSink(IKivVideoDecoderSink* owner) { m_owner.Set(owner); }

    KivResult OnDecodedFrame(IPnUnknown* frame) override {
        if (!frame) return ZEL_E_INVALIDARG;
        void* found = nullptr;
        const KivResult result = frame->QueryInterface(zel::kHWMediaFrameIid, &found);
        if (!found) return ZEL_S_OK;
        const auto sample = KivAdopt(static_cast<IKivVideoSample*>(found));
        // The engine may end this object in there.
        if (result == ZEL_S_OK)
            m_owner.Call([&](IKivVideoDecoderSink& owner) { owner.OnDecoded(sample.Get(), 0); });
        return ZEL_S_OK;
    }
    KivResult OnRequestKeyFrame(uint32_t needed) override {
        if (needed) m_owner.Call([](IKivVideoDecoderSink& owner) { owner.OnKeyFrameLost(); });
        return ZEL_S_OK;
    }

    bool Silence() { return m_owner.Set(nullptr); }  // false: a call to the owner still runs

private:
    CKivHostLink<IKivVideoDecoderSink> m_owner;
};

std::shared_ptr<IKivHWDecoder> CKivHostDecoder::Create(IKivVideoDecoderSink* sink) {
    const auto engine_side = std::make_shared<CKivHostDecoderSink>(sink);
    zel::IHWMediaCodec* codec = nullptr;
    KivProcessState& state = KivGetProcessState();
    const std::lock_guard lock(state.hw_media_codec_lock);
    if (!state.hw_media_codec_factory) {
        KivLog(0, "CKivHWDecodeAdapter::Init failed, since g_HWMediaCodecLock is not registered");
        return nullptr;
    }
    state.hw_media_codec_factory("lumiform", &codec, engine_side.get());
    if (!codec) {
        KivLog(0, "CKivHWDecodeAdapter::Init failed, since m_pExternalDecoder is NULL");
        return nullptr;
    }
    codec->SetSink(engine_side.get());
    return std::make_shared<CKivHostDecoder>(codec, engine_side);
}

CKivHostDecoder::CKivHostDecoder(zel::IHWMediaCodec* codec, std::shared_ptr<CKivHostDecoderSink> sink)
    : m_codec(codec), m_sink(std::move(sink)) {}

CKivHostDecoder::~CKivHostDecoder() {
    const auto end = [codec = m_codec, sink = m_sink] {
        codec->SetSink(nullptr);
        codec->Destroy();
    };
    // This may be the very thread that the host waits for in there.
    m_sink->Silence() ? end() : KivPostInvokeEvent(end);
}

void CKivHostDecoder::Silence() {
    m_sink->Silence();
}

KivResult CKivHostDecoder::Reset(const KivAccessUnit& unit) {
    std::span<const uint8_t> sps;
    uint32_t count = 0;
    bool fits = true;
    unit.ForEachUnit([&](uint8_t type, std::span<const uint8_t> set) {
        if (type != kKivNalSps && type != kKivNalPps) return;
        if (type == kKivNalSps) count = 0;  // those before belong to a lower layer
        fits = fits && set.size() <= zel::kHWMediaMostSetBytes && count < zel::kHWMediaMostPps;
        if (!fits) return;
        if (type == kKivNalSps) {
            sps = set;
        } else {
            std::ranges::copy(set, m_pps[count]);
            m_pps_lengths[count++] = static_cast<uint32_t>(set.size());
        }
    });
    if (!fits) return ZEL_E_FAIL;
    const zel::HWMediaCodecParamSets sets{unit.width, unit.height,          m_pps,
                                          sps.data(), m_pps_lengths.data(), static_cast<uint32_t>(sps.size()),
                                          count};
    m_codec->SetParamSets(&sets);
    return ZEL_S_OK;
}

void CKivHostDecoder::SetFrameInfo(uint32_t time_stamp, uint32_t csi, uint32_t vid, const KivViewInfo& view) {
    KivLog(3, "SetFrameInfo [SEI_VIEW_INFO] control_id=", view.control_id,
           " binocular_output=", view.binocular_output);
    m_codec->SetFrameInfo(time_stamp, csi, vid, &view);
}

KivResult CKivHostDecoder::DecodeFrame(const KivAccessUnit& unit) {
    return m_codec->DecodeFrame(unit.bytes.data(), static_cast<uint32_t>(unit.bytes.size()), unit.time_stamp);
}

}  // namespace torva
