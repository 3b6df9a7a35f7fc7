#pragma once

#include <cstdint>

namespace torva {

struct KivVideoEncCapability;

// The sizes of AV1 camera pictures, each with the bitrate up to which it is used.
struct AV1Rung {
    uint32_t width;
    uint32_t height;
    uint32_t max_bitrate;
};
extern const AV1Rung kAV1Ladder[10];

// The rung for a stream's bitrate and for what its subscriptions decode.
int32_t ChooseAV1Rung(const KivVideoEncCapability& demand);

float AV1FrameRate(int32_t rung, uint32_t max_bitrate, uint32_t max_fps);

}  // namespace torva
