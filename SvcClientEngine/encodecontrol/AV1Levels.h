#pragma once

#include <cstdint>

namespace torva {

// Levels as seq_level_idx.
constexpr uint32_t kAV1Level31 = 5;
constexpr uint32_t kAV1Level40 = 8;
constexpr uint32_t kAV1Level50 = 12;
constexpr uint32_t kAV1Level60 = 16;

// What a level of AV1 allows at most.
struct AV1Level {
    uint32_t seq_level_idx;
    uint32_t MaxPicSize;
    uint32_t MaxHSize;
    uint32_t MaxVSize;
    uint32_t MaxDecodeRate;
};

// The highest level up to 6.0 that is not above the index.
const AV1Level& FindAV1Level(uint32_t seq_level_idx);

// The usual 16:9 size of a level.
struct AV1LevelSize {
    uint32_t MaxPicSize;
    uint32_t width;
    uint32_t height;
};
enum AV1NamedLevel {
    AV1_LEVEL_20,
    AV1_LEVEL_21,
    AV1_LEVEL_30,
    AV1_LEVEL_31,
    AV1_LEVEL_40,
    AV1_LEVEL_50,
    AV1_LEVEL_60
};
extern const AV1LevelSize kAV1LevelSizes[7];  // by AV1NamedLevel

// The largest of these sizes that a number of pixels has room for.
const AV1LevelSize& FindAV1LevelSize(uint32_t pixels);

}  // namespace torva
