#pragma once

#include <chrono>
#include <cstdint>

#include "Channel.h"

namespace kivtest {

struct Numbered {
    uint32_t number;
    uint32_t copies[7];
};
using NumberedChannel = ipc::channel<ipc::packet<Numbered>, 32>;
constexpr uint32_t kSlots = 32;
constexpr uint32_t kLongest = 20'000;  // ms

// Pauses of any length up to some microseconds, so that both sides meet in every way.
class Pauses {
public:
    explicit Pauses(uint32_t longest) : m_longest(longest) {}  // ns

    void Take() {
        if (m_longest == 0) return;
        using Clock = std::chrono::steady_clock;
        m_random = m_random * 1664525 + 1013904223;
        const auto end = Clock::now() + std::chrono::nanoseconds((m_random >> 8) % m_longest);
        while (Clock::now() < end) {
        }
    }

private:
    const uint32_t m_longest;
    uint32_t m_random = 1;
};

// Both give how many got through as they should.
inline uint32_t WriteNumbers(NumberedChannel& channel, uint32_t count, Pauses pauses) {
    for (uint32_t number = 0; number < count; ++number) {
        const bool written = channel.write(
            [&](Numbered& packet) {
                packet.number = number;
                for (uint32_t& copy : packet.copies) copy = number;
            },
            kLongest);
        if (!written) return number;
        pauses.Take();
    }
    return count;
}

inline uint32_t ReadNumbers(NumberedChannel& channel, uint32_t count, Pauses pauses) {
    for (uint32_t number = 0; number < count; ++number) {
        bool right = true;
        const bool read = channel.read(
            [&](const Numbered& packet) {
                right = packet.number == number;
                for (const uint32_t copy : packet.copies) right = right && copy == number;
            },
            kLongest);
        if (!read || !right) return number;
        pauses.Take();
    }
    return count;
}

}  // namespace kivtest
