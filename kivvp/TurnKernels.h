#pragma once

#include <cstddef>
#include <cstdint>

namespace kivvp {

// Pixels of 1 to 4 bytes, moved whole. Strides may be negative.
struct TurnKernels {
    using Turn = void (*)(const uint8_t* from, ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride,
                          int32_t width, int32_t height);

    // By pixel size less one. Column x of the source becomes row x; each row is reversed.
    Turn transpose[4];
    Turn mirror[4];
};

extern const TurnKernels kTurnPlain;
extern const TurnKernels kTurnSsse3;

const TurnKernels& TurnKernelsFor(uint32_t features);

// Turns `width` x `height` pixels of `size` bytes clockwise by 90, 180 or 270 degrees; false for other angles.
bool TurnPlane(const TurnKernels& kernels, uint32_t angle, int32_t size, const uint8_t* from,
               ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride, int32_t width, int32_t height);

}  // namespace kivvp
