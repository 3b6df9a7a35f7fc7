#pragma once

#include <cstdint>

#include "ostra.h"

// A span or a moment of time in seconds and microseconds.
class CKoTimeValue {
public:
    CKoTimeValue() = default;
    CKoTimeValue(uint32_t seconds, uint32_t microseconds)
        : m_sec(seconds + microseconds / 1000000), m_usec(microseconds % 1000000) {}

    static CKoTimeValue FromMicroseconds(uint64_t count) {
        const uint64_t seconds = count / 1000000;
        return seconds > UINT32_MAX ? get_tvMax() : CKoTimeValue(seconds, count % 1000000);
    }
    static CKoTimeValue GetTimeOfDay();
    // Stands for "no end".
    static CKoTimeValue get_tvMax() { return {UINT32_MAX, 999999}; }

    uint32_t GetSec() const { return m_sec; }
    uint32_t GetUsec() const { return m_usec; }
    uint64_t GetMicroseconds() const { return m_sec * 1000000ull + m_usec; }
    bool operator==(const CKoTimeValue&) const = default;

private:
    uint32_t m_sec = 0;
    uint32_t m_usec = 0;
};

struct KoDuration {
    int64_t microseconds = 0;
};

// Clocks count microseconds; max_time_value is where a count wraps.
struct tick_policy {
    static uint64_t now();
    static constexpr uint64_t max_time_value = ~0ull;
};
struct low_tick_policy {
    static uint64_t now();
    static constexpr uint64_t max_time_value = ~0ull;
};
struct timer_policy {
    static uint64_t now();
    static constexpr uint64_t max_time_value = ~0ull;
};

// Remembers one moment of a clock and tells how long ago it was. While a mock time is set, it is the time of
// every clock of the process.
template <class P>
class timer_fact {
public:
    static constexpr uint64_t kMockTimeDisabled = ~0ull;

    static uint64_t now() {
        const uint64_t mock = get_mock_time();
        return mock != kMockTimeDisabled ? mock : P::now();
    }
    static void MockNow(uint64_t microseconds) { set_mock_time(microseconds); }

    explicit timer_fact(uint64_t tag = ~0ull) {
        setThreadAffinity();
        reset(tag);
    }
    void reset(uint64_t tag = ~0ull) { m_tag = tag == ~0ull ? now() : tag; }

    int64_t elapsed() const { return Elapsed(1); }
    int64_t elapsed_mills() const { return Elapsed(1000); }
    int64_t elapsed_sec() const { return Elapsed(1000000); }
    bool overtime(int64_t limit) const { return elapsed() >= limit; }
    bool overtime_mills(int64_t limit) const { return elapsed_mills() >= limit; }
    bool overtime_sec(int64_t limit) const { return elapsed_sec() >= limit; }
    uint64_t latest_tag() const { return m_tag; }

private:
    // Whole units are counted from the two truncated readings.
    int64_t Elapsed(int64_t unit) const {
        const int64_t reading = static_cast<int64_t>(now()) / unit;
        const int64_t tag = static_cast<int64_t>(m_tag) / unit;
        const int64_t wrap = reading < tag ? static_cast<int64_t>((P::max_time_value - m_tag) / unit) : 0;
        if (!checkIsTimeValid(wrap, 1000000 / unit)) return 0;
        return wrap != 0 ? reading + wrap : reading - tag;
    }

    uint64_t m_tag;
};

// The engine's everyday clock, in milliseconds.
inline uint64_t KivNowMs() {
    return timer_fact<tick_policy>::now() / 1000;
}
