#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "KivResult.h"

namespace torva {

// Calls a function again and again on the utility library's own thread. Neither setting nor killing the timer
// waits, so both may happen under a lock that the function takes; a call that runs already goes on.
class CMyTimer {
public:
    CMyTimer() = default;
    CMyTimer(const CMyTimer&) = delete;
    CMyTimer& operator=(const CMyTimer&) = delete;
    ~CMyTimer() { KillTimer(); }

    // Replaces what was set before. Without that thread, as the process ends, nothing is ever called.
    KivResult SetTimer(uint32_t interval_ms, std::function<void()> call);
    void KillTimer();

private:
    class Arming;

    void Replace(std::shared_ptr<Arming> arming);

    std::mutex m_mutex;
    std::shared_ptr<Arming> m_arming;  // guarded by m_mutex
};

}  // namespace torva
