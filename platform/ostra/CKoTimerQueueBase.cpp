#include "KoClockwork.h"
#include "KoThread.h"

CKoTimerQueueBase* CKoTimerQueueBase::CreateTimerQueue(IKoObserver*, int32_t) {
    return new CKoTimerQueueBase;
}
CKoTimerQueueBase::~CKoTimerQueueBase() {
    Stop();
}

KivResult CKoTimerQueueBase::ScheduleTimer(IKoTimerHandler* handler, const CKoTimeValue& interval,
                                           uint32_t count) {
    if (!handler || interval.GetMicroseconds() == 0) return ZEL_E_INVALIDARG;
    return KoClockwork::Get().Schedule(*this, handler, interval.GetMicroseconds(), count);
}

KivResult CKoTimerQueueBase::CancelTimer(IKoTimerHandler* handler) {
    if (!handler) return ZEL_E_INVALIDARG;
    KoClockwork::Get().Cancel(handler, true);
    return ZEL_S_OK;
}

void CKoTimerQueueBase::CheckExpire(CKoTimeValue* next, int32_t) {
    if (m_next_due.load(std::memory_order_relaxed) <= KoClockwork::Now()) KoClockwork::Get().RunDue(*this);
    const uint64_t due = m_next_due.load(std::memory_order_relaxed);
    if (due == UINT64_MAX || !next) return;
    const uint64_t now = KoClockwork::Now();
    // Never 0: a thread that still waits for its turn would ask again and again.
    *next = CKoTimeValue::FromMicroseconds(due > now ? due - now : 1);
}

void CKoTimerQueueBase::Stop() {
    KoClockwork::Get().DropTimers(*this);
}

CKoTimerWrapperID::~CKoTimerWrapperID() {
    KoClockwork::Get().Forget(this);
}

KivResult CKoTimerWrapperID::ScheduleInThread(int32_t kind, CKoTimerWrapperIDSink* sink,
                                              const CKoTimeValue& interval, uint32_t count) {
    return ScheduleInThread(GetThread(kind), sink, interval, count);
}

KivResult CKoTimerWrapperID::ScheduleInThread(AKoThread* thread, CKoTimerWrapperIDSink* sink,
                                              const CKoTimeValue& interval, uint32_t count) {
    if (!thread || !sink) return ZEL_E_INVALIDARG;
    CKoTimerQueueBase* timers = thread->GetTimerQueue();
    if (!timers) return ZEL_E_NO_TIMER_QUEUE;
    // The caller may hold what a running call waits for.
    CKoTimerWrapperIDSink* const before = m_sink.load(std::memory_order_relaxed);
    if (before && before != sink) Cancel(true);
    m_sink.store(sink, std::memory_order_relaxed);
    const KivResult result = timers->ScheduleTimer(this, interval, count);
    // The thread may be asleep for longer than the interval: an event makes it look at its timers again.
    IKoEventQueue* events = thread->GetEventQueue();
    if (result == ZEL_S_OK && events && !thread->IsEqualCurrentThread())
        events->PostEvent(new CKoInvokeEvent([] {}));
    return result;
}

KivResult CKoTimerWrapperID::Cancel(bool wait) {
    KoClockwork::Get().Cancel(this, wait);
    return ZEL_S_OK;
}
