#pragma once

#include <cstdint>

namespace torva {

// Hears how long a gesture filter's model takes. It is called as IKivGestureSink is.
class IKivGestureStatSink {
public:
    virtual void Reserved0() {}
    virtual void ReportStat(uint32_t kind, const char* milliseconds) = 0;  // kind 0: one picture

protected:
    ~IKivGestureStatSink() = default;
};

}  // namespace torva
