/*
 * Draws pages of made-up letters, black on white, that come out the same on each run because the
 * random numbers have fixed seeds.
 */
#include "TextPage.h"

namespace kivtest {

void DrawLetter(Picture& page, int left, int top, int rows, uint32_t shape) {
    for (int y = 0; y < rows; ++y) {
        for (int x = 0; x < 8; ++x) {
            // A field is 2 pixels wide and 3 high, four to a row: x = 5, y = 7 belongs to bit 2 *
            // 4 + 2 = 10. More than 24 rows would need bits beyond the 32.
            if (shape >> (y / 3 * 4 + x / 2) & 1) page.data[(top + y) * page.width + left + x] = 16;
        }
    }
}

Picture MakeEmptyPage(int width, int height) {
    Picture page(width, height);
    // Makes the chroma neutral; the luma is then overwritten with white.
    std::ranges::fill(page.data, uint8_t{128});
    std::fill_n(page.Plane(0), width * height, uint8_t{235});
    return page;
}

Picture MakeTextPage(int width, int height, int letters) {
    Picture page = MakeEmptyPage(width, height);
    std::minstd_rand random(1);
    const int columns = width / 10 - 2;
    // Stops at the page's end, even if letters are left.
    for (int i = 0; i < letters && i / columns < height / 18 - 1; ++i) {
        DrawLetter(page, 10 + i % columns * 10, 9 + i / columns * 18, 12, static_cast<uint32_t>(random()));
    }
    return page;
}

Picture MakePage(int width, int height, int number, int written) {
    Picture page = MakeEmptyPage(width, height);
    // Seeds 0 and 1 start this generator alike, so without the 1 pages 0 and 1 would match.
    std::minstd_rand random(number + 1);
    for (int line = 0; line < height / 20; ++line) {
        for (int letter = 0; letter < width / 10; ++letter) {
            const auto shape = static_cast<uint32_t>(random() >> 4);
            // Skips after the random draw, so the rest of the page doesn't depend on `written`.
            if (line == height / 40 && letter >= written) continue;
            DrawLetter(page, letter * 10, line * 20, 14, shape);
        }
    }
    return page;
}

}  // namespace kivtest
