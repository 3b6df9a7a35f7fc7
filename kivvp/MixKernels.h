#pragma once

#include <cstdint>

namespace kivvp {

// out = (destination * (256 - opacity) + source * opacity) / 256, byte by byte; `out` may be either picture's
// row. `count` counts bytes.
struct MixKernels {
    using MixRow = void (*)(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity,
                            uint8_t* out, int32_t count);
    MixRow mix;
    MixRow mixByEvery2nd;  // opacities that count lie two bytes apart
    MixRow mixPixels32;    // one opacity for four bytes
};

extern const MixKernels kMixPlain;
extern const MixKernels kMixAvx2;
extern const MixKernels kMixAvx512;

const MixKernels& MixKernelsFor(uint32_t features);

}  // namespace kivvp
