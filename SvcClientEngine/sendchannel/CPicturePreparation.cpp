#include "CPicturePreparation.h"

#include "CHostNotifier.h"
#include "KivLog.h"
#include "KivVideoTypes.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint32_t kSmallSourceNoticeMs = 15000;

KivPtr<IKivVideoSampleAllocator> MakePool() {
    KivPtr<IKivVideoSampleAllocator> pool;
    CreateVideoSampleAllocator(64, pool.Out());
    return pool;
}

}  // namespace

CPicturePreparation::CPicturePreparation(const KivSourceSettings& source, CHostNotifier& notifier)
    : m_source(source), m_notifier(notifier), m_fitter(MakePool()) {}

void CPicturePreparation::Open(void* owner) {
    m_library = KivCreateVideoProcess(owner);
    if (!m_library) return;
    const uint32_t keep_memory = 1;
    m_library->Init(VP_METHOD_SCALE, nullptr, 0);
    m_library->SetOption(VP_METHOD_SCALE, VP_OPTION_SCALE_KEEP_MEMORY, &keep_memory);
    m_library->Init(VP_METHOD_CONTENT_DETECTION, nullptr, 0);
    const VPDenoiseConfiguration denoiser{
        1280, 720, KivDescribeForVideoProcess({.video_type = zel::ZelI420}).format, VP_DENOISE_OFF_MODE};
    m_library->Init(VP_METHOD_DENOISE, &denoiser, 0);
    KivLogThis(2, "CKivVideoSourceChannel::Initialize, VPDenoiseMode = VP_DENOISE_OFF_MODE");
}

void CPicturePreparation::Close() {
    if (!m_library) return;
    for (const VPMethod method :
         {VP_METHOD_CONTENT_DETECTION, VP_METHOD_DENOISE, VP_METHOD_SCENE_CHANGE, VP_METHOD_SCALE}) {
        m_library->Uninit(method);
    }
    m_library.reset();
}

KivPtr<IKivVideoSample> CPicturePreparation::DownsampleFrame(IKivVideoSample* picture, KivPictureSize stream) {
    if (!m_library || stream.width == 0 || stream.height == 0) return nullptr;
    const KivVideoFormat format = KivGetFormat(picture);
    const KivPictureSize size{format.width, format.height};
    const KivPictureSize target = CKivPictureFitter::FitStream(stream, size);
    const bool scalable = format.video_type == zel::ZelI420 || format.video_type == zel::ZelRGBPlanar;
    if (target == size || !scalable) {
        ForgetSmallSource();
        return nullptr;
    }
    if (size.width <= target.width || size.height <= target.height) {
        KivLogEvery(
            30, 1, "CKivVideoSourceChannel::DownsampleFrame(IKivVideoSample),source frame size: ", size.width,
            "x", size.height, " is not larger than target frame size: ", target.width, "x", target.height);
        OnSmallSource();
        return nullptr;
    }
    ForgetSmallSource();
    const uint8_t lanczos = m_source.lanczos;
    if (lanczos != m_lanczos && m_library->SetOption(VP_METHOD_SCALE, VP_OPTION_SCALE_LANCZOS, &lanczos) == 0) {
        m_lanczos = lanczos;
    }
    KivPtr<IKivVideoSample> smaller;
    const KivResult result = m_fitter.Scale(picture, target, *m_library, smaller.Out());
    if (result == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(30, 0,
                    "CKivVideoSourceChannel::DownsampleFrame(IKivVideoSample),Failed to GetSample on "
                    "VideoSampleAllocator!");
    } else if (result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivVideoSourceChannel::DownsampleFrame(IKivVideoSample), ",
                    format.video_type == zel::ZelI420 ? "I420" : "RGBP", " downsample failure!, ret=", result);
    } else {
        m_downsample_ms = ReadTime(VP_METHOD_SCALE);
    }
    return smaller;
}

