#pragma once

#include <algorithm>

#include "IKivVP.h"
#include "KivPictureView.h"

namespace torva {

// As the pixel framework takes pictures.
inline VpPicture DescribeI420(const KivPictureView& i420) {
    VpPicture picture;
    std::ranges::copy(i420.planes, picture.plane);
    std::ranges::copy(i420.strides, picture.stride);
    picture.width = static_cast<int32_t>(i420.width);
    picture.height = static_cast<int32_t>(i420.height);
    picture.format = kVpI420;
    return picture;
}

}  // namespace torva
