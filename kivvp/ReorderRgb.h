#pragma once

#include "CpuFeatures.h"
#include "IKivVP.h"

namespace kivvp {

// Moves the colours of an RGB picture into another of the same size, which may be odd: RGB24 and BGR24 into
// each other, packed pixels into planes and planes into packed pixels, whose fourth byte becomes 0. A stride
// may be negative; that of a further plane may be 0 and is the first one's then.
void ReorderRgb(const VpPicture& from, const VpPicture& to, uint32_t features = KivCPUFeatureDetect());

}  // namespace kivvp
