#pragma once

#include <cstdint>

namespace torva {

// The host's ear at a gesture filter. It is not referenced, and is called on the filter's own thread without a
// lock. It may release the filter in the call.
class IKivGestureSink {
public:
    virtual void Reserved0() {}
    // 0 clap, 5 thumb, 6 thumb down, 8 wave; 1: the last one has ended. With all gestures reported also 2 one,
    // 3 swipe, 4 three, 7 two.
    virtual void ReportGesture(uint32_t gesture) = 0;

protected:
    ~IKivGestureSink() = default;
};

}  // namespace torva
