#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace torva {

// How long anybody waits for a call that still runs: interfaces and log lines promise 1.2 s.
constexpr uint32_t kKivLongestCallMs = 1200;

// Lets calls to somebody through until it is closed. Closing waits for the calls that run, except for those
// that the closing thread is in itself: a callback may end its own registration. Closing again waits too, but
// not inside a call.
class CKivCallGate {
public:
    // One call, on the stack of its caller. False: the gate is closed, don't call.
    class Call {
    public:
        explicit Call(CKivCallGate& gate);
        ~Call();
        Call(const Call&) = delete;
        Call& operator=(const Call&) = delete;
        explicit operator bool() const { return m_entered; }

    private:
        friend class CKivCallGate;

        CKivCallGate& m_gate;
        const bool m_entered;
        Call* const m_outer;  // the call of this thread that this one is made in
    };

    enum class End { kIdle, kInOwnCall, kTimedOut };
    End Close(uint32_t limit_ms);
    bool IsClosed() const { return (m_calls & kClosed) != 0; }

private:
    static constexpr uint32_t kClosed = 0x80000000;

    bool Enter();
    void Leave();

    std::atomic<uint32_t> m_calls{0};  // those that run, and whether the gate is closed
    std::mutex m_mutex;                // once the gate is closed, calls end under it
    std::condition_variable m_ended;
};

}  // namespace torva
