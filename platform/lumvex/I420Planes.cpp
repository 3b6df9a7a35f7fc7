/*
 * Checks an I420 picture and describes its three planes, each with its own size, and applies byte
 * tables to such planes through kivvp::MapBytes.
 */
#include "I420Planes.h"

#include "PictureFormat.h"

int32_t GetI420Planes(const VPPictureInfo* picture, I420Planes* planes) {
    if (!picture || picture->width < 2 || picture->height < 2) return VP_RET_INVALID_PARAM;
    if (picture->format != kVpI420) return VP_RET_NOT_SUPPORTED;
    I420Planes found;
    for (int32_t i = 0; i < 3; ++i) {
        const int32_t shift = i > 0;
        // Chroma sides round down: 641 by 481 gives 320 by 240. The least side of 2 still leaves
        // one sample.
        found[i] = {picture->planes[i], picture->strides[i], picture->width >> shift, picture->height >> shift};
        if (!found[i].bytes || found[i].stride < found[i].width) return VP_RET_INVALID_PARAM;
    }
    *planes = found;
    return VP_RET_SUCCESS;
}

void MapBytes(const PicturePlane& source, const PicturePlane& destination, const kivvp::ByteTable& table) {
    kivvp::MapBytes({source.bytes, source.stride}, {destination.bytes, destination.stride}, source.width,
                    source.height, table);
}
