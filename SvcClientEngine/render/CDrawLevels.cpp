#include "CDrawLevels.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "CHookCollector.h"
#include "KoTrace.h"

namespace torva {

namespace {

// Logs the first 150 times that drawers are made.
class LevelTracer {
public:
    LevelTracer(std::atomic<uint32_t>& calls, const char* function, const char* name, uint32_t level)
        : m_tracer(calls < 150 && calls++ < 150 && Write(name, level), false, KivGetTraceModuleName(nullptr),
                   function, m_arguments) {}

private:
    bool Write(const char* name, uint32_t level) {
        CKoTextFormator(m_arguments, sizeof(m_arguments) - 1) << name << "=" << level;
        return true;
    }

    char m_arguments[32]{};
    CKoUtilFuncTracer m_tracer;
};

}  // namespace

void CDrawLevels::SetWindow(HWND window, DWORD thread) {
    m_window = window;
    m_thread = thread;
}

const CDrawLevels::Level* CDrawLevels::Find(uint32_t number) const {
    return &*std::ranges::find(m_levels, number, &Level::number);
}

const CDrawLevels::Level* CDrawLevels::GetLower(uint32_t number) const {
    const Level* const level = Find(number);
    return level == m_levels.data() ? nullptr : level - 1;
}

void CDrawLevels::Renew() {
    ReleaseDraw();
    InitDrawContext();
}

void CDrawLevels::InitDrawContext() {
    static std::atomic<uint32_t> calls{0};
    const LevelTracer tracer(calls, "CKivVideoRenderer::InitDrawContext", "m_nDrawLevel", m_nDrawLevel);
    m_made_time = GetTickCount();
    for (const Level* level = Find(m_nDrawLevel); level; level = GetLower(level->number)) {
        m_level = level->number;
        if (Take(level->make(m_window, this))) return;
    }
}

bool CDrawLevels::UpdateDrawContext(const Level& level) {
    if (level.number == m_level && m_drawer) return true;
    ReleaseDraw();
    static std::atomic<uint32_t> calls{0};
    const LevelTracer tracer(calls, "CKivVideoRenderer::UpdateDrawContext", "nDrawLevel", level.number);
    m_made_time = GetTickCount();
    m_level = level.number;
    return Take(level.make(m_window, this)) || (level.stand_in && Take(level.stand_in(m_window, this)));
}

bool CDrawLevels::Take(std::unique_ptr<CDraw> drawer) {
    if (!drawer) return false;
    m_settings.ApplyDrawSettings(*drawer);
    m_drawer = std::move(drawer);
    return true;
}

// Whoever releases a busy drawer isn't the one who called it: that one deletes it afterwards.
void CDrawLevels::ReleaseDraw() {
    m_action_pending = false;
    std::unique_ptr<CDraw> drawer = std::move(m_drawer);
    if (!drawer) return;
    const bool elsewhere = drawer->NeedReleaseInWindowThread() && !IsWindowThread();
    if (!elsewhere && !drawer->IsBusy()) return;
    m_released.push_back(std::move(drawer));
    CHookCollector::Get().Post(m_window, kDeleteDrawers);
}

bool CDrawLevels::Switch(uint32_t wanted) {
    m_nDrawLevel = wanted;
    for (const Level* level = Find(wanted); level; level = GetLower(level->number))
        if (UpdateDrawContext(*level)) return true;
    return false;
}

bool CDrawLevels::StepDown(const CDraw* failed) {
    if (m_drawer.get() != failed) return m_drawer != nullptr;  // somebody has changed it meanwhile
    while (const Level* const level = GetLower(m_level))
        if (UpdateDrawContext(*level)) return true;
    return false;
}

void CDrawLevels::RetryDrawLevel() {
    constexpr DWORD kHalfHour = 1'800'000;
    const DWORD now = GetTickCount();
    if (m_level == m_nDrawLevel || now - m_made_time < kHalfHour) return;
    m_made_time = now;
    std::unique_ptr<CDraw> better = Find(m_nDrawLevel)->make(m_window, this);
    if (!better) return;
    ReleaseDraw();
    m_level = m_nDrawLevel;
    Take(std::move(better));
}

// One message is enough for all who wait for it, but it may have got lost.
BOOL CDrawLevels::PostWindowThreadAction() {
    constexpr DWORD kLongestWait = 1000;
    const DWORD now = GetTickCount();
    if (m_action_pending && now - m_action_time < kLongestWait) return TRUE;
    m_action_time = now;
    m_action_pending = CHookCollector::Get().Post(m_window, kDrawerAction);
    return m_action_pending;
}

bool CDrawLevels::OnWindowMessage(WPARAM what) {
    if (what == kDeleteDrawers) DeleteReleased();
    if (what != kDrawerAction || !std::exchange(m_action_pending, false)) return false;
    if (m_drawer && !m_drawer->IsBusy()) m_drawer->WindowThreadAction();
    return true;
}

// A drawer that goes may have its window told, and the host come back here.
void CDrawLevels::DeleteReleased() {
    std::vector<std::unique_ptr<CDraw>> released = std::exchange(m_released, {});
    for (auto& drawer : released)
        if (drawer->IsBusy()) m_released.push_back(std::move(drawer));
}

void CDrawLevels::DeleteAll() {
    m_drawer.reset();
    m_released.clear();
}

bool CDrawLevels::IsAnyBusy() const {
    return IsBusy() || std::ranges::any_of(m_released, [](const auto& drawer) { return drawer->IsBusy(); });
}

}  // namespace torva
