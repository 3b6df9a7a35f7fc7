#pragma once

#include <memory>

#include "KoThread.h"

namespace KIVUTIL {

// A worker with events and timers of its own; they run one at a time.
class ComTaskThread : public AKoThread {
public:
    using AKoThread::Create;
    virtual KivResult Create(const char* name, int32_t priority, int32_t flag) {
        return Create(name, priority, flag, false);
    }

    // Events posted so far still run; later ones are destroyed.
    KivResult Stop() override;
    KivResult OnThreadInit() override;
    void OnThreadRun() override;
    IKoEventQueue* GetEventQueue() override { return &m_event_queue; }
    CKoTimerQueueBase* GetTimerQueue() override { return m_timer_queue.get(); }

private:
    std::unique_ptr<CKoTimerQueueBase> m_timer_queue;  // from OnThreadInit on
    CKoEventQueueUsingConditionVariable m_event_queue;
};

class StopThreadEvent : public IKoEvent {
public:
    explicit StopThreadEvent(AKoThread* thread) : m_thread(thread) {}
    KivResult OnEventFire() override {
        if (m_thread) m_thread->SetStop(true);
        return ZEL_S_OK;
    }

private:
    AKoThread* m_thread;
};

}  // namespace KIVUTIL
