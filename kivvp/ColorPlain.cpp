/*
 * Converts rows between YUV and RGB layouts in plain integer arithmetic. The templates take a byte
 * order as a parameter, and MakeKernels gathers their instances in kColorPlain. LayoutOf turns a
 * format code into an index of such a table, and ColorKernelsFor picks the table that suits the
 * CPU. Since the tables have to agree byte for byte, a changed factor or rounding here must be
 * matched in the vector kernels.
 */
#include <algorithm>
#include <utility>

#include "ColorKernels.h"
#include "CpuFeatures.h"
#include "IKivVP.h"

namespace kivvp {
namespace {

struct Rgb {
    uint8_t red;
    uint8_t green;
    uint8_t blue;
};

// What the chroma of two neighbours adds to their luma; 6 fractional bits.
struct ChromaTerms {
    ChromaTerms(int u, int v)
        : red(102 * (v - 128)), green(-25 * (u - 128) - 52 * (v - 128)), blue(129 * (u - 128)) {}

    // The shift drops the fraction and the clamp catches what falls outside a byte: y 81, u 90, v
    // 240 gives 16234, -64 and -92, hence 253, 0 and 0.
    Rgb With(int y) const {
        const int luma = 74 * (y - 16);
        auto clamp = [](int value) { return static_cast<uint8_t>(std::clamp(value >> 6, 0, 255)); };
        return {clamp(luma + red), clamp(luma + green), clamp(luma + blue)};
    }

