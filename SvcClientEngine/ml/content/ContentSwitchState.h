#pragma once

#include <array>
#include <cstdint>

#include "KivContentType.h"

namespace torva {

// By what a change of the content type is decided. Times are milliseconds.

// What was seen last, without anything else in between.
struct ContentDetectionState {
    uint32_t type = KIV_CONTENT_UNKNOWN;
    uint32_t count = 0;
    uint64_t first_seen = 0;
    uint64_t last_seen = 0;

    void OnNewDetection(uint32_t seen, uint64_t time);
    uint64_t GetTimespan() const { return last_seen > first_seen ? last_seen - first_seen : 0; }
};

// What the stream is coded for, as the channel says.
struct ContentSwitchState {
    uint32_t type = KIV_CONTENT_UNKNOWN;
    uint64_t time = 0;
    std::array<uint32_t, 3> counts{};  // of the changes to each type

    void OnNewSwitch(uint32_t coded, uint64_t now);
};

// For how many seconds a type must have been seen, the first time shorter.
struct ContentSwitchThresholds {
    uint32_t to_text = 8;
    uint32_t to_motion = 3;
    uint32_t first_to_text = 3;
    uint32_t first_to_motion = 1;

    uint32_t GetSeconds(uint32_t type, bool first) const;
};

// Whether the stream should change to what is seen.
bool KivIsAptToSwitch(const ContentDetectionState& seen, const ContentSwitchState& coded,
                      const ContentSwitchThresholds& thresholds);

}  // namespace torva
