#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>

#include "KoTime.h"

// Small instruments on the mockable clock.
namespace time_util {

using PfnNow = uint64_t (*)();  // microseconds
inline uint64_t SystemClock() {
    return timer_fact<tick_policy>::now();
}

class Stopwatch {
public:
    explicit Stopwatch(PfnNow clock = SystemClock) : m_clock(clock) {}
    void Restart() { m_start = m_clock(); }
    uint32_t GetElapsedMs() const { return static_cast<uint32_t>((m_clock() - m_start) / 1000); }

private:
    PfnNow m_clock;
    uint64_t m_start = m_clock();
};

// Cuts time into periods of at least a window each.
class DurationGauge {
public:
    explicit DurationGauge(uint32_t window_ms = 1000, PfnNow clock = SystemClock)
        : m_window(window_ms), m_now(clock) {}

    uint32_t GetDuration() const { return UT_Elapsed(m_now()); }  // ms since the period began
    bool IsOver() const { return GetDuration() >= m_window; }
    void Restart() { UT_Reset(m_now()); }

    void UT_SetPfnNow(PfnNow now, bool restart) {
        m_now = now;
        if (restart) Restart();
    }
    void UT_Reset(uint64_t time) { m_start = time; }
    uint32_t UT_Elapsed(uint64_t time) const { return static_cast<uint32_t>((time - m_start) / 1000); }

private:
    uint32_t m_window;
    PfnNow m_now;
    uint64_t m_start = m_now();
};

// Counts, and tells the rate at the end of each period.
class RateCounter {
public:
    using Report = std::function<void(float per_second, uint32_t total)>;

    explicit RateCounter(uint32_t window_ms = 1000, PfnNow clock = SystemClock) : m_gauge(window_ms, clock) {}

    void IncOne(const Report& report) {
        std::unique_lock lock(m_lock);
        ++m_count;
        if (!m_gauge.IsOver()) return;
        const float rate = (m_count - m_period_start) * 1000.0f / m_gauge.GetDuration();
        const uint32_t total = m_count;
        m_period_start = m_count;
        m_gauge.Restart();
        lock.unlock();
        if (report) report(rate, total);
    }
    void Reset() {
        std::lock_guard lock(m_lock);
        m_count = m_period_start = 0;
        m_gauge.Restart();
    }
    uint32_t GetIncrement() const {
        std::lock_guard lock(m_lock);
        return m_count - m_period_start;
    }
    uint32_t GetDuration() const {
        std::lock_guard lock(m_lock);
        return m_gauge.GetDuration();
    }

    // For tests, while no other thread counts.
    void UT_SetPfnNow(PfnNow now, bool restart) { m_gauge.UT_SetPfnNow(now, restart); }
    void UT_Reset(uint64_t time) { m_gauge.UT_Reset(time); }
    uint32_t UT_Elapsed(uint64_t time) const { return m_gauge.UT_Elapsed(time); }

private:
    mutable std::mutex m_lock;  // guards all below
    DurationGauge m_gauge;
    uint32_t m_count = 0;
    uint32_t m_period_start = 0;  // the count then
};

// Tells how long each of some states was in force since the last reset, and how often it began.
class DutyCycleGauge {
public:
    struct StateInfo {
        uint64_t milliseconds = 0;
        uint32_t count = 0;
    };

    // The window is how often the library would report by itself, which nobody asks of it.
    explicit DutyCycleGauge(uint32_t = 60000) {}

    void Reset() {
        std::lock_guard lock(m_lock);
        m_state.reset();
        m_states.clear();
    }
    void SetState(uint32_t state) {
        std::lock_guard lock(m_lock);
        if (m_state == state) return;
        if (m_state) m_states[*m_state].milliseconds += m_since.GetElapsedMs();
        m_state = state;
        ++m_states[state].count;
        m_since.Restart();
    }
    uint32_t GetState() const {  // 0 before the first
        std::lock_guard lock(m_lock);
        return m_state.value_or(0);
    }
    std::optional<StateInfo> GetStateInfo(uint32_t state) const {
        std::lock_guard lock(m_lock);
        const auto found = m_states.find(state);
        if (found == m_states.end()) return std::nullopt;
        StateInfo info = found->second;
        if (m_state == state) info.milliseconds += m_since.GetElapsedMs();
        return info;
    }
    bool Peek() const {  // whether there is anything to tell
        std::lock_guard lock(m_lock);
        return !m_states.empty();
    }

private:
    mutable std::mutex m_lock;  // guards all below
    Stopwatch m_since;
    std::optional<uint32_t> m_state;
    std::map<uint32_t, StateInfo> m_states;
};

}  // namespace time_util
