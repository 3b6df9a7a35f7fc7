/*
 * Tests the routines that copy planar, packed and RGB rows into a surface of another layout. The
 * planar and packed tests use letters as bytes, so the expected layout can be read as text: a dot
 * is a byte nobody wrote, and a dash is filling of the source that must not be copied. The RGB
 * tests compare bytes, and the plain row writer is held against the same result as the one for
 * SSSE3.
 */
#include "PixelCopies.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "BgraRow.h"
#include "CpuFeatures.h"
#include "DrawGeometry.h"

using namespace torva;

namespace {

constexpr uint32_t kWidth = 4, kHeight = 4;
// Wider than the source's rows of 6, so a copy that mixes up the two pitches puts its rows in the
// wrong place.
constexpr ptrdiff_t kPitch = 8;

// One letter for each byte: the first row of Y is "abcd", of U "AB", of V "12". What wasn't written is '.'.
struct Frame {
    std::string y = "abcd--efgh--ijkl--mnop--", u = "AB-CD-", v = "12-34-", uv = "A1B2--C3D4--";
};

std::string Copy(uint32_t fourcc, bool semi_planar, uint32_t height = kHeight) {
    const Frame frame;
    const auto bytes = [](const std::string& text) { return reinterpret_cast<const uint8_t*>(text.data()); };
    // Has 64 bytes, while the layouts tested end within 48; something written too far shows up
    // behind the expected text.
    std::string target(static_cast<size_t>(kPitch) * (kHeight + kHeight), '.');
    const KivSurfaceRows surface{reinterpret_cast<uint8_t*>(target.data()), kPitch, fourcc};
    const bool done =
        semi_planar ? BltYUV_NV12({{bytes(frame.y), bytes(frame.uv), nullptr}, {6, 6}}, surface, kWidth, height)
                    : BltYUV_Planar({{bytes(frame.y), bytes(frame.u), bytes(frame.v)}, {6, 3}}, surface, kWidth,
                                    height);
    if (!done) return "refused";
    // Dots at the end are cut off; if nothing was written, the search fails and adding one gives
    // length 0, an empty text.
    return target.substr(0, target.find_last_not_of('.') + 1);
}

TEST(PixelCopies, PutPlanesWhereTheSurfaceHasThem) {
    const std::string luma = "abcd....efgh....ijkl....mnop....";
    const struct {
        const char (&fourcc)[5];
        std::string chroma;
    } cases[] = {
        {"I420", "AB..CD..12..34"}, {"IYUV", "AB..CD..12..34"}, {"YV12", "12..34..AB..CD"},
        {"NV12", "A1B2....C3D4"},   {"IMC2", "12..AB..34..CD"}, {"IMC4", "AB..12..CD..34"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Copy(KivFourCC(c.fourcc), false), luma + c.chroma) << c.fourcc;
        EXPECT_TRUE(IsFourCCCompatible(KivFourCC("I420"), KivFourCC(c.fourcc)));
    }
    EXPECT_EQ(Copy(KivFourCC("NV12"), true), luma + "A1B2....C3D4");
    EXPECT_EQ(Copy(KivFourCC("I420"), true), "refused");
    EXPECT_EQ(Copy(KivFourCC("YUY2"), false), "refused");
    // One row of luma has no full pair of rows, so no chroma is written at all.
    EXPECT_EQ(Copy(KivFourCC("I420"), false, 1), "abcd");
}

TEST(PixelCopies, TurnPackedPairsOnlyWhereTheOtherOrderIsWanted) {
    const std::string source = "aUbV--cUdV--";
    const auto copy = [&](const char(&from)[5], const char(&to)[5]) {
        std::string target(12, '.');
        const bool done = BltYUV_Packed(reinterpret_cast<const uint8_t*>(source.data()), 6, KivFourCC(from),
                                        {reinterpret_cast<uint8_t*>(target.data()), 6, KivFourCC(to)}, 2, 2);
        return done ? target : "refused";
    };
    EXPECT_EQ(copy("YUY2", "YUYV"), "aUbV..cUdV..");
    // Turning swaps neighbouring bytes, aU to Ua and bV to Vb; the same swap serves both
    // directions.
    EXPECT_EQ(copy("YUY2", "HDYC"), "UaVb..UcVd..");
    EXPECT_EQ(copy("UYVY", "UYNV"), "aUbV..cUdV..");
    EXPECT_EQ(copy("UYVY", "YUY2"), "UaVb..UcVd..");
    EXPECT_EQ(copy("YUY2", "I420"), "refused");
    EXPECT_EQ(copy("I420", "YUY2"), "refused");
}

TEST(PixelCopies, GiveRgbInEveryForm) {
    // Two rows of two pixels, blue first, with two bytes of filling after each row's six.
    const uint8_t rows[] = {0x10, 0x88, 0xF8, 0xFF, 0xFF, 0xFF, 0, 0, 0x08, 0x04, 0x00, 0x00, 0x00, 0x00, 0, 0};
    const auto copy = [&](KivRgbRows form, size_t size, bool bottom_up) {
        std::vector<uint8_t> target(2 * size);
        // For the other order it starts at the last row and goes back 8 bytes a row.
        BltBGR(bottom_up ? rows + 8 : rows, bottom_up ? -8 : 8, target.data(), static_cast<ptrdiff_t>(size),
               form, 2, 2);
        return target;
    };
    using Bytes = std::vector<uint8_t>;
    EXPECT_EQ(copy(KivRgbRows::kBgra, 8, false), (Bytes{0x10, 0x88, 0xF8, 255, 255, 255, 255, 255,  //
                                                        0x08, 0x04, 0, 255, 0, 0, 0, 255}));
    EXPECT_EQ(copy(KivRgbRows::kBgr, 6, true),
              (Bytes{0x08, 0x04, 0, 0, 0, 0, 0x10, 0x88, 0xF8, 255, 255, 255}));
    // From 0x10, 0x88, 0xF8 remain blue 2, green 34 and red 31: 31 * 2048 + 34 * 32 + 2 is 0xFC42,
    // stored low byte first.
    EXPECT_EQ(copy(KivRgbRows::kRgb565, 4, false), (Bytes{0x42, 0xFC, 0xFF, 0xFF, 0x21, 0x00, 0x00, 0x00}));
    // Green has only five bits here, 17, which gives 0x7E22; the spare top bit is set, hence
    // 0xFE22, and black becomes 0x8000.
    EXPECT_EQ(copy(KivRgbRows::kRgb555, 4, false), (Bytes{0x22, 0xFE, 0xFF, 0xFF, 0x01, 0x80, 0x00, 0x80}));
}

TEST(PixelCopies, GiveTheSameBgraOnEveryProcessor) {
    // Widths from nothing to 39 take in rows shorter than a vector register and many different
    // remainders.
    for (uint32_t width = 0; width < 40; width++) {
        std::vector<uint8_t> row(size_t{3} * width), expected, plain(size_t{4} * width),
            vector(size_t{4} * width);
        for (size_t i = 0; i < row.size(); i++) {
            row[i] = static_cast<uint8_t>(i * 37 + width);
            expected.push_back(row[i]);
            if (i % 3 == 2) expected.push_back(255);
        }
        WriteBgraPlain(row.data(), plain.data(), width);
        EXPECT_EQ(plain, expected);
        // Without SSSE3 its writer would hit an unknown instruction, so only the plain one is
        // checked there.
        if ((KivCPUFeatureDetect() & kCpuSSSE3) == 0) continue;
        WriteBgraSsse3(row.data(), vector.data(), width);
        EXPECT_EQ(vector, expected) << width;
    }
}

}  // namespace
