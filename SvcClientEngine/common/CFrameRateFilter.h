#pragma once

#include <cstdint>

namespace torva {

// Thins a stream to a target frame rate, picture by picture. Not locked.
class CFrameRateFilter {
public:
    bool CheckFrame(uint32_t time_ms);  // true: keep it
    void Reset(float frame_rate);

private:
    uint32_t m_uKeptCount = 0;    // behind the first of the window
    uint32_t m_uWindowStart = 0;  // 0: no window
    uint32_t m_uLastTime = 0;
    float m_fTargetFPS = 24.0f;
};

}  // namespace torva
