/*
 * Finds the bytes that hold a pixel's components and turns colours into YUV and back. A table
 * gives plane, sharing and spacing for each type number; At and GetRow make addresses of these,
 * and the reading and writing methods in the header rest on both. FromYuv and ToYuv serve the
 * types that IsRgb turns down.
 */
#include "ColorPicture.h"

namespace {

// Where a component lies: columns and rows that share a sample, bytes to the next sample, first byte.
struct Component {
    uint32_t plane, columns, rows, step, first;
};
using Layout = std::array<Component, 3>;  // red, green, blue or Y, U, V

// The type is the index, so the order of the rows matters; 28 lies beyond the table and takes row
// 21. Rows 0 and 19 are empty, and their zero columns and rows can't be divided by, so these types
// aren't for At or GetRow.
const Layout& GetLayout(uint32_t type) {
    static constexpr Component kLuma{0, 1, 1, 1, 0};
    static constexpr auto packed = [](uint32_t size, uint32_t red, uint32_t green, uint32_t blue) {
        return Layout{{{0, 1, 1, size, red}, {0, 1, 1, size, green}, {0, 1, 1, size, blue}}};
    };
    static constexpr Layout kLayouts[] = {{},
                                          {{kLuma, {1, 2, 2, 1, 0}, {2, 2, 2, 1, 0}}},
                                          {{kLuma, {2, 2, 2, 1, 0}, {1, 2, 2, 1, 0}}},
                                          {{kLuma, {1, 2, 2, 2, 0}, {1, 2, 2, 2, 1}}},
                                          {{kLuma, {1, 2, 2, 2, 1}, {1, 2, 2, 2, 0}}},
                                          {{{0, 1, 1, 2, 0}, {0, 2, 1, 4, 1}, {0, 2, 1, 4, 3}}},
                                          {{{0, 1, 1, 2, 1}, {0, 2, 1, 4, 0}, {0, 2, 1, 4, 2}}},
                                          packed(3, 0, 1, 2),
                                          packed(3, 2, 1, 0),
                                          packed(3, 0, 1, 2),
                                          packed(3, 2, 1, 0),
                                          packed(4, 0, 1, 2),
                                          packed(4, 2, 1, 0),
                                          packed(4, 1, 2, 3),
                                          packed(4, 3, 2, 1),
                                          packed(4, 0, 1, 2),
                                          packed(4, 2, 1, 0),
                                          packed(4, 1, 2, 3),
                                          packed(4, 3, 2, 1),
                                          {},
                                          {{{0, 1, 1, 1, 0}, {1, 1, 1, 1, 0}, {2, 1, 1, 1, 0}}},
                                          {{kLuma, {1, 2, 2, 2, 0}, {2, 2, 2, 2, 0}}}};
    return kLayouts[type == 28 ? 21 : type];
}

}  // namespace

// Leaves room for rounding: white becomes 235, 128, 128 in ToYuv and comes back from FromYuv as
// 254, not 255.
bool Color::IsNear(const Color& other) const {
    return std::max({std::abs(red - other.red), std::abs(green - other.green), std::abs(blue - other.blue)}) <=
           6;
}

bool PictureAccess::IsRgb() const {
    return type == 20 || (type >= 7 && type <= 18);
}

// An odd last column or row has no chroma sample: with a width of 5, x = 4 asks whether 2 < 2. RGB
// components share nothing, so for them this holds everywhere inside the picture.
bool PictureAccess::HasChroma(uint32_t x, uint32_t y) const {
    const Component& u = GetLayout(type)[1];
    return x / u.columns < width / u.columns && y / u.rows < height / u.rows;
}

Color PictureAccess::FromYuv(int luma, int u, int v) {
    const double light = 1.164 * (luma - 16);
    const auto clamp = [](double value) { return static_cast<int>(std::clamp(value, 0.0, 255.0)); };
    return {clamp(light + 1.596 * (v - 128)), clamp(light - 0.392 * (u - 128) - 0.813 * (v - 128)),
            clamp(light + 2.017 * (u - 128))};
}

Color PictureAccess::ToYuv(const Color& color) {
    const auto [red, green, blue] = color;
    const auto round = [](double value) { return static_cast<int>(std::lround(value)); };
    return {round(16 + 0.257 * red + 0.504 * green + 0.098 * blue),
            round(128 - 0.148 * red - 0.291 * green + 0.439 * blue),
            round(128 + 0.439 * red - 0.368 * green - 0.071 * blue)};
}

uint8_t* PictureAccess::At(int component, uint32_t x, uint32_t y) const {
    // These types store the bottom row first, so y is turned round before the row is looked up.
    if (type == 9 || type == 10 || (type >= 15 && type <= 18)) y = height - 1 - y;
    const Component& c = GetLayout(type)[component];
    // For type 5 and x = 5, Y lies at byte 10, U at 5 / 2 * 4 + 1 = 9 and V at 11. The size_t
    // keeps a large row offset from wrapping at 32 bits.
    return planes[c.plane] + size_t{y / c.rows} * strides[c.plane] + x / c.columns * c.step + c.first;
}

std::span<uint8_t> PictureAccess::GetRow(int component, uint32_t y) const {
    const Component& c = GetLayout(type)[component];
    if (y / c.rows >= height / c.rows) return {};
    // Taking first off again leads back to the start of the row, so interleaved components get
    // spans that begin at the same byte.
    return {At(component, 0, y) - c.first, size_t{width / c.columns} * c.step};
}

Color TestColor(uint32_t x, uint32_t y) {
    const auto mix = [&](uint32_t a, uint32_t b) {
        // Values stay within 60 to 199. The block at 0,0 is 60,60,60, the next to the right
        // 90,110,80 and the one below 130,80,110.
        return static_cast<int>(60 + (x / 2 * a + y / 2 * b) % 140);
    };
    return {mix(30, 70), mix(50, 20), mix(20, 50)};
}
