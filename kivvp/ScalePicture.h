#pragma once

#include <algorithm>

#include "IKivVP.h"

namespace kivvp {

// Scales to any size, up or down. kVpUpsample enlarges best but leaves some pictures untouched and says
// nothing; those go to kVpDownsample, which writes every size. The destination's format must be the source's.
inline int32_t ScalePicture(IKivVP& vp, const VpPicture& source, VpPicture& destination) {
    const auto [shortSide, longSide] = std::minmax(source.width, source.height);
    const bool enlarge = (source.format == kVpI420 || source.format == kVpPlane8) &&
                         destination.height >= source.height + 2 && shortSide >= 4 && longSide <= 32768;
    return vp.Process(enlarge ? kVpUpsample : kVpDownsample, &source, &destination);
}

}  // namespace kivvp
