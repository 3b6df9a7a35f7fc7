/*
 * Tests how bitmaps of the host are turned into upright 32-bit pixels and back again. Sections
 * made here, and packed pictures built byte by byte, hold values that tell their place, so a
 * swapped row, channel or colour entry shows at once. What can't be read must come back without
 * pixels, and what can't be made as an empty bitmap, with no drawing object left over in the end.
 */
#include "HostBitmap.h"

#include <gtest/gtest.h>

#include <cstring>

#include "KivScreen.h"
#include "KivTesting.h"

using namespace torva;

namespace {

class HostBitmap : public testing::Test {
protected:
    // 2x2 pixels in a section of the host's own.
    static KivBitmap MakeSection(WORD bits, bool bottom_up) {
        BITMAPINFO info{};
        // A negative height puts the upper row first in memory, a positive one the lower row.
        info.bmiHeader = {sizeof(info.bmiHeader), 2, bottom_up ? 2 : -2, 1, bits, BI_RGB, 0, 0, 0, 0, 0};
        void* rows = nullptr;
        KivBitmap bitmap(CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &rows, nullptr, 0));
        // Rows end on a multiple of four bytes: two pixels of 3 bytes take 6, filled up to 8, and
        // two of 4 bytes take 8 anyway.
        const size_t pitch = 8, bytes = bits / 8;
        for (size_t y = 0; y < 2; y++) {
            for (size_t x = 0; x < 2; x++) {
                auto* const pixel = static_cast<uint8_t*>(rows) + (bottom_up ? 1 - y : y) * pitch + x * bytes;
                // No two bytes are alike: the lower right pixel has 64 + 16 = 80, so it starts
                // 0x50, 0x51, 0x52.
                for (size_t i = 0; i < bytes; i++) pixel[i] = static_cast<uint8_t>(y * 64 + x * 16 + i);
            }
        }
        return bitmap;
    }

    KivTestScope m_scope;
};

TEST_F(HostBitmap, IsReadUprightWhoeverHasIt) {
    const HDC memory = CreateCompatibleDC(nullptr);
    for (const WORD bits : {24, 32}) {
        for (const bool bottom_up : {false, true}) {
            SCOPED_TRACE(testing::Message() << bits << (bottom_up ? " from the bottom" : " from the top"));
            const KivBitmap bitmap = MakeSection(bits, bottom_up);
            // Read while another device context holds it, as a host may well have it selected at
            // that moment.
            const HGDIOBJ before = SelectObject(memory, bitmap.get());
            const KivBitmapBits read = KivReadBitmap(bitmap.get());
            // Taken out again before the loop's end, since a selected bitmap can't be deleted.
            SelectObject(memory, before);
            // With 32 bits the fourth byte counts on like the others, 0x03 in the first pixel and
            // 0x13 in the second. With 24 bits there is none, so the pixels are opaque and the
            // step is nought.
            const uint32_t alpha = bits == 24 ? 0xFF000000 : 0x03000000, step = bits == 24 ? 0 : 0x01000000;
            const KivBitmapBits expected{2,
                                         2,
                                         bits == 32,
                                         {0x020100 | alpha, 0x121110 | (alpha + 16 * step),
                                          0x424140 | (alpha + 64 * step), 0x525150 | (alpha + 80 * step)}};
            EXPECT_EQ(read, expected);
            EXPECT_EQ(KivReadBitmap(KivMakeBitmap(read).get()), expected) << "the copy differs";
        }
    }
    // What is no section has no alpha, whatever its fourth byte says.
    const KivBitmap plain(CreateCompatibleBitmap(nullptr, 3, 1));
    EXPECT_EQ(KivReadBitmap(plain.get()), (KivBitmapBits{3, 1, false, {0xFF000000, 0xFF000000, 0xFF000000}}));
    DeleteDC(memory);
}

