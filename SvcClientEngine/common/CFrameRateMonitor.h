#pragma once

#include <cstdint>

namespace torva {

// Measures the frame rate of a stream from its pictures' times. Not locked.
class CFrameRateMonitor {
public:
    // Once per picture. Sets *changed when the rate that it returns is a new one, and never clears it.
    float CalcFps(uint32_t time_ms, bool* changed);
    // For users that know the rate from elsewhere: changes are told against it.
    void SetFps(float frame_rate) { m_fActualFPS = frame_rate; }

private:
    float Measure(uint32_t time_ms) const;

    uint32_t m_uWindowStart = 0;
    uint32_t m_uFrameCount = 0;
    uint32_t m_uLastFrameTime = 0;
    float m_fActualFPS = 24.0f;
    uint32_t m_uLastChangeTime = 0;  // of the last small change; 0: not yet
};

}  // namespace torva
