#pragma once

#include <atomic>
#include <mutex>
#include <thread>

namespace torva {

// Serialises everything that touches a channel's encoder: the worker holds it for a whole picture, hosts for a
// setting. Its owner may lock it again.
//
// All others draw numbers and are served in that order: a worker that never rests would take a plain mutex back
// before a waiting host wakes up, and so would a host that asks again and again.
class CEncoderLock {
public:
    void lock() {
        if (IsMine()) {
            ++m_depth;
            return;
        }
        const uint32_t number = m_drawn.fetch_add(1, std::memory_order_relaxed);
        for (uint32_t served; (served = m_served.load(std::memory_order_acquire)) != number;) {
            m_served.wait(served, std::memory_order_acquire);
        }
        m_mutex.lock();
        m_owner.store(std::this_thread::get_id(), std::memory_order_relaxed);
        m_depth = 1;
    }
    void unlock() {
        if (--m_depth != 0) return;
        m_owner.store({}, std::memory_order_relaxed);
        m_mutex.unlock();
        m_served.fetch_add(1, std::memory_order_release);
        m_served.notify_all();
    }
    bool IsMine() const { return m_owner.load(std::memory_order_relaxed) == std::this_thread::get_id(); }

private:
    std::atomic<uint32_t> m_drawn{0};
    std::atomic<uint32_t> m_served{0};
    std::mutex m_mutex;  // free for whose turn it is: shows the thread sanitizer the order of locks
    std::atomic<std::thread::id> m_owner{};
    uint32_t m_depth = 0;  // the owner's
};

}  // namespace torva