void CPicturePreparation::OnSmallSource() {
    if (!m_source.IsSharing()) return;
    const uint64_t now = KivNowMs();
    if (m_small_since == 0) {
        m_small_since = now;
        m_small_told = false;
    } else if (now - m_small_since >= kSmallSourceNoticeMs && !m_small_told && m_notifier.HasSink()) {
        m_small_told = true;
        m_notifier.Tell(CHostNotifier::kSourceTooSmall, [](IKivVideoSourceChannelNotifySink& sink) {
            sink.OnEncoderFailure(ZEL_E_SEND_STALLED, 0);
        });
    }
}

KivResult CPicturePreparation::Convert(KivPtr<IKivVideoSample>& picture, uint32_t video_type) {
    KivPtr<IKivVideoSample> converted;
    const KivResult result = m_fitter.Convert(picture.Get(), video_type, converted.Out());
    if (result == ZEL_S_OK) picture = std::move(converted);
    return result;
}

KivResult CPicturePreparation::ConvertToI420(KivPtr<IKivVideoSample>& picture) {
    const KivVideoFormat format = KivGetFormat(picture.Get());
    if (format.video_type == zel::ZelI420 && format.width % 2 == 0 && format.height % 2 == 0) return ZEL_S_OK;
    const KivResult result = Convert(picture, zel::ZelI420);
    if (result != ZEL_S_OK) KivLogThis(0, "CKivVideoSourceChannel::ConvertToI420 failed, error: ", result);
    return result;
}

KivResult CPicturePreparation::ConvertToRGBP(KivPtr<IKivVideoSample>& picture) {
    if (KivGetFormat(picture.Get()).video_type == zel::ZelRGBPlanar) return ZEL_S_OK;
    const KivResult result = Convert(picture, zel::ZelRGBPlanar);
    if (result != ZEL_S_OK) KivLogThis(0, "CKivVideoSourceChannel::ConvertToRGBP failed, error: ", result);
    return result;
}

KivResult CPicturePreparation::Copy(KivPtr<IKivVideoSample>& picture) {
    const uint32_t type = KivGetFormat(picture.Get()).video_type;
    return Convert(picture, type == zel::ZelRGBPlanar ? type : uint32_t{zel::ZelI420});
}

KivResult CPicturePreparation::DenoiseFrame(IKivVideoSample* picture, uint32_t* noise) {
    if (!m_library) return ZEL_E_INVALIDARG;
    if (KivGetFormat(picture).video_type != zel::ZelI420) return ZEL_S_OK;
    if (m_source.scene_change_type == 3) ResetDenoiser();
    KivResult result = ZEL_S_OK;
    const VPPictureInfo info = KivDescribeForVideoProcess(KivViewSample(picture));
    if (m_library->Process(VP_METHOD_DENOISE, &info, nullptr, 0) != VP_RET_SUCCESS) {
        KivLogEvery(30, 0, "CKivVideoSourceChannel::DenoiseFrame(IKivVideoSample), denosie failure!");
        result = ZEL_E_FAIL;
    } else {
        m_denoise_ms = ReadTime(VP_METHOD_DENOISE);
    }
    if (m_library->GetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_NOISE_LEVEL, noise) != VP_RET_SUCCESS) {
        KivLogEvery(30, 0, "CKivVideoSourceChannel::DenoiseFrame(IKivVideoSample), getnoiselevel failure!");
        result = ZEL_E_FAIL;
    }
    return result;
}

void CPicturePreparation::ResetDenoiser() {
    if (m_library) m_library->SetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_RESET, nullptr);
}

uint32_t CPicturePreparation::ReadTime(VPMethod method) {
    double microseconds = 0;
    if (m_library->GetOption(method, VP_OPTION_PROCESS_TIME, &microseconds) != VP_RET_SUCCESS) return ~0u;
    return static_cast<uint32_t>(microseconds / 1000);
}

CPicturePreparation::Times CPicturePreparation::TakeTimes() {
    return {m_denoise_ms.exchange(~0u), m_downsample_ms.exchange(~0u)};
}

}  // namespace torva
