#pragma once

#include "KivResult.h"

namespace torva {

// The reports of a send or a receive channel.
class IKivVideoMetricsGetter {
public:
    virtual ~IKivVideoMetricsGetter() = default;
    // Writes a JSON text and its final zero. Send channel: kind 0, key frames and their reasons. Receive
    // channel: 0 standstills and concealment, 1 delays, 2 the first picture. Other kinds write nothing. Asking
    // clears what the report counts.
    virtual KivResult QueryMetrics(uint32_t kind, char* buffer, uint32_t size) = 0;
};

}  // namespace torva
