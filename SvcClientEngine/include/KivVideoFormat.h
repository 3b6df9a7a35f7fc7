#pragma once

#include <cstddef>
#include <cstdint>

namespace zel {

enum ZelVideoType : uint32_t {
    ZelVideoTypeNone = 0,
    ZelI420 = 1,
    ZelYV12 = 2,
    ZelNV12 = 3,
    ZelNV21 = 4,
    ZelYUY2 = 5,
    ZelUYVY = 6,
    ZelRGB24 = 7,
    ZelBGR24 = 8,
    ZelRGB24Flip = 9,
    ZelBGR24Flip = 10,
    ZelRGBA32 = 11,
    ZelBGRA32 = 12,
    ZelARGB32 = 13,
    ZelABGR32 = 14,
    ZelRGBA32Flip = 15,
    ZelBGRA32Flip = 16,
    ZelARGB32Flip = 17,
    ZelABGR32Flip = 18,
    ZelMJPG = 19,  // compressed: has no planes and no size
    ZelRGBPlanar = 20,
    ZelGray8 = 21,

    // No pictures in memory, but told in the same places.
    ZelEncodedPicture = 22,  // an image file's bytes, as ZelMJPG is
    ZelAnimationFile = 23,   // behind a person: the UTF-8 path of an animated image
    ZelFilmFile = 24,        // behind a person: the UTF-8 path of a film
    ZelEncodedStream = 25,   // what a send channel makes unless it is told otherwise
    ZelEncodedInput = 26,    // for a send channel that gets pictures encoded already
    ZelRelayedUnit = 27,     // the record goes with an encoded unit
    // 4:2:0 with U and V in every second byte of planes 1 and 2: between decoders and converters alone.
    ZelSeparateChroma = 28,
};

}  // namespace zel

namespace torva {

// Describes a picture wherever one passes an interface; hosts hold the same record.
struct KivVideoFormat {
    uint32_t video_type = 0;  // zel::ZelVideoType
    uint32_t width = 0;
    uint32_t height = 0;
    float frame_rate = 0;
    uint32_t timestamp = 0;  // milliseconds, growing: those that come too close are left out
    uint32_t rotation = 0;   // degrees clockwise: 0, 90, 180 or 270
    uint32_t extra = 0;      // carried along unchanged
};
static_assert(sizeof(KivVideoFormat) == 28);

// The same with the memory layout.
struct KivVideoFormatEx {
    KivVideoFormat format{};
    uint32_t unused1 = 0;
    uint32_t pitch = 0;  // bytes per row of a packed type
    uint8_t planar = 0;
    uint8_t unused2[3]{};
    int32_t plane_count = 0;  // 0 for packed types
    uint32_t unused3[4]{};
    uint32_t strides[4]{};
};
static_assert(sizeof(KivVideoFormatEx) == 76 && offsetof(KivVideoFormatEx, strides) == 60);

// What a camera can deliver.
struct KivCameraCapability {
    uint32_t video_type;
    uint32_t width;
    uint32_t height;
    float min_frame_rate;
    float max_frame_rate;
};
static_assert(sizeof(KivCameraCapability) == 20);

}  // namespace torva
