#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <thread>

#include "KivResult.h"
#include "KoTime.h"

class AKoThread;

class IKoTimerHandler {
public:
    virtual void OnTimeOut() = 0;
    virtual ~IKoTimerHandler() = default;
};

class IKoObserver {
public:
    virtual void OnObserve() = 0;
    virtual ~IKoObserver() = default;
};

class IKoTimerQueue {
public:
    // Calls the handler on the queue's thread at every interval, `count` times (0: without end). A handler has
    // one timer; scheduling it again replaces that.
    virtual KivResult ScheduleTimer(IKoTimerHandler* handler, const CKoTimeValue& interval, uint32_t count) = 0;
    // Returns when the handler is not being called any more, or at once in its own call. From any thread.
    virtual KivResult CancelTimer(IKoTimerHandler* handler) = 0;
    virtual ~IKoTimerQueue() = default;
};

// The timers of one thread: the one that made the queue.
class CKoTimerQueueBase : public IKoTimerQueue {
public:
    static CKoTimerQueueBase* CreateTimerQueue(IKoObserver* observer, int32_t kind);
    ~CKoTimerQueueBase() override;

    KivResult ScheduleTimer(IKoTimerHandler* handler, const CKoTimeValue& interval, uint32_t count) override;
    KivResult CancelTimer(IKoTimerHandler* handler) override;
    // Runs the timers that are due and gives the time until the next one; without one `next` stays as it is.
    virtual void CheckExpire(CKoTimeValue* next, int32_t reserved);

    // Drops all timers and takes no more: the thread ends.
    void Stop();

private:
    friend struct KoClockwork;

    CKoTimerQueueBase() = default;

    const std::thread::id m_thread = std::this_thread::get_id();
    std::atomic<uint64_t> m_next_due{UINT64_MAX};  // written under the clockwork's lock
    bool m_stopped = false;                        // guarded by the clockwork's lock
};

class CKoTimerWrapperID;

class CKoTimerWrapperIDSink {
public:
    virtual void OnTimer(CKoTimerWrapperID* timer) = 0;
    virtual ~CKoTimerWrapperIDSink() = default;
};

// A timer that calls a sink on some thread until it is cancelled or destroyed. Both return when the sink is not
// being called any more, or at once in the timer's own call. A sink that compares the timer with a member of
// its own has it cancelled before that member changes.
class CKoTimerWrapperID final : private IKoTimerHandler {
public:
    CKoTimerWrapperID() = default;
    CKoTimerWrapperID(const CKoTimerWrapperID&) = delete;
    CKoTimerWrapperID& operator=(const CKoTimerWrapperID&) = delete;
    ~CKoTimerWrapperID() override;

    // `kind` as for GetThread; `count` 0: without end. Scheduling again waits for a running call only if the
    // sink is another one.
    KivResult ScheduleInThread(int32_t kind, CKoTimerWrapperIDSink* sink, const CKoTimeValue& interval,
                               uint32_t count);
    KivResult ScheduleInThread(AKoThread* thread, CKoTimerWrapperIDSink* sink, const CKoTimeValue& interval,
                               uint32_t count);
    KivResult Cancel(bool wait);

private:
    void OnTimeOut() override { m_sink.load(std::memory_order_relaxed)->OnTimer(this); }

    std::atomic<CKoTimerWrapperIDSink*> m_sink{nullptr};
};
