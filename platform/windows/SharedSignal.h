#pragma once

#include <atomic>

#include "windows.h"

// A signal that lies in memory of several processes, all zero at first. Whoever is killed while he uses it
// leaves it as good as before. Waits are by the real clock: other processes don't know of a mock time.
class SharedSignal {
public:
    void Set(bool for_all);
    void Reset() { m_set = 0; }
    DWORD Wait(DWORD milliseconds, bool take);  // taking resets it

private:
    std::atomic<uint32_t> m_set;
};
static_assert(sizeof(SharedSignal) == 4 && std::atomic<uint32_t>::is_always_lock_free);
