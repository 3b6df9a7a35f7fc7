#pragma once

#include <condition_variable>
#include <mutex>

#include "KoTimedWait.h"

namespace torva {

// Lets one thread at a time use what can answer one only, and none wait for long.
class CRequestTurn {
public:
    class Hold {
    public:
        Hold(CRequestTurn& turn, uint32_t milliseconds) : m_turn(turn), m_taken(turn.take(milliseconds)) {}
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;
        ~Hold() {
            if (m_taken) m_turn.give_back();
        }
        explicit operator bool() const { return m_taken; }  // false: it didn't come within that time

    private:
        CRequestTurn& m_turn;
        const bool m_taken;
    };

private:
    bool take(uint32_t milliseconds) {
        std::unique_lock lock(m_mutex);
        const bool free =
            KoTimedWait(m_given_back, lock, uint64_t{milliseconds} * 1000, [this] { return !m_taken; });
        if (free) m_taken = true;
        return free;
    }
    void give_back() {
        const std::lock_guard lock(m_mutex);
        m_taken = false;
        m_given_back.notify_one();
    }

    std::mutex m_mutex;
    std::condition_variable m_given_back;
    bool m_taken = false;  // guarded by m_mutex
};

}  // namespace torva
