/*
 * Works out how much light to add to a colour and applies it to whole pictures. The constructor
 * spreads the curves over 256 entries per channel; GetLight looks the colour up there, then
 * interpolates in the colour table at the colour so lit. RelightPacked does this for each pixel,
 * RelightPlanar for each block of up to four, which it turns into RGB first. The colour table is
 * only pointed at, so it has to outlive the LightTables object.
 */
#include "LightTables.h"

#include <algorithm>

namespace {

uint8_t ToByte(float value) {
    // Adding a half rounds to the nearest: 99.6 becomes 100. The limit comes before the cast, as
    // casting a float that doesn't fit a byte is undefined.
    return value > 0 ? static_cast<uint8_t>(std::min(value + 0.5f, 255.0f)) : 0;  // also what is no number
}

// Where a value lies between the points of a table.
struct Position {
    Position(float value, uint32_t points) {
        const float place = std::clamp(value, 0.0f, 255.0f) / 255 * static_cast<float>(points - 1);
        // Keeps the next point inside the table. With 33 points, 255 lies at place 32; the index
        // is held at 31 and the share becomes 1. A table needs at least two points for this.
        index = std::min(static_cast<uint32_t>(place), points - 2);
        share = place - static_cast<float>(index);
    }
    uint32_t index;
    float share;  // of the next point
};

}  // namespace

LightTables::LightTables(const FenwaTensorDesc* curves, const FenwaTensorDesc* colours) : m_colours(colours) {
    for (uint32_t channel = 0; curves && channel < 3; ++channel) {
        for (uint32_t value = 0; value < 256; ++value) {
            const Position position(static_cast<float>(value), curves->extents[1]);
            // Strides count floats, not bytes.
            const float* const at =
                curves->values + channel * curves->strides[0] + position.index * curves->strides[1];
            m_curves[channel][value] =
                255 * (at[0] * (1 - position.share) + at[curves->strides[1]] * position.share);
        }
    }
}

FenwaColor LightTables::GetLight(const FenwaColor& color) const {
    FenwaColor light;
    for (int i = 0; i < 3; ++i) light[i] = m_curves[i][ToByte(color[i])];
    if (!m_colours) return light;
    const uint32_t* const steps = m_colours->strides;
    // Looked up at the lit colour: red at 100 with 20 from its curve reads the table at 120. Sums
    // beyond 255 are clamped by Position.
    const Position red(color[0] + light[0], m_colours->extents[3]);
    const Position green(color[1] + light[1], m_colours->extents[2]);
    const Position blue(color[2] + light[2], m_colours->extents[1]);
    // The axes are output channel, blue, green and red, in this order; the loop steps through the
    // first.
    const float* at = m_colours->values + blue.index * steps[1] + green.index * steps[2] + red.index * steps[3];
    for (int i = 0; i < 3; ++i, at += steps[0]) {
        // Blends two neighbours along red; `plane` blends two such rows along green, and the last
        // line two planes along blue, so eight points make one value.
        const auto row = [&](const float* first) {
            return first[0] * (1 - red.share) + first[steps[3]] * red.share;
        };
        const auto plane = [&](const float* first) {
            return row(first) * (1 - green.share) + row(first + steps[2]) * green.share;
        };
        light[i] += 255 * (plane(at) * (1 - blue.share) + plane(at + steps[1]) * blue.share);
    }
    return light;
}

void RelightPacked(const LightTables& tables, const FenwaImagePlane& input, const FenwaImagePlane& output) {
    for (uint32_t y = 0; y < input.height; ++y) {
        const uint8_t* in = input.pixels + size_t{y} * input.stride;
        uint8_t* out = output.pixels + size_t{y} * output.stride;
        for (uint32_t x = 0; x < input.width; ++x, in += 4, out += 4) {
            // Memory holds blue first, the tables want red first; `2 - i` turns the order back
            // when writing.
            const FenwaColor color{float(in[2]), float(in[1]), float(in[0])};
            const FenwaColor light = tables.GetLight(color);
            for (int i = 0; i < 3; ++i) out[2 - i] = ToByte(color[i] + light[i]);
            out[3] = in[3];
        }
    }
}

// Four pixels that share their colour get the same light.
void RelightPlanar(const LightTables& tables, const FenwaImagePlane (&input)[3],
                   const FenwaImagePlane (&output)[3]) {
    const auto [luma, u, v] = input;
    for (uint32_t y = 0; y < luma.height; y += 2) {
        for (uint32_t x = 0; x < luma.width; x += 2) {
            // Blocks shrink at an odd edge: a width of 5 gives 2, 2 and 1 columns.
            const uint32_t columns = std::min(luma.width - x, 2u), rows = std::min(luma.height - y, 2u);
            const uint8_t* const first = luma.pixels + size_t{y} * luma.stride + x;
            uint8_t* const lit = output[0].pixels + size_t{y} * output[0].stride + x;
            float sum = 0;
            for (uint32_t i = 0; i < rows; ++i)
                for (uint32_t j = 0; j < columns; ++j) sum += first[i * luma.stride + j];
            // Chroma planes whose size was rounded down have no sample for an odd last column or
            // row: at x = 4 with a chroma width of 2 there is none. Such pixels are lit as gray
            // and only their luma is written.
            const bool has_chroma = x / 2 < u.width && y / 2 < u.height;
            const size_t at = size_t{y / 2} * u.stride + x / 2, to = size_t{y / 2} * output[1].stride + x / 2;
            const float cb = has_chroma ? u.pixels[at] - 128.0f : 0;
            const float cr = has_chroma ? v.pixels[size_t{y / 2} * v.stride + x / 2] - 128.0f : 0;
            // Stretches luma from 16 to 235 over the full range: 235 gives about 255.
            const float gray = 1.164f * (sum / float(rows * columns) - 16);
            const auto [red, green, blue] =
                tables.GetLight({gray + 1.596f * cr, gray - 0.392f * cb - 0.813f * cr, gray + 2.017f * cb});
            // Light is a difference, so the offset of 16 drops out: 10 in each colour raises luma
            // by 8.59.
            const float brighter = 0.257f * red + 0.504f * green + 0.098f * blue;
            for (uint32_t i = 0; i < rows; ++i) {
                for (uint32_t j = 0; j < columns; ++j) {
                    lit[i * output[0].stride + j] = ToByte(first[i * luma.stride + j] + brighter);
                }
            }
            if (!has_chroma) continue;
            // The three factors add up to zero, so light that is equal in all colours leaves the
            // chroma as it was.
            output[1].pixels[to] = ToByte(cb + 128 - 0.148f * red - 0.291f * green + 0.439f * blue);
            output[2].pixels[size_t{y / 2} * output[2].stride + x / 2] =
                ToByte(cr + 128 + 0.439f * red - 0.368f * green - 0.071f * blue);
        }
    }
}
