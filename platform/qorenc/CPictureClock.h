#pragma once

#include <algorithm>
#include <cstdint>

// The times that libaom gets. Its rate control takes each distance between two pictures for the frame rate:
// with a camera's own times one gap misleads it for a second, and jitter makes it send far too much. So all
// pictures lie a smoothed distance apart, also where the clock behind them falls back.
class CPictureClock {
public:
    void Advance(uint64_t time_stamp) {
        m_time += m_distance;
        const uint64_t step = time_stamp - m_last;
        m_last = time_stamp;
        if (m_pictures++ == 0 || step == 0 || step > kSecond) return;
        m_distance += (static_cast<int64_t>(step) - m_distance) / std::min<int64_t>(m_pictures, 16);
    }

    int64_t GetTime() const { return m_time; }
    int64_t GetDistance() const { return m_distance; }  // to the next picture

    static constexpr int kSecond = 90000;

private:
    int64_t m_pictures = 0;
    uint64_t m_last = 0;
    int64_t m_time = 0;
    int64_t m_distance = kSecond / 30;
};
