#pragma once

#include <cstdint>

namespace torva {

// Tells when the frames of a stream are to be shown.
class IKivPlayControl {
public:
    virtual ~IKivPlayControl() = default;
    // Once for each frame, in order. All times are milliseconds that may wrap: `send_time` by the sender's
    // clock, the others by KivNowMs. Give the time at which the frame arrived, not the current one: a frame
    // that waited behind others would count as late, and the delay feed itself.
    virtual uint32_t CalcPlayTime(uint32_t send_time, uint32_t arrival_time) = 0;
};

}  // namespace torva
