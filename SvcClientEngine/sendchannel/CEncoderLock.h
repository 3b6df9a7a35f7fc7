#pragma once

#include <atomic>
#include <mutex>
#include <thread>

namespace torva {

// Serialises everything that touches a channel's encoder: the worker holds it for a whole picture, hosts for a
// setting. Its owner may lock it again.
//
// A worker that never rests would take a plain mutex back before a waiting host wakes up. So whoever wants the
// lock passes a door first, and the host who stands in it is next.
class CEncoderLock {
public:
    void lock() {
        if (IsMine()) {
            ++m_depth;
            return;
        }
        const std::lock_guard door(m_door);
        m_mutex.lock();
        m_owner.store(std::this_thread::get_id(), std::memory_order_relaxed);
        m_depth = 1;
    }
    void unlock() {
        if (--m_depth != 0) return;
        m_owner.store({}, std::memory_order_relaxed);
        m_mutex.unlock();
    }
    bool IsMine() const { return m_owner.load(std::memory_order_relaxed) == std::this_thread::get_id(); }

private:
    std::mutex m_door;
    std::mutex m_mutex;
    std::atomic<std::thread::id> m_owner{};
    uint32_t m_depth = 0;  // the owner's
};

}  // namespace torva
