#include "CpuFeatures.h"
#include "MixKernels.h"

namespace kivvp {
namespace {

// A byte takes the opacity at its index times kStep, divided by kSize.
template <int32_t kStep, int32_t kSize>
void Mix(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity, uint8_t* out,
         int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        const int32_t part = opacity[i * kStep / kSize];
        out[i] = static_cast<uint8_t>((destination[i] * (256 - part) + source[i] * part) >> 8);
    }
}

}  // namespace

constinit const MixKernels kMixPlain{Mix<1, 1>, Mix<2, 1>, Mix<1, 4>};

const MixKernels& MixKernelsFor(uint32_t features) {
    return features & kCpuAVX512 ? kMixAvx512 : features & kCpuAVX2 ? kMixAvx2 : kMixPlain;
}

}  // namespace kivvp
