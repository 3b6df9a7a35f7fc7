#pragma once

#include <array>
#include <cstdint>

namespace torva {

struct ControlInputs;
struct EncodeDecision;
struct KivVideoEncCapability;

// The sizes of H.264 camera pictures. A bitrate at or above a rung's boundary climbs past it.
struct ResolutionRung {
    uint32_t width;
    uint32_t height;
    uint32_t boundary;  // bit/s
};
inline constexpr std::array<ResolutionRung, 10> kResolutionLadder = {{
    {160, 90, 100000},
    {320, 180, 200000},
    {480, 270, 300000},
    {640, 360, 640000},
    {768, 432, 720000},
    {896, 504, 800000},
    {1024, 576, 880000},
    {1152, 648, 960000},
    {1280, 720, 2500000},
    {1920, 1080, 12000000},
}};

inline constexpr int32_t kTopRungOfClass[] = {0, 1, 3, 6, 8, 9};

struct PictureFormat {
    uint32_t width;
    uint32_t height;
    float frame_rate;
};

// The picture that a stream's bitrate, its subscriptions and the constraint on classes allow.
PictureFormat xCalculateResFps(int32_t stream, const KivVideoEncCapability& demand, int32_t constraint,
                               const ControlInputs& inputs, EncodeDecision& decision);

}  // namespace torva
