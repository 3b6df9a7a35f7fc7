#include "BitrateModel.h"

#include <cmath>

#include "EncodeLimits.h"

namespace torva {

uint32_t xCalcModelBitrate(const ModelPicture& picture, const ModelPicture& reference,
                           uint32_t reference_bitrate) {
    const double ratio = static_cast<double>(uint64_t{picture.width} * picture.height) /
                         static_cast<double>(uint64_t{reference.width} * reference.height);
    // The larger the picture, the more of it is alike.
    const double exponent = 0.8 + 0.025 * std::log2(ratio);
    return ToBitrate(std::pow(ratio, exponent) * std::sqrt(double{picture.frame_rate} / reference.frame_rate) *
                     reference_bitrate);
}

}  // namespace torva
