#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "KivLasting.h"
#include "KoEvent.h"
#include "KoTimedWait.h"
#include "KoTimer.h"

// Everything that the passing of time sets off: the timers of all threads and the timed waits. They are few and
// fire seldom, so one lock does for all; cancelling from any side and moving the mock time rest on that.
struct KoClockwork {
    struct Timer {
        CKoTimerQueueBase* queue;
        IKoTimerHandler* handler;
        uint64_t due;
        uint64_t interval;
        uint32_t left;  // 0: without end
    };
    // Something that runs and that the mock time waits for, unless it sleeps itself.
    struct Call {
        IKoTimerHandler* handler;  // null: the whole life of a thread, or it has ended in its own call
        std::thread::id thread;
    };

    // The events of a thread, which the mock time waits for too.
    struct Queue {
        const CKoEventQueueBase* events;
        std::thread::id thread;
    };

    static KoClockwork& Get();
    static uint64_t Now();

    KivResult Schedule(CKoTimerQueueBase& queue, IKoTimerHandler* handler, uint64_t interval, uint32_t count);
    void Cancel(const IKoTimerHandler* handler, bool wait);
    // Cancels the timer of a handler that ends. Its address may be another one's while its last call still
    // runs.
    void Forget(const IKoTimerHandler* handler);
    void RunDue(CKoTimerQueueBase& queue);
    void DropTimers(CKoTimerQueueBase& queue);
    void AddCall(Call& call);
    void RemoveCall(const Call& call);

    void AddQueue(const Queue& queue);
    void RemoveQueue(const CKoEventQueueBase& events);
    void OnIdle();  // a queue's thread has nothing left to do
    void AddSleeper(KoSleeper& sleeper, uint64_t microseconds);
    void EndSleep(KoSleeper& sleeper);
    void RemoveSleeper(KoSleeper& sleeper);
    uint64_t GetNap(KoSleeper& sleeper);  // how long to sleep before the next look; 0: the time is over

    void SetMockTime(uint64_t microseconds);
    void Advance(uint64_t microseconds);

private:
    using Threads = std::vector<std::thread::id>;

    // Whatever ends waits for others, also when there is no memory left: room for more than a process has
    // threads.
    friend class KivLasting<KoClockwork>;
    KoClockwork() { m_sleepers.reserve(1000); }

    void Drop(const IKoTimerHandler* handler);
    void UpdateNextDue(CKoTimerQueueBase& queue);
    void MoveTo(uint64_t mock_time);
    void Settle(std::unique_lock<std::mutex>& guard);
    Threads GetBusyThreads() const;
    bool SleepsBeyond(std::thread::id thread) const;
    bool IsAsleep(const KoSleeper& sleeper) const;
    uint64_t GetNextMoment() const;
    uint64_t GetTime(std::thread::id thread) const;
    Threads GetThreadsDueBy(uint64_t moment) const;

    std::mutex m_lock;  // guards all below, and what queues and sleepers keep here
    std::condition_variable m_changed;
    std::vector<Timer> m_timers;
    std::vector<Call*> m_calls;  // that run now
    std::vector<Queue> m_queues;
    std::vector<KoSleeper*> m_sleepers;
    Threads m_held;   // whose turn comes when the others have settled
    Threads m_stuck;  // whom the mock time has given up waiting for
};
