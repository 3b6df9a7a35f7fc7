#pragma once

#include <cstdint>

namespace kivvp {

// out = (destination * (256 - opacity) + source * opacity) / 256, byte by byte; `out` may be either picture's
// row.
using MixRow = void (*)(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity, uint8_t* out,
                        int32_t count);

void MixRowPlain(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity, uint8_t* out,
                 int32_t count);
void MixRowAvx2(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity, uint8_t* out,
                int32_t count);

}  // namespace kivvp
