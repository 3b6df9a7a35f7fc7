#pragma once

#include <memory>

#include "KoThread.h"

// The threads that the library itself makes: events and timers in turn.
class CKoUserTaskThread final : public AKoThread {
public:
    KivResult Stop() override;
    KivResult OnThreadInit() override;
    void OnThreadRun() override;
    IKoEventQueue* GetEventQueue() override { return &m_events; }
    CKoTimerQueueBase* GetTimerQueue() override { return m_timers.get(); }

private:
    CKoEventQueueUsingConditionVariable m_events;
    std::unique_ptr<CKoTimerQueueBase> m_timers;
    // Made ahead, so that the end needs no memory.
    std::unique_ptr<IKoEvent> m_stop{new CKoInvokeEvent([this] { SetStop(true); })};
};
