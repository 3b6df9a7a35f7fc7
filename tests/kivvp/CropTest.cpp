/*
 * Runs a table of pictures and crop parameters through one cropping strategy and compares the
 * result code, the new size and how far the plane pointers moved. Process gets an output
 * descriptor that starts as a copy of the source, so a refused crop must leave size and pointers
 * as they were. The parameters are replaced before each case; SetParam accepts even the unusable
 * ones in the table, and Process is what refuses them. Pixel values play no part, as the buffer is
 * only there to be pointed into.
 */
#include <gtest/gtest.h>

#include "IStrategy.h"

namespace {

struct Case {
    const char* name;
    uint32_t format;
    int width, height;
    CropParam param;
    int32_t result;
    // For a refused crop, this is the size of the source.
    int newWidth, newHeight;
    // How far the planes move, in bytes. Strides are 10000, 5000 and 2500.
    int64_t moved[3];
};

constexpr uint32_t kOther = 12;

// A crop is centred, then its corner is rounded down to a place the format can start at. In 14x14
// cut to 8x8 the corner (14 - 8) / 2 = 3 becomes 2 for I420: luma moves 2 * 10000 + 2 bytes,
// chroma 5000 + 1. UYVY keeps row 3 and starts at column 2, hence 30000 + 2 * 2. An aspect is
// enlarged by the greatest whole factor that fits: 4:3 goes 240 times into 1280x720, giving
// 960x720.
const Case kCases[] = {
    {"4:3 of 16:9", kVpI420, 1280, 720, {4, 3, 1280, 720, 0, 0}, 0, 960, 720, {160, 80, 80}},
    {"portrait turns the aspect", kVpI420, 720, 1280, {16, 9, 720, 1280, 0, 0}, 0, 720, 1280, {}},
    {"odd multiple is made even", kVpI420, 100, 99, {1, 1, 100, 99, 0, 0}, 0, 98, 98, {0, 0, 0}},
    {"odd multiple of RGB stays", kVpBGRA32, 100, 99, {1, 1, 100, 99, 0, 0}, 0, 99, 99, {0, 0, 0}},
    {"explicit size", kVpYV12, 1280, 720, {4, 3, 1280, 720, 640, 360}, 0, 640, 360, {1800320, 450160, 225160}},
    {"odd left and top, I420", kVpI420, 14, 14, {0, 0, 0, 0, 8, 8}, 0, 8, 8, {20002, 5001, 2501}},
    {"separate chroma", kVpSemiPlanar, 14, 14, {0, 0, 0, 0, 8, 8}, 0, 8, 8, {20002, 5002, 2502}},
    {"NV12 takes odd sizes", kVpNV12, 15, 14, {0, 0, 0, 0, 9, 7}, 0, 9, 7, {20002, 5002, 5002}},
    {"NV12, one row down", kVpNV21, 8, 10, {0, 0, 0, 0, 8, 8}, 0, 8, 8, {0, 0, 0}},
    {"4:2:2", kVpUYVY, 14, 14, {0, 0, 0, 0, 8, 8}, 0, 8, 8, {30004, 30004, 30004}},
    {"24 bits in threes", kVpRGB24, 20, 14, {0, 0, 0, 0, 10, 8}, 0, 10, 8, {30009, 30009, 30009}},
    {"32 bits in fours", kVpBGRA32, 24, 14, {0, 0, 0, 0, 10, 8}, 0, 10, 8, {30016, 30016, 30016}},
    {"bottom up", kVpBGRA32 | kVpBottomUp, 24, 14, {0, 0, 0, 0, 10, 8}, 0, 10, 8, {30016, 30016, 30016}},
    {"the whole picture, whatever it is", kOther, 8, 8, {0, 0, 0, 0, 8, 8}, 0, 8, 8, {}},
    {"unknown format", kOther, 16, 8, {0, 0, 0, 0, 8, 8}, -4, 16, 8, {}},
    {"odd size of I420", kVpI420, 1280, 720, {0, 0, 0, 0, 641, 360}, -2, 1280, 720, {}},
    {"odd width of 4:2:2", kVpYUY2, 1280, 720, {0, 0, 0, 0, 641, 360}, -2, 1280, 720, {}},
    {"wider than the source", kVpI420, 1280, 720, {0, 0, 0, 0, 1282, 360}, -2, 1280, 720, {}},
    {"larger than 31 bits", kVpI420, 1280, 720, {0, 0, 0, 0, 0x80000000, 360}, -2, 1280, 720, {}},
    {"no aspect", kVpI420, 1280, 720, {16, 0, 1280, 720, 640, 0}, -1, 1280, 720, {}},
    {"reference below the aspect", kVpI420, 1280, 720, {16, 9, 15, 8, 0, 0}, -1, 1280, 720, {}},
    {"nothing left once even", kVpI420, 1280, 720, {1, 1, 1, 1, 0, 0}, -1, 1280, 720, {}},
};

TEST(Crop, PointsIntoTheSource) {
    const auto cropper = kivvp::CreateStrategy(kVpCrop, 0);
    // All planes lie in one allocation, so that pointers into them may be subtracted.
    std::vector<uint8_t> pixels(20'000'000);
    for (const Case& c : kCases) {
        VpPicture source{{&pixels[0], &pixels[8'000'000], &pixels[15'000'000]},
                         8,
                         {10000, 5000, 2500},
                         0,
                         0,
                         c.width,
                         c.height,
                         c.format};
        VpPicture cropped = source;
        CropParam param = c.param;
        ASSERT_EQ(cropper->SetParam(0, &param), 0);
        EXPECT_EQ(cropper->Process(0, &source, &cropped), c.result) << c.name;
        EXPECT_EQ(cropped.width, c.newWidth) << c.name;
        EXPECT_EQ(cropped.height, c.newHeight) << c.name;
        // Where one plane holds everything, all three point at it.
        const bool moved = c.newWidth != c.width || c.newHeight != c.height;
        // This relies on the order of the format codes: the packed formats in the table have codes
        // up to kVpUYVY.
        const bool one = moved && (c.format & ~kVpBottomUp) <= kVpUYVY;
        // With interleaved chroma, the third pointer must equal the second, so it is measured from
        // plane 1.
        const bool pairs = moved && (c.format == kVpNV12 || c.format == kVpNV21);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(cropped.plane[i] - source.plane[one               ? 0
                                                      : pairs && i == 2 ? 1
                                                                        : i],
                      c.moved[i])
                << c.name << ", plane " << i;
        }
    }
    EXPECT_EQ(cropper->SetParam(0, nullptr), -2);

    // Without all its planes, a picture can't be cropped, not even to itself.
    for (const uint32_t side : {8, 16}) {
        CropParam param{0, 0, 0, 0, side, side};
        cropper->SetParam(0, &param);
        for (const uint32_t format : {kVpI420, kVpNV12, kVpBGRA32}) {
            VpPicture source{{}, 8, {64, 64, 64}, 0, 0, 16, 16, format};
            VpPicture cropped = source;
            EXPECT_EQ(cropper->Process(0, &source, &cropped), -2);
            // One plane is all this format needs, so filling it would complete the picture; the
            // other two still lack chroma.
            if (format == kVpBGRA32) continue;
            source.plane[0] = pixels.data();
            EXPECT_EQ(cropper->Process(0, &source, &cropped), -2);
        }
    }
}

}  // namespace
