/*
 * Mixes one row byte by byte, with the opacity in 256ths.
 */
#include "MixRow.h"

namespace kivvp {

void MixRowPlain(const uint8_t* source, const uint8_t* destination, const uint8_t* opacity, uint8_t* out,
                 int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        const uint16_t covered = source[i] * opacity[i];
        const uint16_t rest = destination[i] * (256 - opacity[i]);
        // Opacity 255 turns source 255 over 0 into 65025 >> 8 = 254, not 255.
        out[i] = static_cast<uint8_t>(static_cast<uint16_t>(covered + rest) >> 8);
    }
}

}  // namespace kivvp
