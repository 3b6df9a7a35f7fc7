#pragma once

#include <cstdint>

namespace torva {

struct StreamDemand;

// The sizes of AV1 camera pictures, each with the bitrate up to which it is used.
struct AV1Rung {
    uint32_t width;
    uint32_t height;
    uint32_t max_bitrate;
};
extern const AV1Rung kAV1Ladder[10];

constexpr uint32_t kAV1Level40 = 8;  // as seq_level_idx
constexpr uint32_t kAV1Level50 = 12;

// The rung for a stream's bitrate and for what its subscriptions decode.
int32_t ChooseAV1Rung(const StreamDemand& demand);

float AV1FrameRate(int32_t rung, uint32_t max_bitrate, uint32_t max_fps);

}  // namespace torva
