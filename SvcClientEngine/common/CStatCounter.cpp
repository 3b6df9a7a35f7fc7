#include "CStatCounter.h"

#include "KoTime.h"

namespace torva {

namespace {
uint32_t NowMs() {
    return static_cast<uint32_t>(timer_fact<low_tick_policy>::now() / 1000);
}
}  // namespace

void CStatCounter::Reset() {
    m_counting = false;
    m_started = false;
    m_scale = 1.0f;
    m_current_rate = m_average_rate = 0;
    m_start_time = m_last_time = 0;
    m_last_total = m_total = 0;
}

void CStatCounter::Add(int32_t count) {
    if (!m_counting) return;
    m_total += count;
    if (m_started) return;
    m_start_time = m_last_time = NowMs();
    m_started = true;
}

bool CStatCounter::Update() {
    if (!m_counting || !m_started) return false;
    const uint32_t now = NowMs();
    const uint32_t elapsed = now - m_last_time;
    const uint64_t total = m_total;
    if (elapsed <= m_interval || total == 0) return false;
    m_last_time = now;
    m_current_rate = static_cast<float>(total - m_last_total) * m_scale / static_cast<float>(elapsed);
    m_average_rate = static_cast<float>(total) * m_scale / static_cast<float>(now - m_start_time);
    m_last_total = total;
    return true;
}

}  // namespace torva
