#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "MapBytes.h"
#include "lumvex.h"

struct PicturePlane {
    uint8_t* bytes;
    ptrdiff_t stride;
    int32_t width;
    int32_t height;
};
using I420Planes = std::array<PicturePlane, 3>;

// A VP_EResult: the planes are set on success only, and then there are pixels in each.
int32_t GetI420Planes(const VPPictureInfo* picture, I420Planes* planes);

// Both planes are of one size, or one and the same.
void MapBytes(const PicturePlane& source, const PicturePlane& destination, const kivvp::ByteTable& table);
