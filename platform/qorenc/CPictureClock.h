#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

// The times that libaom gets. Its rate control takes the distance between two pictures for the frame rate, and
// a camera's own times mislead it: with jitter and after gaps it sends far too much. So the distances are
// smoothed, also where the clock behind them falls back.
class CPictureClock {
public:
    // With a share of its time a picture gets as large a share of its bits.
    void Advance(uint64_t time_stamp, double share) {
        const uint64_t step = time_stamp - m_last;
        m_last = time_stamp;
        if (m_pictures++ > 0 && step > 0 && step <= kSecond) {
            Follow(m_steady, step, 16);
            Follow(m_quick, step, 4);
        }
        // Each picture gets the bits of the shorter one. So neither a pause nor a camera that has become faster
        // makes the next pictures too large.
        m_end += static_cast<int64_t>(std::ceil(static_cast<double>(GetDistance()) * share));
    }

    int64_t GetTime() const { return m_end - GetLength(); }
    // libaom averages the frame rate over a further second, unless a picture is much shorter than the distance.
    int64_t GetLength() const { return m_pictures == 1 ? m_end : 1; }

    int64_t GetDistance() const { return std::min(m_steady, m_quick); }

    static constexpr int kSecond = 90000;

private:
    void Follow(int64_t& distance, uint64_t step, int64_t inertia) const {
        // What is much longer may be a pause.
        const int64_t limited = std::min(static_cast<int64_t>(step), 3 * distance);
        distance += (limited - distance) / std::min(m_pictures - 1, inertia);
    }

    int64_t m_pictures = 0;
    uint64_t m_last = 0;
    int64_t m_end = 0;  // of the newest picture
    int64_t m_steady = kSecond / 30;
    int64_t m_quick = kSecond / 30;
};
