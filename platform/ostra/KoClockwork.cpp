#include "KoClockwork.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>

#include "ostra.h"

namespace {

constexpr uint64_t kNever = UINT64_MAX;
constexpr uint64_t kOver = 0;  // also for a thread that waits for its turn
constexpr uint64_t kNoMockTime = UINT64_MAX;
std::atomic<uint64_t> g_mock_time{kNoMockTime};  // written under the clockwork's lock

bool Contains(const std::vector<std::thread::id>& threads, std::thread::id thread) {
    return std::find(threads.begin(), threads.end(), thread) != threads.end();
}

}  // namespace

uint64_t get_mock_time() {
    return g_mock_time.load(std::memory_order_relaxed);
}
void set_mock_time(uint64_t time) {
    KoClockwork::Get().SetMockTime(time);
}

KoClockwork& KoClockwork::Get() {
    static KivLasting<KoClockwork> clockwork;
    return *clockwork;
}

uint64_t KoClockwork::Now() {
    return timer_fact<tick_policy>::now();
}

KivResult KoClockwork::Schedule(CKoTimerQueueBase& queue, IKoTimerHandler* handler, uint64_t interval,
                                uint32_t count) {
    std::lock_guard guard(m_lock);
    Drop(handler);
    if (queue.m_stopped) return ZEL_E_THREAD_GONE;
    m_timers.push_back({&queue, handler, Now() + interval, interval, count});
    UpdateNextDue(queue);
    return ZEL_S_OK;
}

void KoClockwork::Cancel(const IKoTimerHandler* handler, bool wait) {
    std::unique_lock guard(m_lock);
    m_changed.wait(guard, [&] {
        Drop(handler);  // each time anew: the running call may schedule the timer again
        return !wait || std::none_of(m_calls.begin(), m_calls.end(), [&](const Call* call) {
            return call->handler == handler && call->thread != std::this_thread::get_id();
        });
    });
}

void KoClockwork::Forget(const IKoTimerHandler* handler) {
    Cancel(handler, true);
    std::lock_guard guard(m_lock);
    for (Call* call : m_calls) {
        if (call->handler == handler) call->handler = nullptr;
    }
}

void KoClockwork::Drop(const IKoTimerHandler* handler) {
    const auto timer = std::find_if(m_timers.begin(), m_timers.end(),
                                    [&](const Timer& timer) { return timer.handler == handler; });
    if (timer == m_timers.end()) return;
    CKoTimerQueueBase& queue = *timer->queue;
    m_timers.erase(timer);
    UpdateNextDue(queue);
}

// Runs only as many timers as were due at first, however long they take, so that events get their turn.
void KoClockwork::RunDue(CKoTimerQueueBase& queue) {
    std::unique_lock guard(m_lock);
    const auto is_due = [&](const Timer& timer) {
        return timer.queue == &queue && timer.due <= GetTime(queue.m_thread);
    };
    for (auto left = std::count_if(m_timers.begin(), m_timers.end(), is_due); left > 0; --left) {
        // Each time anew: the mock time may be switched during a call.
        const uint64_t now = GetTime(queue.m_thread);
        const uint64_t due = queue.m_next_due.load(std::memory_order_relaxed);
        if (due > now) return;
        const auto timer = std::find_if(m_timers.begin(), m_timers.end(), [&](const Timer& timer) {
            return timer.queue == &queue && timer.due == due;
        });
        Call call{timer->handler, std::this_thread::get_id()};
        timer->due += timer->interval;
        if (timer->due <= now) timer->due = now + timer->interval;
        if (timer->left != 0 && --timer->left == 0) m_timers.erase(timer);
        UpdateNextDue(queue);

        m_calls.push_back(&call);
        guard.unlock();
        call.handler->OnTimeOut();
        RemoveCall(call);
        guard.lock();
    }
}

void KoClockwork::AddCall(Call& call) {
    std::lock_guard guard(m_lock);
    m_calls.push_back(&call);
}

void KoClockwork::RemoveCall(const Call& call) {
    std::lock_guard guard(m_lock);
    std::erase(m_calls, &call);
    m_changed.notify_all();
}

void KoClockwork::AddQueue(const Queue& queue) {
    std::lock_guard guard(m_lock);
    m_queues.push_back(queue);
}

void KoClockwork::RemoveQueue(const CKoEventQueueBase& events) {
    std::lock_guard guard(m_lock);
    std::erase_if(m_queues, [&](const Queue& queue) { return queue.events == &events; });
    m_changed.notify_all();
}

