#pragma once

#include "MovingPicture.h"

namespace kivtest {

// Black letters on white that somebody types, a line of them already there.
inline Picture MakeTextPage(int width, int height, int letters) {
    Picture page(width, height);
    std::fill_n(page.Plane(0), width * height, uint8_t{235});
    std::fill_n(page.Plane(1), width * height / 2, uint8_t{128});
    std::minstd_rand random(1);
    const int columns = width / 10 - 2;
    for (int i = 0; i < letters && i / columns < height / 18 - 1; ++i) {
        const uint32_t shape = random();
        const int left = 10 + i % columns * 10;
        const int top = 9 + i / columns * 18;
        for (int y = 0; y < 12; ++y) {
            for (int x = 0; x < 8; ++x) {
                if (shape >> (y / 3 * 4 + x / 2) & 1) page.data[(top + y) * width + left + x] = 16;
            }
        }
    }
    return page;
}

}  // namespace kivtest
