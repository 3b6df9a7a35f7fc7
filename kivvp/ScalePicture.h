#pragma once

#include <algorithm>

#include "IKivVP.h"

namespace kivvp {

// A single plane of bytes, as the framework takes it.
inline VpPicture DescribePlane(const uint8_t* bytes, uint32_t width, uint32_t height, uint32_t stride) {
    VpPicture plane;
    plane.plane[0] = const_cast<uint8_t*>(bytes);
    plane.stride[0] = static_cast<int32_t>(stride);
    plane.width = static_cast<int32_t>(width);
    plane.height = static_cast<int32_t>(height);
    plane.format = kVpPlane8;
    return plane;
}

// Scales to any size, up or down. kVpUpsample enlarges best but leaves some pictures untouched and says
// nothing; those go to kVpDownsample, which writes every size. The destination's format must be the source's.
inline int32_t ScalePicture(IKivVP& vp, const VpPicture& source, VpPicture& destination) {
    const auto [shortSide, longSide] = std::minmax(source.width, source.height);
    const bool enlarge = (source.format == kVpI420 || source.format == kVpPlane8) &&
                         destination.height >= source.height + 2 && shortSide >= 4 && longSide <= 32768;
    return vp.Process(enlarge ? kVpUpsample : kVpDownsample, &source, &destination);
}

}  // namespace kivvp
