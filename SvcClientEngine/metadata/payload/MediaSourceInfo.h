#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "MetadataKind.h"

namespace torva {

// The client that sends a stream. Values are cut to the bits that they have on the wire.
struct MediaSourceInfo {
    uint32_t remoteClientType;   // 6 bits
    uint32_t remoteOsType;       // 4
    uint32_t field3;             // 4
    uint32_t field4;             // 2
    uint32_t remoteDownSampler;  // 4
    uint32_t frame_tag;          // 4, the picture's region-list tag plus one
    uint32_t not_sent;

    bool operator==(const MediaSourceInfo&) const = default;
};
static_assert(sizeof(MediaSourceInfo) == 28);

std::array<uint8_t, 3> superresmeta_encode(const MediaSourceInfo& info);
// Leaves `info` alone unless the payload is complete.
PayloadResult superresmeta_decode(std::span<const uint8_t> payload, MediaSourceInfo& info);

}  // namespace torva
