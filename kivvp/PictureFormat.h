#pragma once

#include "IKivVP.h"

namespace kivvp {

constexpr bool IsPacked24(uint32_t format) {
    return format == kVpRGB24 || format == kVpBGR24;
}

constexpr bool IsPacked32(uint32_t format) {
    return format == kVpRGBA32 || format == kVpBGRA32 || format == kVpABGR32 || format == kVpARGB32;
}

// 4:2:0 in three planes.
constexpr bool IsPlanar420(uint32_t format) {
    return format == kVpI420 || format == kVpYV12;
}

// 4:2:0 with U and V taking turns in one plane.
constexpr bool IsPaired420(uint32_t format) {
    return format == kVpNV12 || format == kVpNV21;
}

// What the framework leaves to each processor to check.
constexpr bool HavePlanes(const VpPicture& source, const VpPicture& destination, int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        if (!source.plane[i] || !destination.plane[i]) return false;
    }
    return true;
}

}  // namespace kivvp
