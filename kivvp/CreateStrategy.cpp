/*
 * Picks the factory for a processing method and passes the CPU features on to it, so that the
 * strategy can suit the machine. The caller owns the result.
 */
#include "IStrategy.h"

namespace kivvp {

std::unique_ptr<IStrategy> CreateStrategy(uint8_t method, uint32_t features) {
    switch (method) {
        case kVpConvertColor:
            return CreateColorSpaceProcessor(features);
        case kVpDownsample:
            return CreateDownsamplingProcessor(features);
        case kVpUpsample:
            return CreateUpsamplingProcessor(features);
        case kVpRotate:
            return CreateRotatingProcessor(features);
        case kVpCrop:
            return CreateCroppingProcessor(features);
        case kVpGaussBlur:
            return CreateGaussBlurProcessor(features);
        case kVpAlphaBlend:
            return CreateAlphaBlendProcessor(features);
        default:
            // An unknown method gives null, which callers have to check for.
            return nullptr;
    }
}

}  // namespace kivvp
