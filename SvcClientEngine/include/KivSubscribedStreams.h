#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

constexpr uint32_t kMaxSubscribedStreams = 6;
constexpr uint32_t kMaxCapabilityVids = 8;

// What one receiver, or several alike, can take of a stream. Hosts hold the same record. Sizes are in
// macroblocks of 16 x 16 pixels for H.264 and in pixels for AV1.
//
// Cameras refuse an entry without H.264 limits, also of who takes AV1. Whoever takes it has a uMaxFS above 60,
// or is sent H.264.
struct KivVideoEncCapability {
    uint32_t uProfileLevelID;  // profile << 16 | constraint flags << 8 | level; 0: no H.264 limits
    uint32_t uMaxMBPS;         // macroblocks per second; 0: the level's
    uint32_t uMaxFS;           // macroblocks; 0: the level's
    uint32_t uMaxFPS;
    uint32_t uMaxBitRate;      // bit/s; 0: no limit
    uint32_t uMaxNalUnitSize;  // bytes; 0: no limit
    uint32_t uMaxDPB;          // decoded pictures, in units of 8/3 macroblocks; 0: the level's
    uint8_t aVids[kMaxCapabilityVids];
    uint32_t uNumVids;
    uint8_t reserved40;
    uint8_t bAccepted;    // answer: this entry was taken
    uint32_t uMaxWidth;   // 0: no limit
    uint32_t uMaxHeight;  // 0: no limit
    uint8_t uMaxNumRef;
    uint8_t tier;  // AV1, as the following ones
    uint32_t profile;
    uint8_t level;  // seq_level_idx
    uint16_t maxHSize;
    uint16_t maxVSize;
    uint32_t maxPicSize;     // 0: takes no AV1
    uint64_t MaxDecodeRate;  // samples per second
    bool operator==(const KivVideoEncCapability&) const = default;
};
static_assert(sizeof(KivVideoEncCapability) == 80);
static_assert(offsetof(KivVideoEncCapability, uNumVids) == 36);
static_assert(offsetof(KivVideoEncCapability, uMaxWidth) == 44);
static_assert(offsetof(KivVideoEncCapability, maxPicSize) == 68);

// Everything that the receivers of a send stream subscribed to.
struct KivSubscribedStreams {
    uint32_t uNumStreams;  // 1 to 6; others are refused
    KivVideoEncCapability stStream[kMaxSubscribedStreams];
    bool operator==(const KivSubscribedStreams&) const = default;
};
static_assert(sizeof(KivSubscribedStreams) == 488);

}  // namespace torva
