#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

// A region of a picture, in pixels.
struct KivRect {
    int32_t x;
    int32_t y;
    int32_t width;
    int32_t height;

    bool operator==(const KivRect&) const = default;
};
static_assert(sizeof(KivRect) == 16);

// Where a picture shows shared content, in a picture of the reference size.
struct KivSharedRegionRecord {
    int32_t reference_width;
    int32_t reference_height;
    int32_t x;
    int32_t y;
    int32_t width;
    int32_t height;
    uint32_t ismask;  // non-zero: blended through the picture's own mask
};
static_assert(sizeof(KivSharedRegionRecord) == 28 && offsetof(KivSharedRegionRecord, ismask) == 24);

// What the decoder tells about a picture's place in its stream.
struct KivSampleExtInfo {
    uint32_t frame_num;
    uint32_t idr_pic_id;
    uint8_t key_picture;
    uint8_t unused[3];
};
static_assert(sizeof(KivSampleExtInfo) == 12);

}  // namespace torva
