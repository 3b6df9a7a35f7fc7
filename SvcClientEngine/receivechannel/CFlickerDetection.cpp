#include "CFlickerDetection.h"

#include "CFlickerDetectionIntegrationV1.h"
#include "CFlickerDetectionIntegrationV2.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {

CFlickerDetection::CFlickerDetection(CReceiveMetrics& metrics, CListenNotifier& notifier,
                                     KivPtr<IKivVideoSampleAllocator> pool)
    : m_metrics(metrics), m_notifier(notifier), m_fitter(std::move(pool)) {}

void CFlickerDetection::SetLibrary(IVideoProcess* library) {
    const std::lock_guard lock(m_mutex);
    m_integration.reset();
    m_library = library;
}

KivResult CFlickerDetection::Enable(bool on, const zelStore::ZelConfigHelper& store) {
    const uint32_t session_type = store.GetZelSessionType();
    // In a meeting's camera streams the store has to allow it.
    const bool allowed = session_type != zel::ZelSessionV || store.GetFeatureToggle(zelStore::EnableFDForVideo);
    const std::lock_guard lock(m_mutex);
    m_session_type = session_type;
    m_wanted = on;
    m_enabled = on && allowed;
    if (!m_enabled) {
        // Where the store doesn't allow it, hosts hear only the end of what they were told before.
        if (allowed) {
            m_notifier.TellFlicker(false, session_type);
        } else {
            m_notifier.EndFlicker();
        }
        if (m_integration) m_integration->Uninit();
        return ZEL_S_OK;
    }
    if (!m_library) return ZEL_E_MODULE_INIT;
    const bool second = static_cast<bool>(store.GetFeatureToggle(zelStore::FlickerDetectionV2));
    if (!m_integration || m_integration->GetVersion() != (second ? 2u : 1u)) {
        if (second) {
            m_integration = std::make_unique<CFlickerDetectionIntegrationV2>(*m_library);
        } else {
            m_integration = std::make_unique<CFlickerDetectionIntegrationV1>(*m_library);
        }
    }
    m_integration->Uninit();
    const KivResult result = m_integration->Init(1280, 720);
    m_integration->Reset();
    m_notifier.EndFlicker();
    KivLogThis(2,
               "CKivVideoListenChannel::InitializeFlickerDetectionModule(), Create flicker detection module in "
               "VideoProcess, bUseFlickerDetectionV2=",
               second, ", sessionType=", session_type);
    return result;
}

void CFlickerDetection::OnStreamChanged() {
    const std::lock_guard lock(m_mutex);
    if (!m_enabled) return;
    if (m_integration) m_integration->Reset();
    m_notifier.EndFlicker();
}

void CFlickerDetection::Detect(IKivVideoSample* picture) {
    if (!m_enabled) return;
    const std::lock_guard lock(m_mutex);
    if (!m_enabled || !m_integration) return;
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    KivPtr<IKivVideoSample> converted(picture);
    if (format.video_type != zel::ZelI420 &&
        m_fitter.Convert(picture, zel::ZelI420, converted.Out()) != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivVideoListenChannel::OnDecoded, Failed convert colorspace from ",
                    format.video_type, " to I420 in flicker detection");
        return;
    }
    if (const KivResult result = DoFlickerDetection(converted.Get()); result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivVideoListenChannel::OnDecoded, Failed DoFlickerDetection , ret=", result);
    }
}

KivResult CFlickerDetection::DoFlickerDetection(IKivVideoSample* picture) {
    const uint64_t start = timer_fact<tick_policy>::now();
    uint8_t flickering = 0;
    uint8_t changed = 0;
    const KivResult result = m_integration->Process(picture, &flickering, &changed, KivNowMs());
    m_metrics.OnFlickerAnalysed(timer_fact<tick_policy>::now() - start, changed && flickering);
    // Also if the analysis failed: a long pause before it has ended the flickering.
    if (changed) m_notifier.TellFlicker(flickering != 0, m_session_type);
    return result;
}

}  // namespace torva
