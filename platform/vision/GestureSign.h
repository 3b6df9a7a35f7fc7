#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

// Stands for a hand before the camera: a black card with upright white bars of equal width, as far apart as
// they are wide, and twice that to both edges. A gesture's class and three more is their number. The card needs
// a third of the picture's width and a tenth of its height.

constexpr int kGestureSignClasses = 9;
constexpr int kGestureSignFirst = 3;  // bars of class 0

inline int CountBarsInRow(const uint8_t* row, int width) {
    // The last 2 * n + 1 runs, from black to black, are a sign of n bars, if they are alike but for the
    // margins.
    constexpr int kMost = kGestureSignFirst + kGestureSignClasses, kDark = 80, kBright = 175;
    std::array<int, 2 * kMost + 2> runs{};
    int count = 0, begin = 0;
    for (int x = 1; x <= width; ++x) {
        if (x < width && (row[x] < 128) == (row[begin] < 128)) continue;
        const bool dark = row[begin] < 128;
        const uint8_t peak =
            dark ? *std::min_element(row + begin, row + x) : *std::max_element(row + begin, row + x);
        if (dark ? peak > kDark : peak < kBright) count = 0;
        if (count == std::ssize(runs)) std::rotate(runs.begin(), runs.begin() + 2, runs.end()), count -= 2;
        const int length = x - begin;
        begin = x;
        if (count == 0 && !dark) continue;
        runs[count++] = length;
        if (!dark || count < 2 * kGestureSignFirst + 1) continue;
        for (int bars = kGestureSignFirst; bars < kMost && 2 * bars < count; ++bars) {
            const int* const first = runs.data() + count - 2 * bars - 1;
            const auto [least, most] = std::minmax_element(first + 1, first + 2 * bars);
            const int margin = std::min(first[0], first[2 * bars]);
            if (*most <= *least + 2 + *least / 4 && margin * 2 > *most * 3) return bars;
        }
    }
    return 0;
}

// The class of the gesture that a picture's luma shows, or -1.
inline int ReadGestureSign(const uint8_t* luma, int width, int height, size_t stride) {
    std::array<int, kGestureSignFirst + kGestureSignClasses> rows{};
    for (int y = 0; y < height; ++y) ++rows[CountBarsInRow(luma + y * stride, width)];
    const auto most = std::max_element(rows.begin() + kGestureSignFirst, rows.end());
    return *most * 12 >= height ? static_cast<int>(most - rows.begin()) - kGestureSignFirst : -1;
}

// Fills a rectangle of a picture's luma with the sign.
inline void DrawGestureSign(int gesture, uint8_t* luma, int width, int height, size_t stride) {
    const int units = 2 * (gesture + kGestureSignFirst) + 3;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const int unit = x * units / width;
            luma[y * stride + x] = unit >= 2 && unit < units - 2 && unit % 2 == 0 ? 235 : 16;
        }
    }
}
