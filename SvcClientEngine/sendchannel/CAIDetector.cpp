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

// The engine hears of all three while it isn't enabled, too: it may be again.
void CAIDetector::Begin() {
    if (!m_source.started) return;
    const uint32_t type = m_source.content_type;
    if (const KivPtr<Engine> engine = m_engine.Get()) engine->Judge().OnInitialType(type);
    if (m_enabled) Write("VideoContentDetectionTypeInit", type);
}

void CAIDetector::OnSwitched(uint32_t type) {
    if (const KivPtr<Engine> engine = m_engine.Get()) engine->Judge().OnSwitched(type);
    Write("VideoContentDetectionTypeSwitch", type);
}

void CAIDetector::End() {
    if (const KivPtr<Engine> engine = m_engine.Get()) engine->Judge().OnEnd();
    if (m_enabled) Write("VideoContentDetectionEnd", 0);
}

void CAIDetector::Write(const char* key, uint32_t type) {
    m_store.SetZelConfig(key, ConfigData(static_cast<int32_t>(type)), 6, true, false);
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
