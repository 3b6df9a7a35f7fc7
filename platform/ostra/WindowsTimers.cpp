#include <algorithm>
#include <map>
#include <memory>
#include <mutex>

#include "CMessageQueue.h"
#include "KivFaults.h"
#include "KoThread.h"

// The operating system's thread timers. The utility library's threads call theirs between their events. Other
// threads get messages, which the library's thread of kind 0 posts.

namespace {

class CSystemTimer final : public CKoTimerWrapperIDSink {
public:
    CSystemTimer(UINT_PTR id, TIMERPROC procedure) : m_id(id), m_procedure(procedure) {}

    KivResult Schedule(const CKoTimeValue& interval) {
        AKoThread* thread = GetThreadById(GetCurrentThreadId());
        if (!thread || !thread->GetTimerQueue()) {
            m_messages = CMessageQueue::GetOwn();
            thread = GetThread(0);
        }
        return m_timer.ScheduleInThread(thread, this, interval, 0);
    }

private:
    void OnTimer(CKoTimerWrapperID*) override {
        if (!m_messages) return m_procedure(nullptr, WM_TIMER, m_id, GetTickCount());
        m_messages->PostLate(
            {nullptr, WM_TIMER, m_id, reinterpret_cast<LPARAM>(m_procedure), GetTickCount(), {}});
    }

    const UINT_PTR m_id;
    const TIMERPROC m_procedure;
    std::shared_ptr<CMessageQueue> m_messages;  // of a thread that isn't the library's
    CKoTimerWrapperID m_timer;
};

std::mutex g_lock;
// Guarded by g_lock. Never destroyed: threads may still set timers while the process ends.
std::map<UINT_PTR, std::unique_ptr<CSystemTimer>>& g_timers =
    *new std::map<UINT_PTR, std::unique_ptr<CSystemTimer>>;
UINT_PTR g_last_id = 0;  // guarded by g_lock

}  // namespace

UINT_PTR SetTimer(HWND window, UINT_PTR, UINT milliseconds, TIMERPROC procedure) {
    if (const uint32_t fault = KivTakeFault("SetTimer")) {
        SetLastError(fault);
        return 0;
    }
    constexpr uint64_t kShortest = 10;
    const auto interval = CKoTimeValue::FromMicroseconds(std::max<uint64_t>(milliseconds, kShortest) * 1000);
    std::lock_guard lock(g_lock);
    const UINT_PTR id = g_last_id + 1;
    auto timer = std::make_unique<CSystemTimer>(id, procedure);
    if (window || !procedure || timer->Schedule(interval) != ZEL_S_OK) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    g_timers[id] = std::move(timer);
    return g_last_id = id;
}

// From another thread it returns when the procedure is not being called any more.
BOOL KillTimer(HWND, UINT_PTR id) {
    std::unique_lock lock(g_lock);
    const auto ended = g_timers.extract(id);
    lock.unlock();
    return !ended.empty();
}
