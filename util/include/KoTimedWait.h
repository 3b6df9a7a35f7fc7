#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "KoTime.h"

#ifndef _WIN32

// One timed wait as the clock knows it.
class KoSleeper {
public:
    // `idle`: the thread has nothing else to do, so the wait also ends when one of its timers is due.
    KoSleeper(std::condition_variable& changed, uint64_t microseconds, bool idle = false);
    ~KoSleeper();
    KoSleeper(const KoSleeper&) = delete;
    KoSleeper& operator=(const KoSleeper&) = delete;

    // Sleeps until something may have changed. False: the time is over.
    bool Sleep(std::unique_lock<std::mutex>& lock);
    // For another thread, under the same lock: the sleep is over. The mock time stands still until the sleeper
    // has gone.
    void Wake();

private:
    friend struct KoClockwork;

    std::condition_variable& m_changed;
    const std::thread::id m_thread = std::this_thread::get_id();
    const bool m_idle;
    uint64_t m_due;         // guarded by the clockwork's lock, like the next one
    uint64_t m_nap = 1000;  // microseconds between looks at the mock time
};

#endif  // _WIN32

// Waits until `ready` holds, at most so long by the mockable clock; gives what `ready` says in the end.
// For timed waits on a lock of one's own.
template <class Ready>
bool KoTimedWait(std::condition_variable& changed, std::unique_lock<std::mutex>& lock, uint64_t microseconds,
                 Ready ready) {
#ifdef _WIN32
    // There no library tells waits that the mock time has moved.
    return changed.wait_for(lock, std::chrono::microseconds(microseconds), ready);
#else
    if (ready()) return true;
    KoSleeper sleeper(changed, microseconds);
    while (sleeper.Sleep(lock)) {
        if (ready()) return true;
    }
    return ready();
#endif
}
