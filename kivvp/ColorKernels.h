#pragma once

#include <cstdint>

namespace kivvp {

// Byte positions within a packed RGB pixel; a fourth byte is written as 0 and not read.
struct RgbOrder {
    int red;
    int green;
    int blue;
    int size;
};

// Packed layouts, as indices of the tables below: the RGB orders first. YVYU is YUY2 with U and V exchanged.
enum PackedLayout { kRGB24, kBGR24, kRGBA32, kARGB32, kBGRA32, kABGR32, kYUY2, kUYVY, kRGB565, kPackedLayouts };
constexpr int kRgbLayouts = 6;
constexpr RgbOrder kRgbOrders[kRgbLayouts] = {{0, 1, 2, 3}, {2, 1, 0, 3}, {0, 1, 2, 4},
                                              {1, 2, 3, 4}, {2, 1, 0, 4}, {3, 2, 1, 4}};

// For a kVp... code, whose bottom-up bit doesn't matter.
PackedLayout LayoutOf(uint32_t format);

// Conversions of rows, in BT.601 limited range. Every set of kernels gives the same bytes, takes every width
// (even ones where chroma is involved) and any alignment and touches nothing beyond the row.
struct ColorKernels {
    // One row, with the chroma row that it shares with its neighbour.
    using FromYuv = void (*)(uint8_t* packed, const uint8_t* y, const uint8_t* u, const uint8_t* v, int width);
    FromYuv fromYuv[kPackedLayouts];

    void (*fromYuvToPlanes)(uint8_t* red, uint8_t* green, uint8_t* blue, const uint8_t* y, const uint8_t* u,
                            const uint8_t* v, int width);

    // Two rows and the chroma row that they share. None for RGB565.
    using ToYuv = void (*)(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower,
                           uint8_t* u, uint8_t* v, int width);
    ToYuv toYuv[kPackedLayouts];
    using ToNV12 = void (*)(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower,
                            uint8_t* uv, int width);
    ToNV12 toNV12[kRgbLayouts];

    // Three planes into packed pixels and back.
    using JoinRgb = void (*)(uint8_t* packed, const uint8_t* red, const uint8_t* green, const uint8_t* blue,
                             int width);
    JoinRgb joinRgb[kRgbLayouts];
    using SplitRgb = void (*)(const uint8_t* packed, uint8_t* red, uint8_t* green, uint8_t* blue, int width);
    SplitRgb splitRgb[kRgbLayouts];

    // RGB24 into BGR24 and back.
    void (*swapRgb24)(uint8_t* swapped, const uint8_t* pixels, int width);

    void (*join)(uint8_t* pairs, const uint8_t* first, const uint8_t* second, int count);
    void (*split)(const uint8_t* pairs, uint8_t* first, uint8_t* second, int count);
    // In place too.
    void (*swapPairs)(uint8_t* swapped, const uint8_t* pairs, int count);
};

extern const ColorKernels kColorPlain;
extern const ColorKernels kColorSsse3;
extern const ColorKernels kColorAvx2;
extern const ColorKernels kColorAvx512;

const ColorKernels& ColorKernelsFor(uint32_t features);

}  // namespace kivvp
