#include "CAIDetector.h"

#include "KivLog.h"

namespace torva {

KivPtr<CAIDetector::Engine> CAIDetector::Make() {
    if (KivPtr<Engine> engine = m_engine.Get()) return engine;
    const KivPtr made(new Engine(m_report, m_source.Identity().GetCallID()));
    if (made->Init() != ZEL_S_OK) return nullptr;
    return m_engine.Use([&](auto& engine) {
        if (!engine) engine = made;  // else another thread was faster
        return engine;
    });
}

bool CAIDetector::Enable(bool on) {
    m_enabled = on && Make();
    Begin();
    return m_enabled == on;
}

KivPtr<CAIDetector::Engine> CAIDetector::Get() const {
    return m_enabled ? m_engine.Get() : nullptr;
}

void CAIDetector::Begin() {
    if (!m_enabled || !m_source.started) return;
    const ConfigData type(static_cast<int32_t>(m_source.content_type));
    m_store.SetZelConfig("VideoContentDetectionTypeInit", type, 6, true, false);
}

void CAIDetector::End() {
    if (m_enabled) m_store.SetZelConfig("VideoContentDetectionEnd", ConfigData(0), 6, true, false);
}

KivRect CAIDetector::FindRegion(IKivVideoSample* picture) {
    if (!m_finds_regions) return {};
    const KivPtr<Engine> engine = Make();
    if (!engine) {
        KivLogThis(0,
                   "CKivVideoSourceChannel::VideoProcessForSharing: "
                   "m_pCKivAIBasedContentDetectionWrapper failed");
        m_finds_regions = false;
        return {};
    }
    engine->ScreenRoIDetection(picture);
    return engine->GetScreenRoI();
}

}  // namespace torva
