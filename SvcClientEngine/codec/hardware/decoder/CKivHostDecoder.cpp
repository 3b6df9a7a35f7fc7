#include "CKivHostDecoder.h"

#include <algorithm>

#include "CKivHostLink.h"
#include "IKivVideoSample.h"
#include "KivMediaUtil.h"
#include "KivProcessState.h"
#include "KoThread.h"

namespace torva {
namespace {

thread_local uint32_t t_calls = 0;  // of hosts' decoders, that this thread is in

// For what may wait until others have left the engine: not even timers wait for it.
void RunOnOwnThread(std::function<void()> call) {
    AKoThread* thread = nullptr;
    if (CreateUserTaskThread("host_decoder", &thread) != ZEL_S_OK) return KivPostInvokeEvent(std::move(call));
    KoPostInvoke(thread, [thread, call = std::move(call)] {
        call();
        thread->Stop();
        thread->Destory();
    });
}

}  // namespace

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
        if (result == ZEL_S_OK) Tell([&](IKivVideoDecoderSink& owner) { owner.OnDecoded(sample.Get(), 0); });
        return ZEL_S_OK;
    }
    KivResult OnRequestKeyFrame(uint32_t needed) override {
        if (needed) Tell([](IKivVideoDecoderSink& owner) { owner.OnKeyFrameLost(); });
        return ZEL_S_OK;
    }

    void Silence() { m_owner.Set(nullptr); }
    bool IsInCall() const { return m_calls != 0; }

private:
    template <class Function>
    void Tell(Function function) {
        ++t_calls;
        ++m_calls;
        m_owner.Call(function);
        --m_calls;
        --t_calls;
    }

    CKivHostLink<IKivVideoDecoderSink> m_owner;
    std::atomic<uint32_t> m_calls{0};
};

std::shared_ptr<IKivHWDecoder> CKivHostDecoder::Create(IKivVideoDecoderSink* sink) {
    const std::shared_ptr<CKivHostDecoder> decoder(new CKivHostDecoder(sink));
    KivProcessState& state = KivGetProcessState();
    const std::lock_guard lock(state.hw_media_codec_lock);
    if (!state.hw_media_codec_factory) {
        KivLog(0, "CKivHWDecodeAdapter::Init failed, since g_HWMediaCodecLock is not registered");
        return nullptr;
    }
    state.hw_media_codec_factory("lumiform", &decoder->m_codec, decoder->m_sink.get());
    if (!decoder->m_codec) {
        KivLog(0, "CKivHWDecodeAdapter::Init failed, since m_pExternalDecoder is NULL");
        return nullptr;
    }
    decoder->m_codec->SetSink(decoder->m_sink.get());
    return decoder;
}

CKivHostDecoder::CKivHostDecoder(IKivVideoDecoderSink* sink)
    : m_sink(std::make_shared<CKivHostDecoderSink>(sink)) {}

CKivHostDecoder::~CKivHostDecoder() {
    if (!m_codec) return;
    const auto end = [codec = m_codec, sink = m_sink] {
        codec->SetSink(nullptr);
        codec->Destroy();
    };
    // The host may wait in there for the thread that is still in a call, which may be this one. Where several
    // decoders share a thread, that may also be one in the call of another.
    m_sink->IsInCall() || t_calls != 0 ? RunOnOwnThread(end) : end();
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
