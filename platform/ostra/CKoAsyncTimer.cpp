#include "KoAsyncTimer.h"

#include <utility>

#include "KoClockwork.h"

CKoAsyncTimer::~CKoAsyncTimer() {
    KoClockwork::Get().Forget(this);
}

KivResult CKoAsyncTimer::Schedule(AKoThread* thread, CKoAsyncTimerSink* sink, const CKoTimeValue& interval,
                                  bool check_thread) {
    if (!thread || !sink || !thread->IsEqualCurrentThread()) return ZEL_E_INVALIDARG;
    CKoTimerQueueBase* timers = thread->GetTimerQueue();
    if (!timers) return ZEL_E_NO_TIMER_QUEUE;
    std::lock_guard lock(m_lock);
    m_sink = sink;
    m_thread = thread;
    m_thread_id = thread->GetThreadId();
    m_check_thread = check_thread;
    return timers->ScheduleTimer(this, interval, 0);
}

KivResult CKoAsyncTimer::Cancel() {
    std::lock_guard lock(m_lock);
    m_sink = nullptr;
    KoClockwork::Get().Cancel(this, false);
    const AKoThread* const thread = std::exchange(m_thread, nullptr);
    // The system gives a gone thread's id to new ones.
    const bool gone = thread && m_check_thread && GetThreadById(m_thread_id) != thread;
    return gone ? ZEL_E_THREAD_GONE : ZEL_S_OK;
}

void CKoAsyncTimer::OnTimeOut() {
    const auto self = weak_from_this().lock();  // the sink may drop the last reference
    if (!self) return;
    CKoAsyncTimerSink* sink;
    {
        std::lock_guard lock(m_lock);
        sink = m_sink;
    }
    if (sink) sink->OnAsyncTimer();
}
