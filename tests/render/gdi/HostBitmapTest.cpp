#include "HostBitmap.h"

#include <gtest/gtest.h>

#include "KivScreen.h"
#include "KivTesting.h"

using namespace torva;

namespace {

class HostBitmap : public testing::Test {
protected:
    // 2x2 pixels in a section of the host's own.
    static KivBitmap MakeSection(WORD bits, bool bottom_up) {
        BITMAPINFO info{};
        info.bmiHeader = {sizeof(info.bmiHeader), 2, bottom_up ? 2 : -2, 1, bits, BI_RGB, 0, 0, 0, 0, 0};
        void* rows = nullptr;
        KivBitmap bitmap(CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &rows, nullptr, 0));
        const size_t pitch = 8, bytes = bits / 8;
        for (size_t y = 0; y < 2; y++) {
            for (size_t x = 0; x < 2; x++) {
                auto* const pixel = static_cast<uint8_t*>(rows) + (bottom_up ? 1 - y : y) * pitch + x * bytes;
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
            const HGDIOBJ before = SelectObject(memory, bitmap.get());
            const KivBitmapBits read = KivReadBitmap(bitmap.get());
            SelectObject(memory, before);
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
    bitmap.reset();
    EXPECT_TRUE(KivReadBitmap(handle).pixels.empty()) << "deleted";
    EXPECT_FALSE(KivMakeBitmap(KivPictureReference{}));
    EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u);
}

}  // namespace
