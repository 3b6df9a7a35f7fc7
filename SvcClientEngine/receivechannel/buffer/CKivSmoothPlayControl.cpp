#include "CKivSmoothPlayControl.h"

#include <algorithm>
#include <cstdlib>

#include "KivLog.h"

namespace torva {

namespace {

// Also right where the clock wraps between the two.
bool IsLater(uint32_t time, uint32_t than) {
    return static_cast<int32_t>(time - than) > 0;
}

}  // namespace

uint32_t CKivSmoothPlayControl::CalcPlayTime(uint32_t send_time, uint32_t arrival_time) {
    constexpr uint32_t kLongestBase = 120000;
    constexpr uint32_t kLongestGap = 3000;
    constexpr uint32_t kLongestDelay = 3000;
    constexpr uint32_t kWindow = 3000;

    if (!m_base || arrival_time - m_base->arrival > kLongestBase ||
        send_time - m_last_send_time > kLongestGap) {
        m_base = {send_time, arrival_time};
        m_last_send_time = send_time;
        m_last_play_time = arrival_time;
    } else if (send_time - m_base->send > arrival_time - m_base->arrival) {
        m_base = {send_time, arrival_time};
    }

    const uint32_t gap = send_time - m_last_send_time;
    const uint32_t allowance = std::max(m_window_delay, m_previous_window_delay);
    const uint32_t latest = m_base->arrival + (send_time - m_base->send) + allowance;
    uint32_t play_time = m_last_play_time + gap;
    // More delay than needed: catch up, at a pace that nobody notices.
    if (IsLater(play_time, latest)) play_time = m_last_play_time + static_cast<uint32_t>(gap * 0.8);
    if (IsLater(arrival_time, play_time)) play_time = arrival_time;

    const auto difference = static_cast<int32_t>((arrival_time - m_base->arrival) - (send_time - m_base->send));
    const auto delay = static_cast<uint32_t>(std::abs(int64_t{difference}));
    if (delay > kLongestDelay) {
        KivLogEvery(30, 1, "CSmoothPlayControl::CalcPlayTime delay too long, dwDelay=", delay,
                    ",dwRxTime=", arrival_time, ",m_dwRxBaseTime=", m_base->arrival, ",dwTxTime=", send_time,
                    ",m_dwTxBaseTime=", m_base->send, ".");
        return play_time;
    }

    if (!m_window_start) m_window_start = send_time;
    if (send_time - *m_window_start >= kWindow) {
        m_previous_window_delay = m_window_delay;
        m_window_delay = delay;
        m_window_start = send_time;
    } else {
        m_window_delay = std::max(m_window_delay, delay);
    }
    m_last_send_time = send_time;
    m_last_play_time = play_time;
    return play_time;
}

}  // namespace torva
