#pragma once

#include <array>
#include <cstdint>

namespace torva {

struct ControlInputs;
struct Subscriptions;

// Resolution classes: 0 90p, 1 180p, 2 360p, 3 540p, 4 720p, 5 1080p.
constexpr int32_t kTopClass = 5;
using ClassBitrates = std::array<uint32_t, kTopClass + 1>;

// The highest bitrate of each class.
const ClassBitrates& GetBoundaryForSubscr(bool higher_for_video);
inline constexpr ClassBitrates kBoundaryForSubscrAV1 = {200000, 200000, 500000, 600000, 1640000, 12000000};
inline const ClassBitrates& GetBoundaryForCodec(bool av1, bool higher_for_video) {
    return av1 ? kBoundaryForSubscrAV1 : GetBoundaryForSubscr(higher_for_video);
}

// The largest class that the subscriptions, the host, the camera and the machine allow, and the smallest one.
int32_t xGetConstraint(const ControlInputs& inputs, const Subscriptions& subscriptions);
int32_t xGetMinAllowedConstraint(const ControlInputs& inputs);

// The class that a bitrate suffices for, within these two.
int32_t xGetClassByBitrate(uint32_t bitrate, const ControlInputs& inputs, const Subscriptions& subscriptions);
int32_t xGetAV1ClassByBitrate(uint32_t bitrate, const ControlInputs& inputs,
                              const Subscriptions& subscriptions);

// What a camera is asked for to fill such a picture; never 3.
int32_t xGetResolutionClass(uint32_t width, uint32_t height);

}  // namespace torva
