/*
 * Turns random pictures clockwise and looks up each source pixel at the place where it must have
 * gone. IsTurned does this for one plane, with the size of a pixel in bytes, so one check serves
 * packed, planar and interleaved data. The target must be created with width and height swapped
 * for quarter turns. The angle is set before Process and stays until replaced; an unusable one is
 * refused only by Process.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "FeatureWords.h"
#include "IStrategy.h"
#include "VpTestPicture.h"

namespace {

using Plane = VpTestPicture::Plane;

// Whether `turned` holds each pixel of `source`, of `size` bytes, where a clockwise turn moves it.
bool IsTurned(const Plane& source, const Plane& turned, int size, uint32_t angle) {
    const int width = source.rowBytes / size, height = source.rows;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            // In a picture of 4x2, the top right pixel (x = 3, y = 0) goes to row 3, column 1 at
            // 90 degrees, to row 1, column 0 at 180 and to row 0, column 0 at 270. Any angle other
            // than 90 and 180 is treated as 270.
            const int row = angle == 90 ? x : angle == 180 ? height - 1 - y : width - 1 - x;
            const int column = angle == 90 ? height - 1 - y : angle == 180 ? width - 1 - x : y;
            // Stepping by stride skips the padding, which may differ between the two planes.
            // Comparing a pixel as a whole also catches channels that changed order.
            const uint8_t* moved = &turned.bytes[size_t(row) * turned.stride + column * size];
            if (std::memcmp(moved, &source.bytes[size_t(y) * source.stride + x * size], size) != 0)
                return false;
        }
    }
    return true;
}

TEST(Rotate, MovesEveryPixelOnEveryInstructionSet) {
    struct Format {
        uint32_t code;
        int size;
    };
    for (const uint32_t features : FeatureWords()) {
        const auto rotator = kivvp::CreateStrategy(kVpRotate, features);
        for (const Format& format :
             {Format{kVpRGB24, 3}, Format{kVpBGR24, 3}, Format{kVpRGBA32, 4}, Format{kVpBGRA32, 4},
              Format{kVpABGR32, 4}, Format{kVpARGB32, 4}, Format{kVpI420, 1}, Format{kVpYV12, 1}}) {
            for (const auto& [width, height] :
                 {std::pair(4, 2), std::pair(66, 34), std::pair(33, 49), std::pair(17, 5), std::pair(3, 40)}) {
                for (uint32_t angle : {90, 180, 270}) {
                    const bool quarter = angle != 180;
                    VpTestPicture source(format.code, width, height);
                    VpTestPicture turned(format.code, quarter ? height : width, quarter ? width : height);
                    source.FillRandom(width);
                    VpPicture from = source.Descriptor(), to = turned.Descriptor();
                    ASSERT_EQ(rotator->SetParam(0, &angle), 0);
                    ASSERT_EQ(rotator->Process(0, &from, &to), 0);
                    // Chroma planes turn like luma, each by itself with one byte per pixel.
                    for (size_t i = 0; i < source.PlaneCount(); ++i) {
                        ASSERT_TRUE(IsTurned(source[i], turned[i], format.size, angle))
                            << "format " << format.code << ", " << width << "x" << height << " by " << angle
                            << ", plane " << i << ", features " << std::hex << features;
                    }
                }
            }
        }
    }
}

// Luma and interleaved chroma in one block.
TEST(Rotate, KeepsChromaPairsTogether) {
    for (const uint32_t features : FeatureWords()) {
        const auto rotator = kivvp::CreateStrategy(kVpRotate, features);
        for (const auto& [width, height] : {std::pair(4, 2), std::pair(62, 38)}) {
            for (uint32_t angle : {90, 180, 270}) {
                const int newWidth = angle == 180 ? width : height, newHeight = angle == 180 ? height : width;
                // A single-plane picture of one and a half times the height provides the block:
                // luma rows first, then half as many rows of chroma with the same stride. The
                // descriptors are relabelled as NV12 afterwards.
                VpTestPicture source(kVpPlane8, width, height * 3 / 2);
                VpTestPicture turned(kVpPlane8, newWidth, newHeight * 3 / 2);
                source.FillRandom(angle);
                VpPicture from = source.Descriptor(), to = turned.Descriptor();
                from.format = to.format = kVpNV12;
                from.height = height;
                ASSERT_EQ(rotator->SetParam(0, &angle), 0);
                ASSERT_EQ(rotator->Process(0, &from, &to), 0);
                // Cuts luma or chroma out of a copy of the block. Chroma begins after stride *
                // pictureHeight bytes, so the height given must be that of the luma alone. For
                // luma, limiting the rows is enough.
                auto part = [](const VpTestPicture& picture, int pictureHeight, bool chroma) {
                    Plane plane = picture[0];
                    const auto luma = plane.bytes.begin() + plane.stride * pictureHeight;
                    plane.rows = chroma ? pictureHeight / 2 : pictureHeight;
                    if (chroma) plane.bytes.erase(plane.bytes.begin(), luma);
                    return plane;
                };
                EXPECT_TRUE(IsTurned(part(source, height, false), part(turned, newHeight, false), 1, angle));
                // A pair moves as one unit of two bytes. Half a turn makes 3, 4, 1, 2 out of 1, 2,
                // 3, 4; reversing single bytes would swap the two components.
                EXPECT_TRUE(IsTurned(part(source, height, true), part(turned, newHeight, true), 2, angle));
            }
        }
    }
}

TEST(Rotate, RefusesOtherAnglesFormatsAndMissingPlanes) {
    const auto rotator = kivvp::CreateStrategy(kVpRotate, 0);
    VpTestPicture source(kVpI420, 8, 8), turned(kVpI420, 8, 8);
    source.FillPixels(1);
    const VpTestPicture before = turned;
    VpPicture from = source.Descriptor(), to = turned.Descriptor();
    // No angle has been set yet, and the initial state isn't a valid turn.
    EXPECT_EQ(rotator->Process(0, &from, &to), -4);
    uint32_t angle = 45;
    // Setting 45 succeeds, but Process then refuses it and leaves the target untouched.
    EXPECT_EQ(rotator->SetParam(0, &angle), 0);
    EXPECT_EQ(rotator->Process(0, &from, &to), -4);
    EXPECT_TRUE(turned == before);
    angle = 90;
    // With a valid angle, the refusals below can only come from the format and the missing plane.
    EXPECT_EQ(rotator->SetParam(0, &angle), 0);
    from.format = kVpYUY2;
    EXPECT_EQ(rotator->Process(0, &from, &to), -4);
    from.format = kVpI420;
    from.plane[1] = nullptr;
    EXPECT_EQ(rotator->Process(0, &from, &to), -2);
    EXPECT_EQ(rotator->SetParam(0, nullptr), -2);
}

}  // namespace
