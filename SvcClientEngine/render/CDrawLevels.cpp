#include "CDrawLevels.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "CHookCollector.h"
#include "KivCatchNoMemory.h"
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
        if (Use(Create(level->make))) return;
    }
}

bool CDrawLevels::UpdateDrawContext(const Level& level) {
    if (level.number == m_level && Get()) return true;
    ReleaseDraw();
    static std::atomic<uint32_t> calls{0};
    const LevelTracer tracer(calls, "CKivVideoRenderer::UpdateDrawContext", "nDrawLevel", level.number);
    m_made_time = GetTickCount();
    m_level = level.number;
    return Use(Create(level.make)) || (level.stand_in && Use(Create(level.stand_in)));
}

// None: it isn't to be had here, or finds no memory.
CDrawLevels::Drawers CDrawLevels::Create(Level::Make make) {
    return KivCatchNoMemory(Drawers(), [&] {
        Drawers made;
        made.push_front(make(m_window, this));
        if (!made.front()) return Drawers();
        m_settings.ApplyDrawSettings(*made.front());
        return made;
    });
}

bool CDrawLevels::Use(Drawers drawer) {
    if (drawer.empty()) return false;
    m_drawer = std::move(drawer);
    return true;
}

// Whoever releases a busy drawer isn't the one who called it: that one deletes it afterwards.
void CDrawLevels::ReleaseDraw() {
    m_action_pending = false;
    Drawers drawer = std::exchange(m_drawer, {});
    if (drawer.empty()) return;
    const bool elsewhere = drawer.front()->NeedReleaseInWindowThread() && !IsWindowThread();
    if (!elsewhere && !drawer.front()->IsBusy()) return;
    m_released.splice_after(m_released.before_begin(), drawer);
    CHookCollector::Get().Post(m_window, kDeleteDrawers);
}

bool CDrawLevels::Switch(uint32_t wanted) {
    m_nDrawLevel = wanted;
    for (const Level* level = Find(wanted); level; level = GetLower(level->number))
        if (UpdateDrawContext(*level)) return true;
    return false;
}

bool CDrawLevels::StepDown(const CDraw* failed) {
    if (Get() != failed) return Get() != nullptr;  // somebody has changed it meanwhile
    while (const Level* const level = GetLower(m_level))
        if (UpdateDrawContext(*level)) return true;
    return false;
}

void CDrawLevels::RetryDrawLevel() {
    constexpr DWORD kSecond = 1000, kHalfHour = 1'800'000;
    const DWORD now = GetTickCount();
    if (now - m_made_time < (Get() ? kHalfHour : kSecond)) return;
    if (!Get()) return InitDrawContext();
    if (m_level == m_nDrawLevel) return;
    m_made_time = now;
    Drawers better = Create(Find(m_nDrawLevel)->make);
    if (better.empty()) return;
    ReleaseDraw();
    m_level = m_nDrawLevel;
    Use(std::move(better));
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
    if (Get() && !IsBusy()) Get()->WindowThreadAction();
    return true;
}

// A drawer that goes may have its window told, and the host come back here.
void CDrawLevels::DeleteReleased() {
    Drawers released = std::exchange(m_released, {});
    while (!released.empty()) {
        if (released.front()->IsBusy()) {
            m_released.splice_after(m_released.before_begin(), released, released.before_begin());
        } else {
            released.pop_front();
        }
    }
}

void CDrawLevels::DeleteAll() {
    m_drawer.clear();
    m_released.clear();
}

bool CDrawLevels::IsAnyBusy() const {
    return IsBusy() || std::ranges::any_of(m_released, [](const auto& drawer) { return drawer->IsBusy(); });
}

}  // namespace torva
