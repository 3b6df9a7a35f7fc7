#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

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
        IKoTimerHandler* handler;  // null: the whole life of a thread
        std::thread::id thread;
    };

    static KoClockwork& Get();
    static uint64_t Now();

    KivResult Schedule(CKoTimerQueueBase& queue, IKoTimerHandler* handler, uint64_t interval, uint32_t count);
    void Cancel(const IKoTimerHandler* handler, bool wait);
    void RunDue(CKoTimerQueueBase& queue);
    void DropTimers(CKoTimerQueueBase& queue);
    void AddCall(const Call& call);
    void RemoveCall(const Call& call);

    void AddSleeper(KoSleeper& sleeper, uint64_t microseconds);
    void EndSleep(KoSleeper& sleeper);
    void RemoveSleeper(KoSleeper& sleeper);
    uint64_t GetNap(const KoSleeper& sleeper);  // how long to sleep before the next look; 0: the time is over

    void SetMockTime(uint64_t microseconds);
    void Advance(uint64_t microseconds);

private:
    void Drop(const IKoTimerHandler* handler);
    void UpdateNextDue(CKoTimerQueueBase& queue);
    void MoveTo(uint64_t mock_time);
    void Settle(std::unique_lock<std::mutex>& guard);
    bool IsSettled() const;
    bool SleepsBeyond(std::thread::id thread) const;
    uint64_t GetNextMoment() const;

    std::mutex m_lock;  // guards all below, and what queues and sleepers keep here
    std::condition_variable m_changed;
    std::vector<Timer> m_timers;
    std::vector<const Call*> m_calls;  // that run now
    std::vector<KoSleeper*> m_sleepers;
};
