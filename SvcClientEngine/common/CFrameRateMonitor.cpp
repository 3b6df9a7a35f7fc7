#include "CFrameRateMonitor.h"

#include <algorithm>
#include <cmath>

#include "KivLog.h"

namespace torva {

float CFrameRateMonitor::CalcFps(uint32_t time_ms, bool* changed) {
    const uint32_t gap = time_ms - m_uLastFrameTime;
    m_uLastFrameTime = time_ms;
    ++m_uFrameCount;
    if (gap >= 1000) {
        m_uWindowStart = time_ms;
        m_uFrameCount = 0;
        KivLogThis(1, "CFrameRateMonitor::CalcFps,StatReset because of abnormal frame capture, dwDiff=", gap,
                   ", m_fActualFPS=", m_fActualFPS);
        return m_fActualFPS;
    }
    if (m_uFrameCount % 50 != 0) return m_fActualFPS;

    const float rate = std::clamp(Measure(time_ms), 1.0f, 30.0f);
    const float difference = std::abs(rate - m_fActualFPS);
    if (m_uLastChangeTime == 0) m_uLastChangeTime = time_ms;
    // A large change counts at once, a small one at most once a second.
    const bool large = difference / rate >= 0.1;
    if (large || (difference > 0.1 && time_ms - m_uLastChangeTime >= 1000)) {
        if (!large) m_uLastChangeTime = time_ms;
        m_fActualFPS = rate;
        *changed = true;
    }
    m_uWindowStart = time_ms;
    m_uFrameCount = 0;
    return m_fActualFPS;
}

float CFrameRateMonitor::Measure(uint32_t time_ms) const {
    const uint32_t elapsed = time_ms - m_uWindowStart;
    if (elapsed == 0) {
        KivLogThis(1, "CFrameRateMonitor::CalcFps, The interval of two stat is ZERO, dwStatDiff=", elapsed);
        return m_fActualFPS;
    }
    return static_cast<float>(m_uFrameCount / (elapsed / 1000.0));
}

}  // namespace torva
