#pragma once

#include <atomic>
#include <memory>

#include "KoThread.h"

namespace KIVUTIL {

// Belongs to the thread that it ends, so that no end needs memory.
class StopThreadEvent : public IKoEvent {
public:
    explicit StopThreadEvent(AKoThread* thread) : m_thread(thread) {}
    KivResult OnEventFire() override {
        m_thread->SetStop(true);
        return ZEL_S_OK;
    }
    void OnDestorySelf() override { m_posted = false; }
    KivResult PostTo(IKoEventQueue& queue) {
        return m_posted.exchange(true) ? ZEL_E_FAIL : queue.PostEvent(this);
    }

private:
    AKoThread* const m_thread;
    std::atomic<bool> m_posted{false};
};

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
    StopThreadEvent m_stop{this};
    std::unique_ptr<CKoTimerQueueBase> m_timer_queue;  // from OnThreadInit on
    CKoEventQueueUsingConditionVariable m_event_queue;
};

}  // namespace KIVUTIL
