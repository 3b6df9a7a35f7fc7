#pragma once

#include <cstddef>
#include <cstdint>

#include "ColorKernels.h"
#include "TurnKernels.h"

namespace kivvp {

// The samples of one kind in a picture.
struct Channel {
    uint8_t* at;
    ptrdiff_t stride;

    uint8_t* Row(int row) const { return at + row * stride; }
};

// Any 4:2:0 picture, whatever its layout. With `joined`, U and V lie in every second byte.
struct Yuv420 {
    Channel y;
    Channel u;
    Channel v;
    bool joined;
};

// Both take the source's size, even and not 0.
void CopyPicture(const ColorKernels& kernels, const Yuv420& from, const Yuv420& to, int width, int height);

// Clockwise by 90, 180 or 270 degrees; other angles write nothing. Joined chroma can't come from planes.
void TurnPicture(const ColorKernels& kernels, const TurnKernels& turns, const Yuv420& from, const Yuv420& to,
                 int width, int height, uint32_t angle);

}  // namespace kivvp
