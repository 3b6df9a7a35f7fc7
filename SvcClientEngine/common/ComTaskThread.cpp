#include "ComTaskThread.h"

#include "KivLog.h"

namespace KIVUTIL {

KivResult ComTaskThread::OnThreadInit() {
    m_timer_queue.reset(CKoTimerQueueBase::CreateTimerQueue(nullptr, 0));
    m_event_queue.Start();
    SetStop(false);
    return ZEL_S_OK;
}

KivResult ComTaskThread::Stop() {
    KivLog(2, "ComTaskThread::Stop");
    if (m_stop.PostTo(m_event_queue) != ZEL_S_OK) KivLog(1, "ComTaskThread::Stop, PostEvent Failed");
    m_event_queue.Stop();
    return ZEL_S_OK;
}

void ComTaskThread::OnThreadRun() {
    KivLogThis(2, "ComTaskThread::OnThreadRun, Begin. name=", GetName());
    KoRunEventsAndTimers(*this, m_event_queue, *m_timer_queue);
    KivLog(2, "ComTaskThread::OnThreadRun, End.");
}

}  // namespace KIVUTIL
