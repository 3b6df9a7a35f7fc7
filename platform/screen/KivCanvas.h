#pragma once

#include <cstddef>
#include <cstdint>

#include "windows.h"

// Rows of pixels in somebody's memory, which are drawn from or into: B, G, R, and alpha if there are 32 bits.
struct KivCanvas {
    uint8_t* top = nullptr;  // the upper row
    ptrdiff_t pitch = 0;     // bytes to the row below; negative where the bottom row comes first
    int32_t width = 0;
    int32_t height = 0;
    uint32_t bits = 32;  // or 24: alpha is 255

    uint8_t* At(int32_t x, int32_t y) const { return top + y * pitch + x * static_cast<ptrdiff_t>(bits / 8); }
    uint32_t Load(int32_t x, int32_t y) const;  // 0xAARRGGBB
    void Store(int32_t x, int32_t y, uint32_t pixel) const;
    // What the rectangle and the canvas share, as a canvas of its own.
    KivCanvas Cut(RECT part) const;
};

// Edges in pixels of their canvas. A negative width or height mirrors.
struct KivArea {
    float left, top, right, bottom;
};

enum class KivFilter { kPoint, kLinear };
enum class KivEdge { kClamp, kRepeat };  // what lies beside a picture that is drawn from
// How a picture's alpha counts: not at all; colours times alpha; colours as they are, already multiplied.
enum class KivBlend { kNone, kStraight, kPremultiplied };

struct KivDrawing {
    KivFilter filter = KivFilter::kPoint;
    KivEdge edge = KivEdge::kClamp;
    KivBlend blend = KivBlend::kNone;
    const uint32_t* key = nullptr;  // 0x00RRGGBB: pixels of this colour aren't drawn
};

// Draws a part of one canvas into an area of another. Nothing outside either is touched.
void KivDraw(const KivCanvas& target, KivArea place, const KivCanvas& source, KivArea part,
             const KivDrawing& drawing);
void KivFill(const KivCanvas& target, uint32_t pixel);
// The same size on both sides, pixel by pixel.
void KivCopy(const KivCanvas& target, const KivCanvas& source);