void KoClockwork::OnIdle() {
    std::lock_guard guard(m_lock);
    m_changed.notify_all();
}

void KoClockwork::DropTimers(CKoTimerQueueBase& queue) {
    std::lock_guard guard(m_lock);
    queue.m_stopped = true;
    std::erase_if(m_timers, [&](const Timer& timer) { return timer.queue == &queue; });
    UpdateNextDue(queue);
    m_changed.notify_all();
}

void KoClockwork::UpdateNextDue(CKoTimerQueueBase& queue) {
    uint64_t next = kNever;
    for (const Timer& timer : m_timers) {
        if (timer.queue == &queue) next = std::min(next, timer.due);
    }
    queue.m_next_due.store(next, std::memory_order_relaxed);
}

void KoClockwork::AddSleeper(KoSleeper& sleeper, uint64_t microseconds) {
    std::lock_guard guard(m_lock);
    const uint64_t now = Now();
    sleeper.m_due = microseconds < kNever - now ? now + microseconds : kNever;
    if (microseconds == 0) sleeper.m_due = kOver;
    // The mock time may have moved since the thread looked at its timers.
    for (const Timer& timer : m_timers) {
        if (sleeper.m_idle && timer.queue->m_thread == sleeper.m_thread) {
            sleeper.m_due = std::min(sleeper.m_due, timer.due);
        }
    }
    m_sleepers.push_back(&sleeper);
    m_changed.notify_all();
}

void KoClockwork::EndSleep(KoSleeper& sleeper) {
    std::lock_guard guard(m_lock);
    sleeper.m_due = kOver;
}

void KoClockwork::RemoveSleeper(KoSleeper& sleeper) {
    std::lock_guard guard(m_lock);
    std::erase(m_sleepers, &sleeper);
    m_changed.notify_all();
}

uint64_t KoClockwork::GetNap(KoSleeper& sleeper) {
    std::lock_guard guard(m_lock);
    const uint64_t now = GetTime(sleeper.m_thread);
    if (sleeper.m_due <= now) return 0;
    // Moving the mock time wakes sleepers, but cannot hold their locks: one that is just falling asleep misses
    // it. The longer it sleeps, the less likely that was.
    if (get_mock_time() != kNoMockTime && sleeper.m_due != kNever) {
        constexpr uint64_t kLongest = 64'000;
        return std::exchange(sleeper.m_nap, std::min(sleeper.m_nap * 2, kLongest));
    }
    constexpr uint64_t kHour = 3600'000'000;
    return std::min(sleeper.m_due - now, kHour);
}

void KoClockwork::SetMockTime(uint64_t mock_time) {
    std::lock_guard guard(m_lock);
    const bool switched = (get_mock_time() == kNoMockTime) != (mock_time == kNoMockTime);
    const uint64_t before = Now();
    MoveTo(mock_time);
    if (!switched) return;
    // What is left of each wait stays the same.
    const uint64_t shift = Now() - before;
    for (Timer& timer : m_timers) timer.due += shift;
    for (Timer& timer : m_timers) UpdateNextDue(*timer.queue);
    for (KoSleeper* sleeper : m_sleepers) {
        if (sleeper->m_due != kNever && sleeper->m_due != kOver) sleeper->m_due += shift;
    }
}

void KoClockwork::MoveTo(uint64_t mock_time) {
    g_mock_time.store(mock_time, std::memory_order_relaxed);
    for (KoSleeper* sleeper : m_sleepers) sleeper->m_changed.notify_all();
}

// Goes from one due moment to the next, so that callbacks see the time that they were made for. Threads that
// share a moment go one after the other, so that what comes of it is the same each time.
void KoClockwork::Advance(uint64_t microseconds) {
    if (get_mock_time() == kNoMockTime) SetMockTime(Now());
    std::unique_lock guard(m_lock);
    const uint64_t end = Now() + microseconds;
    Settle(guard);
    while (Now() < end) {
        const uint64_t moment = std::min(GetNextMoment(), end);
        m_held = GetThreadsDueBy(moment);
        MoveTo(moment);
        do {
            if (!m_held.empty()) m_held.erase(m_held.begin());
            Settle(guard);
        } while (!m_held.empty());
    }
}

// For a thread that is held it is still the moment before.
uint64_t KoClockwork::GetTime(std::thread::id thread) const {
    return Now() - (Contains(m_held, thread) ? 1 : 0);
}

