/*
 * Relights a picture and smooths its skin, from input planes into output planes, which are either
 * one packed plane or three separate ones. Initialize has to succeed before Process does any work.
 * Process checks the planes, then relights or copies them, and last smooths the output in place,
 * so that the smoothing sees pixels that are already lit. The time this took goes to the program's
 * timing callback.
 */
#include "CRelighter.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "FenwaReports.h"
#include "KivFaults.h"
#include "LightTables.h"

namespace {

void CopyPlane(const FenwaImagePlane& input, const FenwaImagePlane& output) {
    // Goes row by row because the two strides may differ.
    for (uint32_t y = 0; y < input.height; ++y) {
        std::memcpy(output.pixels + size_t{y} * output.stride, input.pixels + size_t{y} * input.stride,
                    size_t{input.width} * input.channels);
    }
}

bool Fits(const FenwaImagePlane& input, const FenwaImagePlane& output) {
    return input.pixels && output.pixels && input.width == output.width && input.height == output.height &&
           input.channels == output.channels;
}

// Small differences between a pixel and those around it are skin; large ones are its edges. `room` keeps the
// plane as it was.
void SmoothSkin(const FenwaImagePlane& plane, const FenwaImagePlane& mask, uint32_t distance, float blend,
                std::vector<uint8_t>& room) {
    if (!mask.pixels || mask.width == 0 || mask.height == 0) return;
    constexpr int kEdge = 20;
    const size_t step = size_t{distance} * plane.stride, across = size_t{distance} * plane.channels;
    // The sums below read from this copy, since the plane changes while later pixels still need
    // their old neighbours.
    room.assign(plane.pixels, plane.pixels + size_t{plane.height} * plane.stride);
    // Samples reach `distance` pixels each way, so a border of that width stays as it is. Adding
    // on the left side, where subtracting from the height could wrap below zero, gives a small
    // plane no rounds at all.
    for (uint32_t y = distance; y + distance < plane.height; ++y) {
        // The mask may have another size, so places are scaled: row 540 of 1080 falls on row 72 of
        // a mask with 144 rows.
        const uint8_t* const person = mask.pixels + size_t{y * mask.height / plane.height} * mask.stride;
        for (uint32_t x = distance; x + distance < plane.width; ++x) {
            if (person[x * mask.width / plane.width] < 128) continue;
            // A fourth channel, the alpha, is left alone.
            for (uint32_t color = 0; color < std::min(plane.channels, 3u); ++color) {
                const size_t at = y * size_t{plane.stride} + x * size_t{plane.channels} + color;
                const uint8_t* const pixel = room.data() + at;
                int sum = 0;
                for (const uint8_t* row : {pixel - step, pixel, pixel + step}) {
                    sum += *(row - across) + *row + row[across];
                }
                // A pixel of 100 whose nine samples average 110 changes by 10, and with a blend of
                // 0.5 it becomes 105. At an average of 120 it counts as an edge and stays. With a
                // blend from 0 to 1 the result lies between pixel and average, so it can't leave
                // the range of a byte.
                const int change = sum / 9 - *pixel;
                if (std::abs(change) < kEdge) plane.pixels[at] += static_cast<int>(float(change) * blend);
            }
        }
    }
}

}  // namespace

int32_t CRelighter::Initialize(uint32_t kind, const FenwaGPUSettings* settings) {
    if (const uint32_t fault = KivTakeFault("FenwaRelightingFeature::Initialize")) {
        return static_cast<int32_t>(fault);
    }
    if (kind != 2 || !settings) return -1;
    m_ready = true;
    FenwaLog(2, "relighting is ready");
    return 0;
}

int32_t CRelighter::Query(uint32_t kind, uint32_t requirement, uint32_t* value) {
    if (const uint32_t fault = KivTakeFault("FenwaRelightingFeature::Query"))
        return static_cast<int32_t>(fault);
    if (kind != 1 || requirement < 1 || requirement > 6 || !value) return -1;
    *value = requirement >= 5 ? 2 : 1;  // whole pairs of pixels share their colour
    return 0;
}

int32_t CRelighter::Process(uint32_t kind, uint64_t, const FenwaTensors* tensors, const FenwaImageSet* images,
                            const FenwaRelightingParams* params, void*) {
    if (const uint32_t fault = KivTakeFault("FenwaRelightingFeature::Process")) {
        // Wrong arguments, by contrast, only return -1 and don't reach the error callback.
        FenwaReportError();
        return static_cast<int32_t>(fault);
    }
    if (!m_ready || kind != 2 || !tensors || !images || !params) return -1;
    const auto start = std::chrono::steady_clock::now();
    const bool packed = images->kind == FENWA_IMAGE_PACKED;
    // A packed picture is treated as a list of one plane, so that the check and the copy serve
    // both kinds.
    const FenwaImagePlane* const input = packed ? &images->packed.input : images->planar.input;
    const FenwaImagePlane* const output = packed ? &images->packed.output : images->planar.output;
    const int planes = packed ? 1 : 3;
    // All planes are checked before the first is written, so a mismatch leaves the output
    // untouched.
    for (int i = 0; i < planes; ++i) {
        if (!Fits(input[i], output[i])) return -1;
    }
    if (params->relighting != 0) {
        const LightTables tables(tensors->tone_curves, tensors->colour_table);
        packed ? RelightPacked(tables, *input, *output)
               : RelightPlanar(tables, images->planar.input, images->planar.output);
    } else {
        for (int i = 0; i < planes; ++i) CopyPlane(input[i], output[i]);
    }
    if (params->touchup > 0 && tensors->touchup) {
        // Of a planar picture only the first plane, the brightness, is smoothed.
        SmoothSkin(output[0], packed ? images->packed.mask : images->planar.mask, params->touchup,
                   params->touchup_blend, m_room);
    }
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    // The lowest flag bit tells of relighting and the bits above it hold the touchup distance: 1
    // and 2 give 5. The whole time is entered for parts 1 and 3.
    FenwaReportTimes(params->relighting | params->touchup << 1, {time.count(), 0, time.count(), 0});
    return 0;
}
