/*
 * Builds an event on one futex word: Set stores 1 and wakes, Wait sleeps while it is 0.
 */
#include "SharedSignal.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <climits>

void SharedSignal::Set(bool for_all) {
    m_set = 1;
    syscall(SYS_futex, &m_set, FUTEX_WAKE, for_all ? INT_MAX : 1, nullptr, nullptr, 0);
}

DWORD SharedSignal::Wait(DWORD milliseconds, bool take) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::milliseconds(milliseconds);
    for (;;) {
        if (take ? m_set.exchange(0) : m_set.load()) return WAIT_OBJECT_0;
        const auto left = std::chrono::nanoseconds(end - Clock::now()).count();
        if (milliseconds != INFINITE && left <= 0) return WAIT_TIMEOUT;
        const timespec time{left / 1'000'000'000, left % 1'000'000'000};
        // The kernel sleeps only if the word is still 0, so a Set just before this isn't lost.
        // After any wake the loop checks again, as another waiter may have taken the signal.
        syscall(SYS_futex, &m_set, FUTEX_WAIT, 0, milliseconds == INFINITE ? nullptr : &time, nullptr, 0);
    }
}