// In an order that doesn't depend on which of them was faster before: timers as they were scheduled, then the
// system's threads as they were begun.
KoClockwork::Threads KoClockwork::GetThreadsDueBy(uint64_t moment) const {
    Threads threads;
    const auto add = [&](std::thread::id thread) {
        if (!Contains(threads, thread)) threads.push_back(thread);
    };
    const auto add_sleeper = [&](std::thread::id thread) {
        const bool due = std::any_of(m_sleepers.begin(), m_sleepers.end(), [&](const KoSleeper* sleeper) {
            return sleeper->m_thread == thread && sleeper->m_due <= moment;
        });
        if (due) add(thread);
    };
    for (const Timer& timer : m_timers) {
        if (timer.due <= moment) add(timer.queue->m_thread);
    }
    for (const Call* call : m_calls) add_sleeper(call->thread);
    for (const KoSleeper* sleeper : m_sleepers) add_sleeper(sleeper->m_thread);
    return threads;
}

uint64_t KoClockwork::GetNextMoment() const {
    const uint64_t now = Now();
    uint64_t next = kNever;
    for (const Timer& timer : m_timers) {
        if (timer.due > now) next = std::min(next, timer.due);
    }
    for (const KoSleeper* sleeper : m_sleepers) {
        if (sleeper->m_due > now) next = std::min(next, sleeper->m_due);
    }
    return next;
}

// Until nobody has anything left to do. Who waits for what only the caller could do is waited for once, and
// then no more until he gets on. That takes long: on a busy machine one picture in the thread sanitizer may
// need more than ten seconds, and whoever still works isn't to be left behind.
void KoClockwork::Settle(std::unique_lock<std::mutex>& guard) {
    const auto give_up = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    // Whoever gets done says so. The looks in between are for sleepers that missed their waking.
    std::chrono::microseconds pause(100);
    constexpr std::chrono::microseconds kLongestPause(5000);
    while (true) {
        const Threads busy = GetBusyThreads();
        std::erase_if(m_stuck, [&](std::thread::id thread) { return !Contains(busy, thread); });
        if (std::all_of(busy.begin(), busy.end(), [&](auto thread) { return Contains(m_stuck, thread); }))
            return;
        if (std::chrono::steady_clock::now() >= give_up) {
            m_stuck = busy;
            return;
        }
        for (KoSleeper* sleeper : m_sleepers) {
            if (!IsAsleep(*sleeper)) sleeper->m_changed.notify_all();
        }
        m_changed.wait_for(guard, pause);
        pause = std::min(pause * 2, kLongestPause);
    }
}

KoClockwork::Threads KoClockwork::GetBusyThreads() const {
    Threads busy;
    const auto add = [&](std::thread::id thread) {
        if (thread != std::this_thread::get_id() && !SleepsBeyond(thread)) busy.push_back(thread);
    };
    for (const KoSleeper* sleeper : m_sleepers) {
        if (!IsAsleep(*sleeper)) busy.push_back(sleeper->m_thread);
    }
    for (const Call* call : m_calls) add(call->thread);
    for (const Queue& queue : m_queues) {
        if (!queue.events->m_idle) add(queue.thread);
    }
    for (const Timer& timer : m_timers) {
        if (timer.due <= GetTime(timer.queue->m_thread)) add(timer.queue->m_thread);
    }
    return busy;
}

// Whether the thread is in the middle of something that waits for a later time.
bool KoClockwork::SleepsBeyond(std::thread::id thread) const {
    return std::any_of(m_sleepers.begin(), m_sleepers.end(), [&](const KoSleeper* sleeper) {
        return sleeper->m_thread == thread && !sleeper->m_idle && IsAsleep(*sleeper);
    });
}

bool KoClockwork::IsAsleep(const KoSleeper& sleeper) const {
    return sleeper.m_due > GetTime(sleeper.m_thread);
}

KoSleeper::KoSleeper(std::condition_variable& changed, uint64_t microseconds, bool idle)
    : m_changed(changed), m_idle(idle) {
    KoClockwork::Get().AddSleeper(*this, microseconds);
}
KoSleeper::~KoSleeper() {
    KoClockwork::Get().RemoveSleeper(*this);
}

void KoSleeper::Wake() {
    KoClockwork::Get().EndSleep(*this);
    m_changed.notify_all();
}

bool KoSleeper::Sleep(std::unique_lock<std::mutex>& lock) {
    const uint64_t nap = KoClockwork::Get().GetNap(*this);
    if (nap != 0) m_changed.wait_for(lock, std::chrono::microseconds(nap));
    return nap != 0;
}
