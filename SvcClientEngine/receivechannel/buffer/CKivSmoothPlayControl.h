#pragma once

#include <optional>

#include "IKivPlayControl.h"

namespace torva {

// Shows frames at the pace at which they were captured, with as much delay as the arrival times of the last 3
// to 6 seconds call for.
class CKivSmoothPlayControl final : public IKivPlayControl {
public:
    uint32_t CalcPlayTime(uint32_t send_time, uint32_t arrival_time) override;

private:
    struct Moment {
        uint32_t send;
        uint32_t arrival;
    };

    std::optional<Moment> m_base;  // the frame that came with the least delay
    uint32_t m_last_send_time = 0;
    uint32_t m_last_play_time = 0;
    std::optional<uint32_t> m_window_start;  // send time
    uint32_t m_window_delay = 0;             // the largest
    uint32_t m_previous_window_delay = 0;
};

}  // namespace torva
