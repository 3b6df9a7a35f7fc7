#pragma once

#include <algorithm>
#include <cstdint>

#include "CPictureClock.h"

// Whether pictures have to be coded fast, since the time for them nears the distance at which they come. A slow
// coder gets only those that it can code, so the time never exceeds the distance by much.
class CPace {
public:
    // Of each picture, 90000 a second. Decides once in a second, so a key frame doesn't count for much.
    void Add(uint64_t time, uint64_t distance) {
        m_time += time;
        m_distance += distance;
        if (std::max(m_time, m_distance) < CPictureClock::kSecond) return;
        // The good way takes two and a half times as long as the fast one.
        m_fast = m_time * 10 > m_distance * (m_fast ? 3 : 8);
        m_time = m_distance = 0;
    }
    bool IsFast() const { return m_fast; }

private:
    bool m_fast = false;
    uint64_t m_time = 0;  // since the last decision
    uint64_t m_distance = 0;
};