// Behind the header lies a colour for each number that small pixels can have, whatever the header says of them.
TEST_F(HostBitmap, IsReadFromPackedRowsOfEveryDepth) {
    // The highest bits are the leftmost pixel: 0x2F, 0x10 are the numbers 2, 15 and 1. Sixteen
    // bits are five for each colour, low byte first, so 0x00, 0x7C is full red.
    const struct {
        WORD bits;
        std::vector<uint8_t> row;  // of three pixels
        std::vector<uint32_t> pixels;
    } cases[] = {
        {1, {0b10100000, 0, 0, 0}, {0xFF000101, 0xFF000000, 0xFF000101}},
        {4, {0x2F, 0x10, 0, 0}, {0xFF000202, 0xFF000F0F, 0xFF000101}},
        {8, {2, 255, 1, 0}, {0xFF000202, 0xFF00FFFF, 0xFF000101}},
        {16, {0x00, 0x7C, 0xE0, 0x03, 0x1F, 0x00, 0, 0}, {0xFFFF0000, 0xFF00FF00, 0xFF0000FF}},
        {24, {1, 2, 3, 4, 5, 6, 7, 8, 9, 0, 0, 0}, {0xFF030201, 0xFF060504, 0xFF090807}},
        {32, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, {0x04030201, 0x08070605, 0x0C0B0A09}},
    };
    for (const auto& c : cases) {
        for (const LONG height : {2, -2}) {
            SCOPED_TRACE(testing::Message() << c.bits << " bits, height " << height);
            BITMAPINFOHEADER header{sizeof(header), 3, height, 1, c.bits, BI_RGB, 0, 0, 0, 0, 0};
            // Takes the header by reference, so later changes to it go into the next picture
            // packed.
            const auto pack = [&] {
                std::vector<uint8_t> packed(sizeof(header));
                std::memcpy(packed.data(), &header, sizeof(header));
                // Entry i is blue i and green i, which makes number 2 the colour 0x000202. There
                // are 2, 16 or 256 entries, and none above 8 bits.
                for (int i = 0; c.bits <= 8 && i < 1 << c.bits; i++)
                    packed.insert(packed.end(), {static_cast<uint8_t>(i), static_cast<uint8_t>(i), 0, 0});
                const std::vector<uint8_t> other(c.row.size());
                // The row under test is to be the upper one: it goes first in memory for a
                // negative height, and last, behind a row of zeros, for a positive one.
                for (const bool first : {true, false})
                    packed.insert(packed.end(), first == (height < 0) ? c.row.begin() : other.begin(),
                                  first == (height < 0) ? c.row.end() : other.end());
                return packed;
            };
            // The buffer is gone when this returns, so the result must have pixels of its own.
            const auto read = [](std::vector<uint8_t> packed) {
                return KivReadPicture({KivPictureReference::kPackedBits, packed.data()});
            };
            const KivBitmapBits bits = read(pack());
            // Must stop here if it fails, as the lines below reach for the pixels.
            ASSERT_EQ(bits.pixels.size(), 6u);
            EXPECT_EQ(std::vector(bits.pixels.begin(), bits.pixels.begin() + 3), c.pixels);
            // The first pixel of the zero row: black and opaque, but wholly transparent where the
            // fourth byte is the alpha.
            EXPECT_EQ(bits.pixels[3], c.bits == 32 ? 0 : 0xFF000000);
            EXPECT_EQ(bits.has_alpha, c.bits == 32);
            header.biCompression = 1;
            EXPECT_TRUE(read(pack()).pixels.empty()) << "compressed";
            header = {};
            EXPECT_TRUE(read(pack()).pixels.empty()) << "no header";
        }
    }
}

TEST_F(HostBitmap, ThatCantBeReadGivesNothing) {
    KivBitmap bitmap = MakeSection(24, true);
    const HBITMAP handle = bitmap.get();
    for (const char* call : {"GetObjectW", "GetDC", "GetDIBits"}) {
        KivTesting::FailNext(call, 8);
        EXPECT_TRUE(KivReadBitmap(handle).pixels.empty()) << call;
    }
    const KivBitmapBits bits = KivReadBitmap(handle);
    for (const char* call : {"CreateCompatibleDC", "CreateDIBSection"}) {
        KivTesting::FailNext(call, 8);
        EXPECT_FALSE(KivMakeBitmap(bits)) << call;
    }
    // The plain handle outlives its owner here, to be read once more when it names nothing.
    bitmap.reset();
    EXPECT_TRUE(KivReadBitmap(handle).pixels.empty()) << "deleted";
    EXPECT_FALSE(KivMakeBitmap(KivPictureReference{}));
    // Counts what failed attempts left behind too, so a path that gives up early must still free
    // what it had made.
    EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u);
}

}  // namespace
