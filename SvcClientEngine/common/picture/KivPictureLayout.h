#pragma once

#include <array>

#include "KivResult.h"
#include "KivVideoFormat.h"

namespace torva {

// No picture and no buffer is larger.
constexpr uint64_t kKivMaxPictureSize = 0x7FFFFFFF;

// Where a picture's rows lie behind its first byte. Sizes beyond memory saturate instead of wrapping.
struct KivPictureLayout {
    bool known = false;                 // the type has one
    uint32_t plane_count = 0;           // 0: packed
    std::array<uint32_t, 3> strides{};  // of the planes; a packed type's pitch in the first
    std::array<uint64_t, 3> offsets{};
    uint64_t pitch = 0;   // bytes per row over all planes
    uint64_t size = 0;    // what a buffer for the picture holds
    uint64_t extent = 0;  // the end of the last row of the last plane
};

// Strides and pitch of the format count where they are wider than its rows.
KivPictureLayout KivLayOutPicture(const KivVideoFormatEx& format);

uint64_t KivCalcVideoFrameSize(const KivVideoFormat& format);  // tightly packed
uint64_t KivCalcVideoFrameSizeEx(const KivVideoFormatEx& format);
uint64_t KivCalcVideoPitchEx(const KivVideoFormatEx& format);

// The planes of a tightly packed picture. Entries that the type does not use stay as they are.
KivResult KivGetVideoPlanes(const KivVideoFormat& format, uint8_t* base, uint8_t* planes[3],
                            uint32_t strides[3]);

}  // namespace torva
