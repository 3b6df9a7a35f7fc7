/*
 * Renders lines of text into a one-bit Leptonica image and keeps the result as a bitmap of ink.
 * The constructor does all the drawing and measures where the ink of each line lies. DrawOn can
 * then paint that page in two colours onto pictures of other sizes, with paper wherever the page
 * does not reach.
 */
#pragma once

#include "windows.h"

// After that one: its TRUE is a macro.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <string>
#include <vector>

#include "ColorPicture.h"

namespace kivtest {

// A page of plain text, which programs can read. Users link PkgConfig::TESSERACT.
class PrintedPage {
public:
    struct Line {
        std::string text;
        int left, top, right, bottom;  // of the ink
    };

    PrintedPage(int width, int height, const std::vector<std::string>& lines)
        : m_width(width), m_height(height), m_ink(width * height) {
        L_Bmf* font = bmfCreate(nullptr, 4);
        Pix* page = pixCreate(width, height, 1);
        int top = 14;
        for (const std::string& text : lines) {
            l_int32 drawn = 0, too_long = 0;
            pixSetTextline(page, font, text.c_str(), 1, 12, top + font->lineheight, &drawn, &too_long);
            EXPECT_EQ(too_long, 0) << text;
            // The box starts inside out, so the first ink pixel sets all four sides. A line
            // without ink keeps left at width and right at 0.
            Line line{text, width, height, 0, 0};
            // Seven rows more take in descenders. The next line starts at least eight further
            // down, so no row is scanned for two lines.
            for (int y = top; y < std::min(top + font->lineheight + 7, height); ++y) {
                for (int x = 0; x < width; ++x) {
                    if (!GET_DATA_BIT(pixGetData(page) + y * pixGetWpl(page), x)) continue;
                    m_ink[y * width + x] = true;
                    line.left = std::min(line.left, x), line.right = std::max(line.right, x + 1);
                    line.top = std::min(line.top, y), line.bottom = std::max(line.bottom, y + 1);
                }
            }
            this->lines.push_back(line);
            top += font->lineheight + font->vertlinesep + 8;
        }
        pixDestroy(&page);
        bmfDestroy(&font);
    }

    void DrawOn(PictureAccess picture, Color ink, Color paper) const {
        for (uint32_t y = 0; y < picture.height; ++y) {
            for (uint32_t x = 0; x < picture.width; ++x) {
                const bool printed = x < m_width && y < m_height && m_ink[y * m_width + x];
                picture.Set(x, y, printed ? ink : paper);
            }
        }
    }

    std::vector<Line> lines;

private:
    const uint32_t m_width, m_height;
    std::vector<bool> m_ink;
};

}  // namespace kivtest
