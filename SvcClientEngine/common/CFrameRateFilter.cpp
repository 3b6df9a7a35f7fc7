#include "CFrameRateFilter.h"

#include <utility>

#include "KivLog.h"

namespace torva {

bool CFrameRateFilter::CheckFrame(uint32_t time_ms) {
    const bool falls_back = time_ms < std::exchange(m_uLastTime, time_ms);  // a clip that begins again
    if (m_uWindowStart == 0 || falls_back) {
        m_uWindowStart = time_ms;
        m_uKeptCount = 0;
        return true;
    }
    const float elapsed = static_cast<float>(time_ms - m_uWindowStart);
    const uint64_t due = static_cast<uint64_t>(elapsed * m_fTargetFPS + 500.0f) / 1000;
    if (due <= m_uKeptCount) return false;
    if (++m_uKeptCount > 60) Reset(m_fTargetFPS);
    return true;
}

void CFrameRateFilter::Reset(float frame_rate) {
    m_uKeptCount = 0;
    m_uWindowStart = 0;
    if (frame_rate <= 0.1) frame_rate = 1.0f;
    if (frame_rate == m_fTargetFPS) return;
    m_fTargetFPS = frame_rate;
    KivLog(2, "CFrameRateFilter::Reset Target fps is ", m_fTargetFPS);
}

}  // namespace torva
