#pragma once

#include <atomic>
#include <future>
#include <mutex>
#include <string>
#include <thread>

#include "KivResult.h"
#include "KoEvent.h"
#include "KoTimer.h"
#include "KoTrace.h"

// A thread with a name. Its owner ends it by Stop, Join and Destory, in this order.
class AKoThread {
public:
    AKoThread() = default;
    AKoThread(const AKoThread&) = delete;
    AKoThread& operator=(const AKoThread&) = delete;

    // Returns when OnThreadInit is done, with its result. `detached` threads are not supported.
    virtual KivResult Create(const char* name, int32_t priority, int32_t flag, bool detached);
    virtual KivResult Stop();
    virtual KivResult OnThreadInit() { return ZEL_S_OK; }
    virtual void OnThreadRun() = 0;
    virtual void* GetReactor() { return nullptr; }
    virtual IKoEventQueue* GetEventQueue() { return nullptr; }
    virtual CKoTimerQueueBase* GetTimerQueue() { return nullptr; }
    virtual void SetStop(bool stop) { m_stop.store(stop, std::memory_order_relaxed); }
    virtual bool GetStopFlag() { return m_stop.load(std::memory_order_relaxed); }
    virtual bool IsDetached() { return m_detached.load(std::memory_order_relaxed); }
    virtual void SetPriority(int32_t priority) { m_priority.store(priority, std::memory_order_relaxed); }
    virtual int32_t GetPriority() { return m_priority.load(std::memory_order_relaxed); }
    virtual ~AKoThread() = default;

    KivResult Join();  // on the thread itself it fails at once
    void Destory();    // on the thread itself it happens when the thread ends
    const char* GetName() const { return m_name.empty() ? nullptr : m_name.c_str(); }
    uint32_t GetThreadId() const { return m_id.load(std::memory_order_relaxed); }  // 0: it does not run
    bool IsEqualCurrentThread() const;

private:
    void Run(std::promise<KivResult> started);

    std::string m_name;
    std::mutex m_thread_lock;  // a thread that ends by itself waits until Create has filled m_thread
    std::thread m_thread;
    std::atomic<uint32_t> m_id{0};
    std::atomic<int32_t> m_priority{0};
    std::atomic<bool> m_stop{true};  // until the thread is ready
    std::atomic<bool> m_detached{false};
};

// The library's own thread of kind 0. Null: another kind, or the process is ending.
AKoThread* GetThread(int32_t kind);
AKoThread* GetThreadById(uint32_t id);  // null once the thread has ended

// The work of a thread that has both: due timers between batches of at most five events, until its stop flag is
// set. Events that are left then are destroyed.
inline void KoRunEventsAndTimers(AKoThread& thread, CKoEventQueueUsingConditionVariable& queue,
                                 CKoTimerQueueBase& timers) {
    while (!thread.GetStopFlag()) {
        CKoTimeValue wait = CKoTimeValue::get_tvMax();
        timers.CheckExpire(&wait, 0);
        const bool has_timer = wait != CKoTimeValue::get_tvMax();
        CKoEventList events;
        if (queue.PopOrWaitPendingEvents(events, has_timer ? &wait : nullptr, 5) == ZEL_S_OK) {
            queue.ProcessEvents(events);
        }
    }
    queue.DestoryPendingEvents();
}

// Makes and starts a thread with an event queue and timers.
KivResult CreateUserTaskThread(const char* name, AKoThread** out, int32_t priority = 1, int32_t flag = 1,
                               uint32_t affinity = 0xFFFFFFFF);

// One thread for each name, as long as somebody holds it.
class AKoThreadSingletonFactory {
public:
    static AKoThread* GetSingletonThread(const char* name);
    // The last holder's call ends the thread and waits for that, unless it comes from the thread itself.
    static KivResult ResleseSingletonThread(const char* name);
};

// The thread's queue; a missing thread or queue is reported as a failed assertion.
inline IKoEventQueue* KoGetEventQueue(AKoThread* thread) {
    if (!thread) {
        KoReportAssertion("KoThread", 155, "pThread != NULL");
        return nullptr;
    }
    IKoEventQueue* queue = thread->GetEventQueue();
    if (!queue) KoReportAssertion("KoThread", 157, "pEventQueue != NULL");
    return queue;
}

// Runs a call on another thread.
template <class F>
KivResult KoPostInvoke(AKoThread* thread, F call) {
    IKoEventQueue* queue = KoGetEventQueue(thread);
    return queue ? queue->PostEvent(new CKoInvokeEvent<F>(std::move(call))) : ZEL_E_INVALIDARG;
}
