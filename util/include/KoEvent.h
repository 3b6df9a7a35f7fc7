#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <type_traits>
#include <utility>

#include "KivCatchNoMemory.h"
#include "KivResult.h"
#include "KoTime.h"

// A piece of work for another thread.
class IKoEvent {
public:
    explicit IKoEvent(uint32_t type = 0) : m_type(type) {}
    virtual KivResult OnEventFire() = 0;
    virtual void OnDestorySelf() { delete this; }
    virtual ~IKoEvent() = default;

    uint32_t GetType() const { return m_type; }

private:
    friend class CKoEventList;

    uint32_t m_type;
    IKoEvent* m_next = nullptr;
};

// An event that calls something; the call's own answer, if it has one, is the event's. Where memory runs out in
// it, the thread goes on with the next one.
template <class F>
class CKoInvokeEvent final : public IKoEvent {
public:
    explicit CKoInvokeEvent(F call) : m_call(std::move(call)) {}
    KivResult OnEventFire() override {
        return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [this] {
            if constexpr (std::is_void_v<std::invoke_result_t<F&>>) {
                m_call();
                return ZEL_S_OK;
            } else {
                return static_cast<KivResult>(m_call());
            }
        });
    }

private:
    F m_call;
};

// Events in the order of their coming. Those that are left are destroyed unrun.
class CKoEventList {
public:
    CKoEventList() = default;
    CKoEventList(const CKoEventList&) = delete;
    CKoEventList& operator=(const CKoEventList&) = delete;
    ~CKoEventList() { Clear(); }

    void Push(IKoEvent* event);
    IKoEvent* Pop();  // null: empty
    void Clear();
    uint32_t GetCount() const { return m_count; }
    void Swap(CKoEventList& other);

private:
    IKoEvent* m_first = nullptr;
    IKoEvent* m_last = nullptr;
    uint32_t m_count = 0;
};

class IKoEventQueue {
public:
    // The event belongs to the queue in every case: it is run once, in the order of posting, or destroyed.
    virtual KivResult PostEvent(IKoEvent* event, uint32_t priority = 128, uint32_t* id = nullptr) = 0;
    // Waits until the event has run and gives its answer. On the queue's own thread it runs in place. An event
    // that has not begun when the time is over is withdrawn.
    virtual KivResult SendEvent(IKoEvent* event, const CKoTimeValue* timeout = nullptr) = 0;
    virtual uint32_t GetPendingEventsCount() = 0;
    // Called by the thread that will run the events.
    virtual KivResult Start() = 0;
    virtual ~IKoEventQueue() = default;
};

class CKoEventQueueBase : public IKoEventQueue {
public:
    using EventHook = void (*)(IKoEvent*);

    CKoEventQueueBase() = default;
    ~CKoEventQueueBase() override { DestoryPendingEvents(); }
    KivResult PostEvent(IKoEvent* event, uint32_t priority = 128, uint32_t* id = nullptr) override;
    KivResult SendEvent(IKoEvent* event, const CKoTimeValue* timeout = nullptr) override;
    uint32_t GetPendingEventsCount() override;
    KivResult Start() override;

    // Refuses events from now on; those that are pending stay until they are taken or destroyed.
    void Stop();
    bool IsRunning();
    void ProcessEvents(CKoEventList& events);
    void DestoryPendingEvents();  // for the queue's thread at its end: refuses events too
    // Sees each event before it runs. To be set before the queue is started.
    void SetEventHook(EventHook hook) { m_hook = hook; }

protected:
    enum class State { kNew, kRunning, kStopped };

    std::mutex m_mutex;
    std::condition_variable m_posted;
    CKoEventList m_events;  // guarded by m_mutex, like all below
    State m_state = State::kNew;
    std::thread::id m_consumer;
    uint32_t m_last_id = 0;
    std::atomic<bool> m_idle{false};  // there is nothing to do; the clock looks at it without the lock

private:
    friend struct KoClockwork;

    EventHook m_hook = nullptr;
};

class CKoEventQueueUsingMutex : public CKoEventQueueBase {};

class CKoEventQueueUsingConditionVariable : public CKoEventQueueBase {
public:
    // Moves up to `most` events into the list. Without any it waits: for ever when `timeout` is null, and never
    // beyond the next timer of the calling thread. 0: some were taken.
    KivResult PopOrWaitPendingEvents(CKoEventList& events, const CKoTimeValue* timeout, uint32_t most);
};
