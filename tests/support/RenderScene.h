#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <vector>

#include "KivVideoFormat.h"

// One scene for everything that draws: sixteen areas of different colours, so that no turned, mirrored or
// cropped picture looks like another; frames of it in each type; and what a window must show of it, by a
// calculation of its own in double precision.
namespace kivtest {

// All types of pictures that renderers take.
constexpr uint32_t kAcceptedTypes[]{zel::ZelI420,  zel::ZelYV12,      zel::ZelNV12,   zel::ZelYUY2,
                                    zel::ZelBGR24, zel::ZelBGR24Flip, zel::ZelBGRA32, zel::ZelBGRA32Flip};

// An area begins at an even pixel, so that colours that are coarser than the pixels are whole.
struct RenderScene {
    static constexpr int kAreas = 4;  // across and down
    static constexpr std::array<uint32_t, kAreas * kAreas> kColors{
        0xFF0000, 0x00FF00, 0x0000FF, 0xFFFFFF, 0xFFFF00, 0x808080, 0x400080, 0x00FFFF,
        0x004000, 0xFF8000, 0x000000, 0x80C0FF, 0xFF00FF, 0xC0C0C0, 0x800000, 0x006060};

    static int GetBorder(int size, int area) { return size * area / kAreas / 2 * 2; }
    static int GetArea(int size, double position) {
        int area = 0;
        while (area + 1 < kAreas && position >= GetBorder(size, area + 1)) ++area;
        return area;
    }
    static uint32_t GetColor(int width, int height, int x, int y) {
        return kColors[static_cast<size_t>(GetArea(height, y) * kAreas + GetArea(width, x))];
    }
};

// A frame of the scene, its rows one after the other as drawers get them: without gaps, but for those of 24-bit
// types, which begin at multiples of four bytes.
struct RenderFrame {
    struct Plane {
        size_t offset;
        size_t pitch;
        int rows;
    };
    uint32_t type;
    int width, height;
    std::vector<Plane> planes;
    std::vector<uint8_t> data;
};

RenderFrame MakeRenderFrame(uint32_t type, int width, int height);

struct RenderBox {
    double left, top, right, bottom;
    double GetWidth() const { return right - left; }
    double GetHeight() const { return bottom - top; }
};

// A picture over the video. Offsets count from the right or the bottom where the host asked for that.
struct RenderOverlay {
    double x1, y1, x2, y2;
    bool x1_from_right, x2_from_right, y1_from_bottom, y2_from_bottom;
    uint32_t color;  // 0xRRGGBB

    RenderBox Place(double width, double height) const {
        return {x1_from_right ? width - x1 : x1, y1_from_bottom ? height - y1 : y1,
                x2_from_right ? width - x2 : x2, y2_from_bottom ? height - y2 : y2};
    }
};

enum class RenderMode { kStretch, kFit, kFill, kNative, kUser };

struct RenderCase {
    int frame_width, frame_height;
    int window_width, window_height;
    RenderMode mode = RenderMode::kStretch;
    int rotation = 0;  // clockwise
    bool mirror = false, flip = false;
    uint32_t background = 0;                 // 0xRRGGBB
    RenderBox user_source{}, user_target{};  // of the turned frame; of the window
    std::vector<RenderOverlay> overlays{};   // later ones lie above
};

// How far a window's picture (rows from the top, 0xAARRGGBB) is from what it must show: within `tolerance` of
// 255, but for pixels less than `beside` source pixels from a border between colours, and one pixel beside the
// edges of the placed picture and of overlays.
testing::AssertionResult ShowsScene(const std::vector<uint32_t>& window, const RenderCase& scene,
                                    int tolerance = 3, double beside = 1);

}  // namespace kivtest
