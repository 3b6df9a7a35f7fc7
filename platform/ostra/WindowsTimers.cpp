#include <algorithm>
#include <map>
#include <memory>
#include <mutex>

#include "KivFaults.h"
#include "KoClockwork.h"
#include "KoThread.h"
#include "windows.h"

// The operating system's thread timers. The thread that sets one calls it between its events, so it must be one
// of this library's.

namespace {

class CSystemTimer final : public IKoTimerHandler {
public:
    CSystemTimer(UINT_PTR id, TIMERPROC procedure) : m_id(id), m_procedure(procedure) {}
    ~CSystemTimer() override { KoClockwork::Get().Cancel(this, true); }
    void OnTimeOut() override { m_procedure(nullptr, WM_TIMER, m_id, GetTickCount()); }

private:
    const UINT_PTR m_id;
    const TIMERPROC m_procedure;
};

std::mutex g_lock;
std::map<UINT_PTR, std::unique_ptr<CSystemTimer>> g_timers;  // guarded by g_lock
UINT_PTR g_last_id = 0;                                      // guarded by g_lock

}  // namespace

UINT_PTR SetTimer(HWND window, UINT_PTR, UINT milliseconds, TIMERPROC procedure) {
    if (const uint32_t fault = KivTakeFault("SetTimer")) {
        SetLastError(fault);
        return 0;
    }
    AKoThread* thread = GetThreadById(GetCurrentThreadId());
    CKoTimerQueueBase* queue = thread ? thread->GetTimerQueue() : nullptr;
    if (window || !procedure || !queue) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    constexpr uint64_t kShortest = 10;
    const auto interval = CKoTimeValue::FromMicroseconds(std::max<uint64_t>(milliseconds, kShortest) * 1000);
    std::lock_guard lock(g_lock);
    const UINT_PTR id = ++g_last_id;
    const auto& timer = g_timers[id] = std::make_unique<CSystemTimer>(id, procedure);
    queue->ScheduleTimer(timer.get(), interval, 0);
    return id;
}

// From another thread it returns when the procedure is not being called any more.
BOOL KillTimer(HWND, UINT_PTR id) {
    std::unique_lock lock(g_lock);
    const auto ended = g_timers.extract(id);
    lock.unlock();
    return !ended.empty();
}
