#include "KivLog.h"
#include "KoAsyncTimer.h"
#include "KoClockwork.h"
#include "KoThreadManager.h"

CKoAsyncTimer::~CKoAsyncTimer() {
    KoClockwork::Get().Cancel(this, true);
}

KivResult CKoAsyncTimer::Schedule(AKoThread* thread, CKoAsyncTimerSink* sink, const CKoTimeValue& interval,
                                  bool check_thread) {
    if (!thread || !sink || !thread->IsEqualCurrentThread()) return ZEL_E_INVALIDARG;
    CKoTimerQueueBase* timers = thread->GetTimerQueue();
    if (!timers) return ZEL_E_NO_TIMER_QUEUE;
    CKoMutexGuardT guard(m_lock);
    m_sink = sink;
    m_thread = thread;
    m_thread_id = thread->GetThreadId();
    m_check_thread = check_thread;
    return timers->ScheduleTimer(this, interval, 0);
}

KivResult CKoAsyncTimer::Cancel() {
    CKoMutexGuardT guard(m_lock);
    CKoMutexThread* threads;
    CKoThreadManager::Instance().GetReferenceControlMutex(&threads);
    CKoMutexGuardT no_thread_ends(*threads);
    m_sink = nullptr;
    AKoThread* const thread = m_thread;
    if (!thread) return ZEL_S_OK;
    // The system gives a gone thread's id to new ones.
    if (m_check_thread && GetThreadById(m_thread_id) != thread) return ZEL_E_THREAD_GONE;
    if (thread->IsEqualCurrentThread()) return Cancel_i(thread);
    m_thread = nullptr;
    m_thread_id = 0;
    m_check_thread = false;
    return KoPostInvoke(thread, [self = shared_from_this(), thread] { return self->Cancel_i(thread); });
}

KivResult CKoAsyncTimer::Cancel_i(AKoThread* thread) {
    CKoTimerQueueBase* timers = thread->GetTimerQueue();
    if (timers) return timers->CancelTimer(this);
    KivLog(1, "CKoAsyncTimer::Cancel_i, your thread doesn't support TP timer queue 2.");
    return ZEL_E_NO_TIMER_QUEUE;
}

void CKoAsyncTimer::OnTimeOut() {
    const auto self = weak_from_this().lock();  // the sink may drop the last reference
    if (!self) return;
    CKoMutexGuardT guard(m_lock);
    if (m_sink) m_sink->OnAsyncTimer();
}
