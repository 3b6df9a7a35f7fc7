/*
 * Portable pixel turning for 1 to 4 byte pixels, together with the entry point that builds each
 * angle from two kernels, a transpose and a row mirror. A caller gets a table from TurnKernelsFor
 * and hands it to TurnPlane, which picks the entry by pixel size. The source is still being read
 * while the result is written, so the two buffers must not overlap.
 */
#include <algorithm>
#include <cstring>

#include "CpuFeatures.h"
#include "TurnKernels.h"

namespace kivvp {
namespace {

// Columns are walked in strips, so that the source rows of a strip stay in the cache.
template <int32_t kSize>
void Transpose(const uint8_t* from, ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride, int32_t width,
               int32_t height) {
    // Strips change only the order of the copies: a width of 40 is done as columns 0 to 15, 16 to
    // 31 and 32 to 39.
    constexpr int32_t kStrip = 16;
    for (int32_t left = 0; left < width; left += kStrip) {
        const int32_t right = std::min(left + kStrip, width);
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = left; x < right; ++x) {
                std::memcpy(to + x * toStride + y * kSize, from + y * fromStride + x * kSize, kSize);
            }
        }
    }
}

template <int32_t kSize>
void Mirror(const uint8_t* from, ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride, int32_t width,
            int32_t height) {
    for (int32_t y = 0; y < height; ++y, from += fromStride, to += toStride) {
        for (int32_t x = 0; x < width; ++x) {
            std::memcpy(to + x * kSize, from + (width - 1 - x) * kSize, kSize);
        }
    }
}

}  // namespace

constinit const TurnKernels kTurnPlain{{Transpose<1>, Transpose<2>, Transpose<3>, Transpose<4>},
                                       {Mirror<1>, Mirror<2>, Mirror<3>, Mirror<4>}};

// The SSSE3 table may be chosen only when the feature bit is set, since its kernels execute those
// instructions without a further check.
const TurnKernels& TurnKernelsFor(uint32_t features) {
    return features & kCpuSSSE3 ? kTurnSsse3 : kTurnPlain;
}

// `size` must be 1 to 4, as it indexes the tables unchecked. `width` and `height` are the
// source's, so after 90 or 270 degrees `to` holds `width` rows of `height` pixels.
bool TurnPlane(const TurnKernels& kernels, uint32_t angle, int32_t size, const uint8_t* from,
               ptrdiff_t fromStride, uint8_t* to, ptrdiff_t toStride, int32_t width, int32_t height) {
    // Reading or writing rows from the last to the first gives the other half of each turn.
    switch (angle) {
        // With source rows abc and def, reading starts at def, and the result rows are da, eb, fc.
        case 90:
            kernels.transpose[size - 1](from + (height - 1) * fromStride, -fromStride, to, toStride, width,
                                        height);
            return true;
        case 180:
            kernels.mirror[size - 1](from + (height - 1) * fromStride, -fromStride, to, toStride, width,
                                     height);
            return true;
        case 270:
            // Here the result is filled from its last row up: abc and def give cf, be, ad.
            kernels.transpose[size - 1](from, fromStride, to + (width - 1) * toStride, -toStride, width,
                                        height);
            return true;
        default:
            return false;
    }
}

}  // namespace kivvp
