#pragma once

#include <condition_variable>
#include <functional>
#include <latch>
#include <memory>
#include <mutex>

#include "KivResult.h"

// A count that threads wait for. Copies share it.
class CKoSemaphore {
public:
    explicit CKoSemaphore(uint32_t count = 0, const char* = nullptr, uint32_t maximum = 0x7FFFFFFF)
        : m_state(std::make_shared<State>(count, maximum)) {}

    // Waits until the count is above 0 and takes one.
    KivResult Lock() {
        std::unique_lock lock(m_state->lock);
        m_state->given.wait(lock, [&] { return m_state->count > 0; });
        --m_state->count;
        return ZEL_S_OK;
    }
    // Fails at the maximum.
    KivResult UnLock() {
        std::lock_guard lock(m_state->lock);
        if (m_state->count >= m_state->maximum) return ZEL_E_FAIL;
        ++m_state->count;
        m_state->given.notify_one();
        return ZEL_S_OK;
    }

private:
    struct State {
        State(uint32_t first, uint32_t most) : count(first), maximum(most) {}

        std::mutex lock;
        std::condition_variable given;
        uint32_t count;  // guarded by lock
        const uint32_t maximum;
    };
    std::shared_ptr<State> m_state;
};

// A signal that lets one waiting thread go on, or with `manual_reset` all of them. Copies share it.
class CKoEventThread {
public:
    explicit CKoEventThread(bool manual_reset = false, bool signalled = false, const char* = nullptr)
        : m_manual_reset(manual_reset), m_signal(signalled, nullptr, 1) {}

    KivResult Wait() {
        const KivResult result = m_signal.Lock();
        return m_manual_reset ? Signal() : result;
    }
    KivResult Signal() {
        m_signal.UnLock();  // fails when the signal is still standing
        return ZEL_S_OK;
    }

private:
    bool m_manual_reset;
    CKoSemaphore m_signal;
};

// Waits for a number of threads to report.
class ThreadWaiter {
public:
    explicit ThreadWaiter(uint32_t threads = 1) : m_latch(threads) {}
    void Report() { m_latch.count_down(); }
    void Wait() { m_latch.wait(); }

private:
    std::latch m_latch;
};

// Tells its user's flag that the main thread has gone.
class CKoMainThreadExitProtect {
public:
    void Watch(uint8_t* flag) { m_flag = flag; }
    ~CKoMainThreadExitProtect() {
        if (m_flag) *m_flag = 1;
    }

private:
    uint8_t* m_flag = nullptr;
};

class CKoThreadHeartBeat {
public:
    void SetThreadId(uint32_t id) { m_thread = m_watched_thread = id; }
    void SetScheduler(std::function<void(uint32_t)> scheduler) { m_scheduler = std::move(scheduler); }

private:
    uint32_t m_thread = 0;
    uint32_t m_watched_thread = 0;
    std::function<void(uint32_t)> m_scheduler;
};
