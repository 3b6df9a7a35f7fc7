/*
 * Collects captioned RGB pictures in one growing pixel buffer and saves it as a PNG. A running
 * cell number decides where the next picture goes, from left to right and then down, and can be
 * moved on to a new row. The buffer grows by whole rows of cells, so the height of the image
 * follows from its size when it is written.
 */
#pragma once

#include <png.h>

#include <cctype>
#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <vector>

// Pictures with captions in rows of equal cells, written as a PNG file. Captions are digits and letters, shown
// as capitals.
class ContactSheet {
public:
    ContactSheet(int columns, int cell_width, int cell_height)
        : m_columns(columns), m_cell_width(cell_width), m_cell_height(cell_height) {}

    // Red, green and blue bytes; a cell has room for 16 columns and rows less than its own.
    void Add(const std::string& caption, const uint8_t* rgb, ptrdiff_t stride, int width, int height) {
        // With 8 columns and cells of 208 by 208, the tenth picture (m_next = 9) lands in column 1
        // of row 1, at left 216 and top 220.
        const int left = m_next % m_columns * m_cell_width + 8, row = m_next / m_columns;
        const int top = row * m_cell_height + 12;
        ++m_next;
        // Has to come before At, whose pointers a resize can invalidate. Only the first picture of
        // a row makes the buffer longer; the new bytes are dark grey and earlier rows keep their
        // place, as the width is fixed.
        m_pixels.resize(size_t{3} * (row + 1) * m_cell_height * m_columns * m_cell_width, 40);
        for (int y = 0; y < height; ++y, rgb += stride) std::memcpy(At(left, top + y), rgb, size_t{3} * width);
        // The letters are 7 rows high, which leaves 3 free rows above the picture.
        Print(caption, left, top - 10);
    }

    // Rounds up to a full row: with 8 columns 9 becomes 16, while 16 stays, so no empty row
    // arises.
    void StartRow() { m_next = (m_next + m_columns - 1) / m_columns * m_columns; }

    void Write(const char* path) const {
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.width = m_columns * m_cell_width;
        image.height = static_cast<uint32_t>(m_pixels.size() / 3 / image.width);
        image.format = PNG_FORMAT_RGB;
        if (!png_image_write_to_file(&image, path, 0, m_pixels.data(), 0, nullptr)) {
            throw std::runtime_error(image.message);
        }
    }

private:
    // 5 columns for each character, the lowest bit on top.
    static constexpr char kGlyphs[] = " 0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    // In the order of kGlyphs, since a letter's position there is its index here. The two have to
    // change together.
    static constexpr uint8_t kFont[][5] = {
        {0x00, 0x00, 0x00, 0x00, 0x00}, {0x3E, 0x51, 0x49, 0x45, 0x3E}, {0x00, 0x42, 0x7F, 0x40, 0x00},
        {0x42, 0x61, 0x51, 0x49, 0x46}, {0x21, 0x41, 0x45, 0x4B, 0x31}, {0x18, 0x14, 0x12, 0x7F, 0x10},
        {0x27, 0x45, 0x45, 0x45, 0x39}, {0x3C, 0x4A, 0x49, 0x49, 0x30}, {0x01, 0x71, 0x09, 0x05, 0x03},
        {0x36, 0x49, 0x49, 0x49, 0x36}, {0x06, 0x49, 0x49, 0x29, 0x1E}, {0x7E, 0x11, 0x11, 0x11, 0x7E},
        {0x7F, 0x49, 0x49, 0x49, 0x36}, {0x3E, 0x41, 0x41, 0x41, 0x22}, {0x7F, 0x41, 0x41, 0x22, 0x1C},
        {0x7F, 0x49, 0x49, 0x49, 0x41}, {0x7F, 0x09, 0x09, 0x09, 0x01}, {0x3E, 0x41, 0x49, 0x49, 0x7A},
        {0x7F, 0x08, 0x08, 0x08, 0x7F}, {0x00, 0x41, 0x7F, 0x41, 0x00}, {0x20, 0x40, 0x41, 0x3F, 0x01},
        {0x7F, 0x08, 0x14, 0x22, 0x41}, {0x7F, 0x40, 0x40, 0x40, 0x40}, {0x7F, 0x02, 0x0C, 0x02, 0x7F},
        {0x7F, 0x04, 0x08, 0x10, 0x7F}, {0x3E, 0x41, 0x41, 0x41, 0x3E}, {0x7F, 0x09, 0x09, 0x09, 0x06},
        {0x3E, 0x41, 0x51, 0x21, 0x5E}, {0x7F, 0x09, 0x19, 0x29, 0x46}, {0x46, 0x49, 0x49, 0x49, 0x31},
        {0x01, 0x01, 0x7F, 0x01, 0x01}, {0x3F, 0x40, 0x40, 0x40, 0x3F}, {0x1F, 0x20, 0x40, 0x20, 0x1F},
        {0x3F, 0x40, 0x38, 0x40, 0x3F}, {0x63, 0x14, 0x08, 0x14, 0x63}, {0x07, 0x08, 0x70, 0x08, 0x07},
        {0x61, 0x51, 0x49, 0x45, 0x43}};

    // The size_t factor makes the whole product size_t, so a large sheet doesn't overflow int.
    uint8_t* At(int x, int y) { return &m_pixels[(size_t{1} * y * m_columns * m_cell_width + x) * 3]; }

    void Print(const std::string& text, int left, int top) {
        for (const char letter : text) {
            // A character that isn't in kGlyphs gives null: nothing is drawn, but its place is
            // still left blank.
            const char* glyph = std::strchr(kGlyphs, std::toupper(letter));
            // Goes through 7 rows of 5 dots: i = 12 is column 2, row 2, and tests bit 2 of that
            // column's byte.
            for (int i = 0; glyph && i < 35; ++i) {
                if (kFont[glyph - kGlyphs][i % 5] >> i / 5 & 1)
                    std::memset(At(left + i % 5, top + i / 5), 230, 3);
            }
            // 5 columns and a gap. Captions are not wrapped; 33 letters fit into a cell of 208
            // after the margin of 8.
            left += 6;
        }
    }

    const int m_columns;
    const int m_cell_width;
    const int m_cell_height;
    int m_next = 0;
    std::vector<uint8_t> m_pixels;
};