    int red;
    int green;
    int blue;
};

template <RgbOrder order>
void StoreRgb(uint8_t* pixel, Rgb color) {
    pixel[order.red] = color.red;
    pixel[order.green] = color.green;
    pixel[order.blue] = color.blue;
    if constexpr (order.size == 4) {
        // The positions 0 to 3 add up to 6, so the difference is the unused one: 3 for RGBA32, 0
        // for ARGB32.
        pixel[6 - order.red - order.green - order.blue] = 0;
    }
}

void StoreRgb565(uint8_t* pixel, Rgb color) {
    // Five bits of red on top, six of green, five of blue, stored low byte first: pure red is
    // 0xF800, bytes 00 and F8.
    const int word = color.red >> 3 << 11 | color.green >> 2 << 5 | color.blue >> 3;
    pixel[0] = static_cast<uint8_t>(word);
    pixel[1] = static_cast<uint8_t>(word >> 8);
}

template <int size, auto store>
void YuvToRgb(uint8_t* packed, const uint8_t* y, const uint8_t* u, const uint8_t* v, int width) {
    // Writes two pixels a turn, so an odd width would run past the row.
    for (int i = 0; i < width; i += 2, packed += 2 * size) {
        const ChromaTerms chroma(u[i / 2], v[i / 2]);
        store(packed, chroma.With(y[i]));
        store(packed + size, chroma.With(y[i + 1]));
    }
}

void YuvToRgbPlanes(uint8_t* red, uint8_t* green, uint8_t* blue, const uint8_t* y, const uint8_t* u,
                    const uint8_t* v, int width) {
    for (int i = 0; i < width; ++i) {
        const Rgb color = ChromaTerms(u[i / 2], v[i / 2]).With(y[i]);
        red[i] = color.red;
        green[i] = color.green;
        blue[i] = color.blue;
    }
}

// U and V samples lie `step` bytes apart.
template <RgbOrder order, int step = 1>
void RgbToYuv(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower, uint8_t* u,
              uint8_t* v, int width) {
    for (int i = 0; i < width; i += 2, upper += 2 * order.size, lower += 2 * order.size) {
        int red = 0;
        int green = 0;
        int blue = 0;
        // Besides returning luma it adds the pixel to the sums, so chroma may be computed only
        // after all four calls.
        auto luma = [&](const uint8_t* pixel) {
            const int r = pixel[order.red];
            const int g = pixel[order.green];
            const int b = pixel[order.blue];
            red += r;
            green += g;
            blue += b;
            return static_cast<uint8_t>(((66 * r + 129 * g + 25 * b + 128) >> 8) + 16);
        };
        yUpper[i] = luma(upper);
        yUpper[i + 1] = luma(upper + order.size);
        yLower[i] = luma(lower);
        yLower[i + 1] = luma(lower + order.size);
        // The sums hold four pixels, so the shift is 8 + 2 bits and 512 is half a unit. Pure red
        // has sum 1020 and gives U 90 and V 240, beside luma 82. The factors cancel for grey and
        // keep results within 16 to 240, so no clamp is needed.
        u[i / 2 * step] = static_cast<uint8_t>(((112 * blue - 74 * green - 38 * red + 512) >> 10) + 128);
        v[i / 2 * step] = static_cast<uint8_t>(((112 * red - 94 * green - 18 * blue + 512) >> 10) + 128);
    }
}

template <RgbOrder order>
void RgbToNV12(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower, uint8_t* uv,
               int width) {
    // With a step of 2, U fills the even bytes and V, begun one byte later, the odd ones.
    RgbToYuv<order, 2>(upper, lower, yUpper, yLower, uv, uv + 1, width);
}

template <bool lumaFirst>
void YuvTo422(uint8_t* packed, const uint8_t* y, const uint8_t* u, const uint8_t* v, int width) {
    for (int i = 0; i < width; i += 2, packed += 4) {
        // The flag serves as an index: true puts luma at bytes 0 and 2 and chroma at 1 and 3,
        // false the reverse.
        packed[!lumaFirst] = y[i];
        packed[!lumaFirst + 2] = y[i + 1];
        packed[lumaFirst] = u[i / 2];
        packed[lumaFirst + 2] = v[i / 2];
    }
}

template <bool lumaFirst>
void Yuv422ToYuv(const uint8_t* upper, const uint8_t* lower, uint8_t* yUpper, uint8_t* yLower, uint8_t* u,
                 uint8_t* v, int width) {
    for (int i = 0; i < width; i += 2, upper += 4, lower += 4) {
        yUpper[i] = upper[!lumaFirst];
        yUpper[i + 1] = upper[!lumaFirst + 2];
        yLower[i] = lower[!lumaFirst];
        yLower[i + 1] = lower[!lumaFirst + 2];
        // Each row has its own chroma, so the two are averaged, halves rounding up: 10 and 11 give
        // 11.
        u[i / 2] = static_cast<uint8_t>((upper[lumaFirst] + lower[lumaFirst] + 1) >> 1);
        v[i / 2] = static_cast<uint8_t>((upper[lumaFirst + 2] + lower[lumaFirst + 2] + 1) >> 1);
    }
}

template <RgbOrder order>
void JoinRgb(uint8_t* packed, const uint8_t* red, const uint8_t* green, const uint8_t* blue, int width) {
    for (int i = 0; i < width; ++i) {
        StoreRgb<order>(packed + i * order.size, {red[i], green[i], blue[i]});
    }
}

template <RgbOrder order>
void SplitRgb(const uint8_t* packed, uint8_t* red, uint8_t* green, uint8_t* blue, int width) {
    for (int i = 0; i < width; ++i, packed += order.size) {
        red[i] = packed[order.red];
        green[i] = packed[order.green];
        blue[i] = packed[order.blue];
    }
}

void SwapRgb24(uint8_t* swapped, const uint8_t* pixels, int width) {
    for (int i = 0; i < 3 * width; i += 3) {
        // Exchanging bytes 0 and 2 undoes itself, so one function serves both directions.
        StoreRgb<kRgbOrders[kBGR24]>(swapped + i, {pixels[i], pixels[i + 1], pixels[i + 2]});
    }
}

void Join(uint8_t* pairs, const uint8_t* first, const uint8_t* second, int count) {
    for (int i = 0; i < count; ++i) {
        pairs[2 * i] = first[i];
        pairs[2 * i + 1] = second[i];
    }
}

void Split(const uint8_t* pairs, uint8_t* first, uint8_t* second, int count) {
    for (int i = 0; i < count; ++i) {
        first[i] = pairs[2 * i];
        second[i] = pairs[2 * i + 1];
    }
}

void SwapPairs(uint8_t* swapped, const uint8_t* pairs, int count) {
    for (int i = 0; i < count; ++i) {
        // Saved first, because the next line overwrites it when both pointers are equal.
        const uint8_t first = pairs[2 * i];
        swapped[2 * i] = pairs[2 * i + 1];
        swapped[2 * i + 1] = first;
    }
}

template <int... layouts>
constexpr ColorKernels MakeKernels(std::integer_sequence<int, layouts...>) {
    // Entries must follow the order of PackedLayout, which indexes them: the RGB orders, YUY2,
    // UYVY, RGB565.
    return {{YuvToRgb<kRgbOrders[layouts].size, StoreRgb<kRgbOrders[layouts]>>..., YuvTo422<true>,
             YuvTo422<false>, YuvToRgb<2, StoreRgb565>},
            YuvToRgbPlanes,
            {RgbToYuv<kRgbOrders[layouts]>..., Yuv422ToYuv<true>, Yuv422ToYuv<false>, nullptr},
            {RgbToNV12<kRgbOrders[layouts]>...},
            {JoinRgb<kRgbOrders[layouts]>...},
            {SplitRgb<kRgbOrders[layouts]>...},
            SwapRgb24,
            Join,
            Split,
            SwapPairs};
}

}  // namespace

constinit const ColorKernels kColorPlain = MakeKernels(std::make_integer_sequence<int, kRgbLayouts>());

PackedLayout LayoutOf(uint32_t format) {
    switch (format & ~kVpBottomUp) {
        case kVpRGB24:
            return kRGB24;
        case kVpBGR24:
            return kBGR24;
        case kVpRGBA32:
            return kRGBA32;
        case kVpARGB32:
            return kARGB32;
        case kVpBGRA32:
            return kBGRA32;
        case kVpABGR32:
            return kABGR32;
        case kVpRGB565:
            return kRGB565;
        case kVpUYVY:
            return kUYVY;
        default:
            // Codes not listed end up here too, so callers must have settled beforehand that the
            // format is a packed one.
            return kYUY2;
    }
}

const ColorKernels& ColorKernelsFor(uint32_t features) {
    // Widest first, since a CPU may have several of these bits set.
    return features & kCpuAVX512  ? kColorAvx512
           : features & kCpuAVX2  ? kColorAvx2
           : features & kCpuSSSE3 ? kColorSsse3
                                  : kColorPlain;
}

}  // namespace kivvp
