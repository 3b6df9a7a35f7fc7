#pragma once

#include <cstdint>

namespace torva {

// The host's ear at a portrait filter's effects. It is not referenced, and is called on the filter's own thread
// without a lock.
class IKivFenwaFilterSink {
public:
    virtual void Reserved0() {}
    virtual void ReportGesture(int32_t code) = 0;   // 1: the last one has ended
    virtual void ReportBrbState(uint8_t away) = 0;  // 1: the person has left, "be right back"

protected:
    ~IKivFenwaFilterSink() = default;
};

}  // namespace torva
