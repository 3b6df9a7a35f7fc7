/*
 * Checks picture scaling byte by byte against a plain model. Enlarged works out one output sample
 * from two rows and two columns of a source plane, and Position is the shared rule for where an
 * output sample falls in the source. The first test holds the upsampling strategy to that model
 * under different feature words, the second lists inputs that the strategy must leave alone, and
 * the third goes through ScalePicture with flat pictures, whose result doesn't depend on the
 * filter.
 */
#include <gtest/gtest.h>

#include "FeatureWords.h"
#include "IStrategy.h"
#include "ScalePicture.h"
#include "VpTestPicture.h"

namespace {

using Plane = VpTestPicture::Plane;

// Positions in 65536ths of a source sample, for widths above 1.
int64_t Position(int64_t source, int64_t destination, int64_t at) {
    // The numerator is (source - 1) * 65536 - 1, so the last position ends just short of the last
    // sample. From 4 to 9 the step is 196607 / 8 = 24575, and position 8 is 196600: sample 2 and
    // almost 3.
    if (destination > source) return at * ((source * 65536 - 65537) / (destination - 1));
    const int64_t step = source * 65536 / destination;
    // Sample centres are aligned here. From 300 to 131 the step is 150082 and the first position
    // 75041 - 32768 = 42273, about 0.645. Equal sizes give step 65536 and offset 0, so samples map
    // to themselves.
    return (step >> 1) - 32768 + at * step;
}

uint8_t Enlarged(const Plane& source, int width, int height, int row, int column) {
    const int64_t x = Position(source.rowBytes, width, column);
    // One row, as in the chroma of a 4x2 I420 picture, can't go through Position: for a height of
    // 2 the step would be -1, and row 1 would read the source row -1.
    const int64_t y = source.rows == 1 ? 0 : Position(source.rows, height, row);
    auto across = [&](int sourceRow) {
        const int a = source.At(sourceRow, int(x >> 16));
        const int b = source.At(sourceRow, std::min(int(x >> 16) + 1, source.rowBytes - 1));
        // The row is rounded to whole steps before the rows are mixed; carrying more bits along
        // would change results. The fraction has 7 bits here and 8 between rows. With a = 10, b =
        // 20 and fraction 64 this is 10 + (704 >> 7) = 15.
        return a + (((b - a) * int(x >> 9 & 127) + 64) >> 7);
    };
    const int fraction = int(y >> 8 & 255);
    const int upper = across(int(y >> 16));
    const int lower = across(std::min(int(y >> 16) + 1, source.rows - 1));
    return uint8_t((upper * (256 - fraction) + lower * fraction + 128) >> 8);
}

TEST(Upsample, FollowsTheSlopesOnEveryInstructionSet) {
    struct Sizes {
        int width, height, newWidth, newHeight;
    };
    // The heights grow throughout, but the widths also shrink (300 to 131) or stay (77), so both
    // branches of Position are reached.
    const Sizes sizes[] = {{32, 18, 64, 36}, {41, 31, 100, 75}, {300, 20, 131, 44}, {17, 5, 18, 8},
                           {60, 4, 20, 9},   {9, 9, 15, 12},    {4, 2, 9, 5},       {77, 40, 77, 81}};
    for (const uint32_t features : FeatureWords()) {
        // One scaler serves both formats and all sizes, so nothing it keeps from one size may leak
        // into the next.
        const auto scaler = kivvp::CreateStrategy(kVpUpsample, features);
        for (const uint32_t format : {kVpI420, kVpPlane8}) {
            for (const Sizes& s : sizes) {
                VpTestPicture source(format, s.width, s.height, s.height % 7);
                VpTestPicture scaled(format, s.newWidth, s.newHeight, s.width % 5), expected = scaled;
                source.FillRandom(s.width);
                for (size_t i = 0; i < expected.PlaneCount(); ++i) {
                    for (int row = 0; row < expected[i].rows; ++row) {
                        for (int column = 0; column < expected[i].rowBytes; ++column) {
                            expected[i].At(row, column) =
                                Enlarged(source[i], expected[i].rowBytes, expected[i].rows, row, column);
                        }
                    }
                }
                VpPicture from = source.Descriptor(), to = scaled.Descriptor();
                ASSERT_EQ(scaler->Process(0, &from, &to), 0);
                ASSERT_TRUE(scaled == expected && scaled.PaddingSurvived())
                    << "format " << format << ", " << s.width << "x" << s.height << " to " << s.newWidth << "x"
                    << s.newHeight << ", features " << std::hex << features;
            }
        }
    }
}

TEST(Upsample, LeavesOtherPicturesUntouched) {
    const auto scaler = kivvp::CreateStrategy(kVpUpsample, KivCPUFeatureDetect());
    struct Case {
        uint32_t format;
        int width, height, newWidth, newHeight;
    };
    // An unchanged height, sources of one column or one row, and formats other than the two above.
    // Process returns 0 for them too, so its result doesn't tell a caller whether anything was
    // written.
    for (const Case& c :
         {Case{kVpPlane8, 64, 36, 128, 36}, Case{kVpPlane8, 1, 8, 9, 20}, Case{kVpPlane8, 9, 1, 9, 4},
          Case{kVpPlane8, 27, 1, 9, 4}, Case{kVpNV12, 8, 8, 16, 16}, Case{kVpYV12, 8, 8, 16, 16},
          Case{kVpRGBPlanar, 8, 8, 16, 16}}) {
        VpTestPicture source(c.format, c.width, c.height), scaled(c.format, c.newWidth, c.newHeight);
        source.FillPixels(200);
        const VpTestPicture before = scaled;
        VpPicture from = source.Descriptor(), to = scaled.Descriptor();
        EXPECT_EQ(scaler->Process(0, &from, &to), 0);
        EXPECT_TRUE(scaled == before) << c.format << " " << c.width;
    }
    VpPicture empty{};
    empty.format = kVpI420;
    EXPECT_EQ(scaler->Process(0, &empty, &empty), -2);
}

TEST(Upsample, ScalePictureWritesEverySize) {
    void* handle = nullptr;
    ASSERT_EQ(CreateVpInterface(&handle, kVpObjectFlags), 0);
    auto& vp = *static_cast<kivvp::IKivVP*>(handle);
    for (const uint32_t format : {kVpI420, kVpPlane8, kVpNV12, kVpRGBPlanar}) {
        for (const auto& [width, height] : {std::pair(36, 18), std::pair(2, 2), std::pair(18, 36)}) {
            // These include sizes that keep or reduce the height, such as 36x18 to 72x18. Because
            // a strategy can return 0 without writing, the picture is compared as well as the
            // result.
            for (const auto& [newWidth, newHeight] :
                 {std::pair(64, 36), std::pair(36, 20), std::pair(72, 18), std::pair(36, 19)}) {
                VpTestPicture source(format, width, height), scaled(format, newWidth, newHeight);
                VpTestPicture expected(format, newWidth, newHeight);
                source.FillPixels(200);
                expected.FillPixels(200);
                const VpPicture from = source.Descriptor();
                VpPicture to = scaled.Descriptor();
                EXPECT_EQ(kivvp::ScalePicture(vp, from, to), 0);
                EXPECT_TRUE(scaled == expected)
                    << format << ": " << width << "x" << height << " to " << newWidth << "x" << newHeight;
            }
        }
    }
    // The loops use EXPECT, as a failing ASSERT would return before the handle is destroyed.
    DestroyVpInterface(handle, kVpObjectFlags);
}

}  // namespace
