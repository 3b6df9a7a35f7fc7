/*
 * Checks colour conversion, turning and RGB reordering against a slow integer model. Read brings a
 * source picture into an Image with one chroma pair for each block of four pixels, Turned rotates
 * it and Write lays it out in the target format; ExpectConverted compares that with what the
 * strategy produces. ForEachPair walks the table of supported pairs, which also tells the tests
 * whose bottom-up bit counts and whether a pair can turn. The remaining tests use fixed numbers or
 * special descriptors to pin down strides, missing planes, margins, return codes and the angle,
 * which lasts for one call of Process.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string_view>

#include "FeatureWords.h"
#include "IStrategy.h"
#include "ReorderRgb.h"
#include "VpTestPicture.h"

namespace {

// What every conversion goes through here: one luma sample a pixel, one U and V a block of four.
struct Image {
    // Width and height must be even, otherwise w * h / 4 does not match the blocks that U and V
    // address.
    Image(int w, int h) : width(w), height(h), y(w * h), u(w * h / 4), v(w * h / 4) {}
    int& Y(int row, int column) { return y[row * width + column]; }
    // All four pixels of a block reach the same element. With width 6, row 3 and column 5 give 1 *
    // 3 + 2 = 5, and so do row 2 and column 4.
    int& U(int row, int column) { return u[row / 2 * (width / 2) + column / 2]; }
    int& V(int row, int column) { return v[row / 2 * (width / 2) + column / 2]; }

    int width;
    int height;
    std::vector<int> y, u, v;
};

// The column counts bytes within a row of that plane.
struct Place {
    int plane;
    int column;
};

// Where the chroma of a block column lies: U, V.
std::pair<Place, Place> ChromaPlaces(uint32_t format, int block) {
    switch (format & ~kVpBottomUp) {
        case kVpI420:
            return {{1, block}, {2, block}};
        case kVpYV12:
            return {{2, block}, {1, block}};
        // Here V comes first in each pair: block 3 has V at byte 6 and U at byte 7.
        case kVpNV21:
            return {{1, 2 * block + 1}, {1, 2 * block}};
        // NV12 and kVpSemiPlanar end up here, with U ahead of V.
        default:
            return {{1, 2 * block}, {1, 2 * block + 1}};
    }
}

// The position of a letter is its byte offset within a group, and the length is the size of the
// group. An RGB group is one pixel. A YUV group is two pixels, where a small y is the luma of the
// second. Formats without such a group, among them RGB565 and planar RGB, give an empty string,
// which Read and Write take as the sign for separate planes unless they have handled the format
// before.
std::string_view ByteOrder(uint32_t format) {
    switch (format & ~kVpBottomUp) {
        case kVpRGB24:
            return "RGB";
        case kVpBGR24:
            return "BGR";
        case kVpRGBA32:
            return "RGBA";
        case kVpBGRA32:
            return "BGRA";
        case kVpABGR32:
            return "ABGR";
        case kVpARGB32:
            return "ARGB";
        case kVpYUY2:
            return "YUyV";
        case kVpYVYU:
            return "YVyU";
        case kVpUYVY:
            return "UYVy";
        default:
            return "";
    }
}

bool IsRgb(uint32_t format) {
    return ByteOrder(format).find('R') != std::string_view::npos;
}

// An odd last row or column is dropped: 35 by 7 is read as 34 by 6. With turnedOver the rows are
// counted from the bottom of that even height.
Image Read(const VpTestPicture& picture, bool turnedOver) {
    const int width = picture.Width() & ~1;
    const int height = picture.Height() & ~1;
    const std::string_view order = ByteOrder(picture.Format());
    Image image(width, height);
    auto row = [&](int r) { return turnedOver ? height - 1 - r : r; };
    // The column counts groups of ByteOrder, so callers pass a pixel for RGB and a pair of pixels
    // for YUV.
    auto byte = [&](int r, int column, char letter) -> int {
        return picture[0].At(row(r), column * int(order.size()) + int(order.find(letter)));
    };
    for (int r = 0; r < height; r += 2) {
        for (int c = 0; c < width; c += 2) {
            if (order.empty()) {
                const auto [u, v] = ChromaPlaces(picture.Format(), c / 2);
                // Turning the row over before halving it finds the right chroma row: with height
                // 6, row 0 becomes 5 and 5 / 2 = 2 is the last chroma row.
                image.U(r, c) = picture[u.plane].At(row(r) / 2, u.column);
                image.V(r, c) = picture[v.plane].At(row(r) / 2, v.column);
                for (int i : {0, 1, 2, 3}) {
                    image.Y(r + i / 2, c + i % 2) = picture[0].At(row(r + i / 2), c + i % 2);
                }
            } else if (IsRgb(picture.Format())) {
                // Chroma comes from the sums over the block, so its divisor is 4 * 256 = 1024. A
                // pure blue block has the sum 1020 and gives U = (114240 + 512 + 131072) / 1024 =
                // 240.
                int red = 0, green = 0, blue = 0;
                for (int i : {0, 1, 2, 3}) {
                    const int R = byte(r + i / 2, c + i % 2, 'R');
                    const int G = byte(r + i / 2, c + i % 2, 'G');
                    const int B = byte(r + i / 2, c + i % 2, 'B');
                    // White gives (220 * 255 + 128) / 256 + 16 = 219 + 16 = 235, the upper end of
                    // the luma range.
                    image.Y(r + i / 2, c + i % 2) = (66 * R + 129 * G + 25 * B + 128) / 256 + 16;
                    red += R, green += G, blue += B;
                }
                // 1024 * 128 keeps the sum positive, so that division rounds down.
                image.U(r, c) = (112 * blue - 74 * green - 38 * red + 512 + 1024 * 128) / 1024;
                image.V(r, c) = (112 * red - 94 * green - 18 * blue + 512 + 1024 * 128) / 1024;
            } else {
                for (int i : {0, 1}) {
                    image.Y(r + i, c) = byte(r + i, c / 2, 'Y');
                    image.Y(r + i, c + 1) = byte(r + i, c / 2, 'y');
                }
                // These formats have chroma in every row, so two rows are merged into one, with
                // halves rounded up: 3 and 4 make 4.
                image.U(r, c) = (byte(r, c / 2, 'U') + byte(r + 1, c / 2, 'U') + 1) / 2;
                image.V(r, c) = (byte(r, c / 2, 'V') + byte(r + 1, c / 2, 'V') + 1) / 2;
            }
        }
    }
    return image;
}

void Write(Image image, VpTestPicture& picture) {
    const std::string_view order = ByteOrder(picture.Format());
    // The bottom-up bit is dropped and rows are written from the top. Any turning over has already
    // happened in Read, so doing it here too would undo it.
    const uint32_t format = picture.Format() & ~kVpBottomUp;
    for (int row = 0; row < image.height; ++row) {
        for (int c = 0; c < image.width; ++c) {
            const int Y = image.Y(row, c), U = image.U(row, c), V = image.V(row, c);
            auto component = [&](int chroma) {
                // The factors are in 64ths. Luma 235 with neutral chroma gives 74 * 219 / 64 =
                // 253.2, cut to 253, so white does not come back as 255.
                return std::clamp(int(std::floor((74 * (Y - 16) + chroma) / 64.0)), 0, 255);
            };
            const int R = component(102 * (V - 128));
            const int G = component(-25 * (U - 128) - 52 * (V - 128));
            const int B = component(129 * (U - 128));
            if (format == kVpRGBPlanar) {
                picture[0].At(row, c) = R;
                picture[1].At(row, c) = G;
                picture[2].At(row, c) = B;
            } else if (format == kVpRGB565) {
                // Five bits of red on top, six of green, five of blue, with the low byte stored
                // first. Pure red of 254 gives 31 * 2048 = 63488, stored as 0 and 248.
                const int word = R / 8 * 2048 + G / 4 * 32 + B / 8;
                picture[0].At(row, 2 * c) = word % 256;
                picture[0].At(row, 2 * c + 1) = word / 256;
            } else if (order.empty()) {
                const auto [u, v] = ChromaPlaces(format, c / 2);
                picture[0].At(row, c) = Y;
                // Each block writes its chroma four times, with the same value from the shared
                // element.
                picture[u.plane].At(row / 2, u.column) = U;
                picture[v.plane].At(row / 2, v.column) = V;
            } else if (IsRgb(format)) {
                // The fourth byte of a 32 bit pixel is expected to be 0, not 255.
                for (size_t i = 0; i < order.size(); ++i) {
                    const char letter = order[i];
                    picture[0].At(row, c * int(order.size()) + int(i)) = letter == 'R'   ? R
                                                                         : letter == 'G' ? G
                                                                         : letter == 'B' ? B
                                                                                         : 0;
                }
            } else {
                // The first byte of the group that holds this pixel: columns 4 and 5 both give 8.
                // Both rows of a block receive the same chroma.
                const int pair = c / 2 * 4;
                picture[0].At(row, pair + int(order.find(c % 2 ? 'y' : 'Y'))) = Y;
                picture[0].At(row, pair + int(order.find('U'))) = U;
                picture[0].At(row, pair + int(order.find('V'))) = V;
            }
        }
    }
}

// Clockwise.
Image Turned(Image from, int angle) {
    const bool quarter = angle % 180 != 0;
    Image to(quarter ? from.height : from.width, quarter ? from.width : from.height);
    for (int r = 0; r < from.height; ++r) {
        for (int c = 0; c < from.width; ++c) {
            // At 90 degrees the bottom left pixel, with r = height - 1 and c = 0, lands at row 0
            // and column 0. An angle other than 0, 90 and 180 is treated as 270.
            const int row = angle == 0     ? r
                            : angle == 90  ? c
                            : angle == 180 ? from.height - 1 - r
                                           : from.width - 1 - c;
            const int column = angle == 0     ? c
                               : angle == 90  ? from.height - 1 - r
                               : angle == 180 ? from.width - 1 - c
                                              : r;
            to.Y(row, column) = from.Y(r, c);
            // With even sizes a block lands on a whole block, so its four writes of U and V agree.
            to.U(row, column) = from.U(r, c);
            to.V(row, column) = from.V(r, c);
        }
    }
    return to;
}

// Whose bottom-up bit turns the picture over. With Either it is turned only if exactly one of the
// two pictures has the bit, since two would cancel out.
enum Counts { Nobodys, Sources, Targets, Either };

// Every source is combined with every target of the same entry. The flag turns says whether the
// angles 90, 180 and 270 are tested for them.
struct Pairs {
    std::vector<uint32_t> sources;
    std::vector<uint32_t> targets;
    Counts bottomUp;
    bool turns;
};

// OtherPairsAreRefusedUntouched expects -4 for the pairs of its codes that are not listed here, so
// a newly supported pair needs an entry for both kinds of test.
const std::vector<Pairs> kSupported{
    {{kVpI420, kVpYV12}, {kVpI420, kVpYV12}, Either, true},
    {{kVpI420, kVpYV12},
     {kVpRGB24, kVpBGR24, kVpRGBA32, kVpBGRA32, kVpABGR32, kVpARGB32, kVpRGB565, kVpRGBPlanar, kVpYUY2, kVpYVYU,
      kVpUYVY, kVpNV12, kVpNV21},
     Targets,
     false},
    {{kVpRGB24, kVpBGR24, kVpRGBA32, kVpBGRA32, kVpABGR32, kVpARGB32, kVpYUY2, kVpYVYU, kVpUYVY},
     {kVpI420, kVpYV12},
     Sources,
     false},
    {{kVpRGB24, kVpBGR24, kVpRGBA32, kVpBGRA32, kVpABGR32, kVpARGB32}, {kVpNV12}, Sources, false},
    {{kVpNV12, kVpNV21}, {kVpI420, kVpYV12}, Sources, true},
    {{kVpNV21}, {kVpNV12}, Sources, true},
    {{kVpNV12}, {kVpNV21}, Nobodys, true},
    {{kVpSemiPlanar}, {kVpI420}, Either, true},
};

void ForEachPair(const std::function<void(uint32_t source, uint32_t target, const Pairs&)>& test) {
    for (const Pairs& pairs : kSupported) {
        for (uint32_t source : pairs.sources) {
            for (uint32_t target : pairs.targets) {
                test(source, target, pairs);
            }
        }
    }
}

// Each call makes a strategy of its own, so no angle is carried over, and changes that Process
// makes to the descriptors are lost with them.
int32_t Convert(uint32_t features, VpTestPicture& source, VpTestPicture& target, uint32_t angle = 0) {
    auto processor = kivvp::CreateStrategy(kVpConvertColor, features);
    processor->SetParam(0, &angle);
    VpPicture from = source.Descriptor();
    VpPicture to = target.Descriptor();
    return processor->Process(0, &from, &to);
}

void ExpectConverted(uint32_t features, VpTestPicture& source, uint32_t target, bool turnedOver, uint32_t angle,
                     int padding) {
    // A quarter turn swaps the sides, and both target pictures must be built with the swapped
    // size.
    const bool quarter = angle == 90 || angle == 270;
    const int width = quarter ? source.Height() : source.Width();
    const int height = quarter ? source.Width() : source.Height();
    VpTestPicture expected(target, width, height);
    // Only this picture has padding. Its bytes are checked apart from the pixels, so a row written
    // too far is noticed even where the visible part is right.
    VpTestPicture converted(target, width, height, padding);
    Write(Turned(Read(source, turnedOver), angle), expected);
    ASSERT_EQ(Convert(features, source, converted, angle), 0);
    EXPECT_TRUE(converted == expected && converted.PaddingSurvived())
        << "format " << source.Format() << " to " << target << ", " << source.Width() << " x "
        << source.Height() << ", angle " << angle << ", padding " << padding << ", features " << features;
}

// Gives one colour sample of a packed or planar picture, counted from the top of the image
// whatever its row order. For planar pictures the position of the letter in RGB is the plane
// number.
uint8_t& Sample(VpTestPicture& rgb, int row, int column, char letter) {
    const std::string_view order = ByteOrder(rgb.Format());
    if (rgb.Format() & kVpBottomUp) row = rgb.Height() - 1 - row;
    return order.empty() ? rgb[std::string_view("RGB").find(letter)].At(row, column)
                         : rgb[0].At(row, column * int(order.size()) + int(order.find(letter)));
}

// What a pixel of one colour becomes.
VpTestPicture Flat(uint32_t format, std::initializer_list<uint8_t> pixel) {
    VpTestPicture picture(format, 34, 2);
    for (size_t plane = 0; plane < picture.PlaneCount(); ++plane) {
        for (size_t i = 0; i < picture[plane].bytes.size(); ++i) {
            // A single plane repeats the bytes of the pixel. With several planes each is filled
            // with the one value of its index, so the list needs a value for every plane.
            picture[plane].bytes[i] = pixel.begin()[picture.PlaneCount() == 1 ? i % pixel.size() : plane];
        }
    }
    return picture;
}

}  // namespace

TEST(ColorSpace, EveryPairGivesTheSamePixelsWithEveryInstructionSet) {
    // From a single block up to a long row. 35 by 7 has an odd row and column, which the model
    // leaves out.
    constexpr std::pair<int, int> kSizes[] = {{2, 2}, {6, 4}, {16, 2}, {35, 7}, {64, 4}, {102, 6}, {1282, 2}};
    ForEachPair([&](uint32_t source, uint32_t target, const Pairs&) {
        for (const auto& [width, height] : kSizes) {
            for (int padding : {0, 7, 32}) {
                VpTestPicture picture(source, width, height, padding);
                picture.FillRandom(width + padding);
                for (uint32_t features : FeatureWords()) {
                    ExpectConverted(features, picture, target, false, 0, padding);
                }
            }
        }
    });
}

TEST(ColorSpace, TurnsClockwise) {
    ForEachPair([&](uint32_t source, uint32_t target, const Pairs& pairs) {
        if (!pairs.turns) return;
        for (const auto& [width, height] : {std::pair{4, 2}, {70, 38}, {600, 36}}) {
            for (int padding : {0, 9}) {
                VpTestPicture picture(source, width, height, padding);
                picture.FillByPosition();
                for (uint32_t features : FeatureWords()) {
                    for (uint32_t angle : {90, 180, 270}) {
                        ExpectConverted(features, picture, target, false, angle, padding);
                    }
                }
            }
        }
    });

    // A fixed case that does not rely on the model: the rows 1 2 3 4 and 5 6 7 8 turn so that the
    // left column, read upwards, becomes the first row 5 1.
    VpTestPicture picture(kVpI420, 4, 2);
    picture[0].bytes = {1, 2, 3, 4, 5, 6, 7, 8};
    VpTestPicture turned(kVpI420, 2, 4);
    ASSERT_EQ(Convert(0, picture, turned, 90), 0);
    EXPECT_EQ(turned[0].bytes, (std::vector<uint8_t>{5, 1, 6, 2, 7, 3, 8, 4}));
}

TEST(ColorSpace, BottomUpPicturesAreTurnedOver) {
    ForEachPair([&](uint32_t source, uint32_t target, const Pairs& pairs) {
        for (uint32_t sourceBit : {0u, kVpBottomUp}) {
            for (uint32_t targetBit : {0u, kVpBottomUp}) {
                VpTestPicture picture(source | sourceBit, 36, 6, 3);
                picture.FillRandom(source);
                // Only the bit that counts for this pair decides. For NV12 to NV21 neither does,
                // and the rows must keep their order even with a bit set.
                const bool turnedOver = pairs.bottomUp == Sources   ? sourceBit
                                        : pairs.bottomUp == Targets ? targetBit
                                        : pairs.bottomUp == Either  ? sourceBit != targetBit
                                                                    : false;
                ExpectConverted(KivCPUFeatureDetect(), picture, target | targetBit, turnedOver, 0, 3);
                if (pairs.turns) {
                    ExpectConverted(KivCPUFeatureDetect(), picture, target | targetBit, turnedOver, 90, 3);
                }
            }
        }
    });
}

TEST(ColorSpace, RgbIsReorderedAlikeByEveryInstructionSet) {
    std::vector<std::pair<uint32_t, uint32_t>> pairs;
    for (const uint32_t bit : {0u, kVpBottomUp}) {
        for (const uint32_t packed : {kVpRGB24, kVpBGR24, kVpRGBA32, kVpBGRA32, kVpABGR32, kVpARGB32}) {
            pairs.insert(pairs.end(), {{packed | bit, kVpRGBPlanar}, {kVpRGBPlanar, packed | bit}});
        }
        // Over both rounds the two 24 bit orders meet in all four combinations of row order, from
        // none bottom-up to both.
        pairs.insert(pairs.end(), {{kVpRGB24, kVpBGR24 | bit}, {kVpBGR24 | bit, kVpRGB24 | kVpBottomUp}});
    }
    // Seeded by default, so each run sees the same sizes and a failure can be repeated.
    std::minstd_rand random;
    for (const auto& [from, to] : pairs) {
        for (int round = 0; round < 60; ++round) {
            // Widths from 1 to 130 and heights from 1 to 4, odd ones included: reordering has no
            // chroma blocks and does not round sizes down.
            const int width = 1 + int(random() % 130), height = 1 + int(random() % 4);
            VpTestPicture source(from, width, height, int(random() % 9));
            VpTestPicture expected(to, width, height);
            source.FillRandom(round);
            for (int row = 0; row < height; ++row) {
                for (int column = 0; column < width; ++column) {
                    for (const char letter : {'R', 'G', 'B'}) {
                        Sample(expected, row, column, letter) = Sample(source, row, column, letter);
                    }
                }
            }
            for (const uint32_t features : FeatureWords()) {
                VpTestPicture reordered(to, width, height, round % 5);
                // Filled first, so that a byte left unwritten does not pass for the content of a
                // new picture.
                reordered.FillPixels(77);
                kivvp::ReorderRgb(source.Descriptor(), reordered.Descriptor(), features);
                ASSERT_TRUE(reordered == expected && reordered.PaddingSurvived())
                    << std::hex << from << " to " << to << std::dec << ", " << width << " x " << height
                    << ", features " << features;
            }
        }
    }
}

TEST(ColorSpace, PlanesOfRgbHaveStridesOfTheirOwn) {
    VpTestPicture source(kVpI420, 36, 4, 2), expected(kVpRGBPlanar, 36, 4), expectedPixels(kVpRGB24, 36, 4);
    source.FillRandom(5);
    ASSERT_EQ(Convert(KivCPUFeatureDetect(), source, expected), 0);
    // Packing the planes into RGB24 gives one picture that can be compared, however the three
    // planes were laid out.
    kivvp::ReorderRgb(expected.Descriptor(), expectedPixels.Descriptor());

    // Without one a plane has the first one's.
    for (const bool own : {true, false}) {
        // The strides differ only when own is set: 37, 44 and 39 bytes. Otherwise all three planes
        // have 37, and the descriptor says so only for the first.
        VpTestPicture planes[] = {
            {kVpPlane8, 36, 4, 1}, {kVpPlane8, 36, 4, own ? 8 : 1}, {kVpPlane8, 36, 4, own ? 3 : 1}};
        VpPicture from = source.Descriptor(), to = expected.Descriptor();
        for (int i = 0; i < 3; ++i) {
            to.plane[i] = planes[i][0].bytes.data();
            to.stride[i] = own || i == 0 ? planes[i][0].stride : 0;
        }
        ASSERT_EQ(kivvp::CreateStrategy(kVpConvertColor, KivCPUFeatureDetect())->Process(0, &from, &to), 0);
        VpTestPicture pixels(kVpRGB24, 36, 4);
        kivvp::ReorderRgb(to, pixels.Descriptor());
        EXPECT_TRUE(pixels == expectedPixels);
    }
}

TEST(ColorSpace, OneStrideServesBothChromaPlanes) {
    VpTestPicture source(kVpI420 | kVpBottomUp, 36, 6), expected(kVpYV12, 36, 6), converted(kVpYV12, 36, 6);
    source.FillRandom(5);
    ASSERT_EQ(Convert(KivCPUFeatureDetect(), source, expected), 0);
    VpPicture from = source.Descriptor(), to = converted.Descriptor();
    // A stride of 0 for the third plane means that the second one's applies. The source is
    // bottom-up, so both chroma planes are also read in reversed row order with it.
    from.stride[2] = to.stride[2] = 0;
    ASSERT_EQ(kivvp::CreateStrategy(kVpConvertColor, KivCPUFeatureDetect())->Process(0, &from, &to), 0);
    EXPECT_TRUE(converted == expected);
}

TEST(ColorSpace, KnownColors) {
    struct Color {
        std::initializer_list<uint8_t> rgb;
        std::initializer_list<uint8_t> yuv;
        // What the way back yields. Both directions cut off fractions, so white returns as 253 and
        // pure red as 254.
        std::initializer_list<uint8_t> back;
    };
    // For red, luma is (66 * 255 + 128) / 256 + 16 = 82 and U is (131584 - 38 * 1020) / 1024 = 90.
    // These numbers check the strategy without the help of Read and Write.
    const Color kColors[] = {{{255, 255, 255}, {235, 128, 128}, {253, 253, 253}},
                             {{0, 0, 0}, {16, 128, 128}, {0, 0, 0}},
                             {{255, 0, 0}, {82, 90, 240}, {254, 0, 0}},
                             {{0, 255, 0}, {144, 54, 34}, {0, 253, 0}},
                             {{0, 0, 255}, {41, 240, 110}, {0, 0, 254}}};
    for (uint32_t features : FeatureWords()) {
        for (const Color& color : kColors) {
            VpTestPicture rgb = Flat(kVpRGB24, color.rgb);
            VpTestPicture yuv(kVpI420, 34, 2);
            ASSERT_EQ(Convert(features, rgb, yuv), 0);
            EXPECT_TRUE(yuv == Flat(kVpI420, color.yuv));
            ASSERT_EQ(Convert(features, yuv, rgb), 0);
            EXPECT_TRUE(rgb == Flat(kVpRGB24, color.back));
        }
    }
}

TEST(ColorSpace, OtherPairsAreRefusedUntouched) {
    constexpr uint32_t kCodes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 20, 21, 22, 23, 24, 26, 29, 30, 31, 32, 1000};
    for (uint32_t source : kCodes) {
        for (uint32_t target : kCodes) {
            bool supported = false;
            ForEachPair(
                [&](uint32_t from, uint32_t to, const Pairs&) { supported |= from == source && to == target; });
            if (supported) continue;
            VpTestPicture pixels(kVpI420, 8, 2);
            pixels.FillPixels(77);
            const VpTestPicture before = pixels;
            VpPicture from = pixels.Descriptor();
            // Both descriptors share the same pixels and differ only in the format code, so a
            // write through either would show up in the comparison.
            VpPicture to = from;
            from.format = source;
            to.format = target;
            EXPECT_EQ(kivvp::CreateStrategy(kVpConvertColor, KivCPUFeatureDetect())->Process(0, &from, &to), -4)
                << source << " to " << target;
            EXPECT_TRUE(pixels == before) << source << " to " << target;
        }
    }
}

TEST(ColorSpace, DescriptorComesBackEvenAndFromOthersToYV12Exchanged) {
    for (uint32_t format : {kVpI420, kVpNV12}) {
        VpTestPicture source(format, 9, 5);
        VpTestPicture target(kVpYV12, 9, 5);
        VpPicture from = source.Descriptor();
        VpPicture to = target.Descriptor();
        ASSERT_EQ(kivvp::CreateStrategy(kVpConvertColor, 0)->Process(0, &from, &to), 0);
        // Process changes the caller's target descriptor: 9 by 5 comes back as 8 by 4. Whoever
        // uses the descriptor again gets the even size.
        EXPECT_EQ(to.width, 8);
        EXPECT_EQ(to.height, 4);
        // From I420 the chroma pointers stay as they were, from NV12 they come back exchanged.
        // Code that reads the planes through the descriptor afterwards has to expect this.
        EXPECT_EQ(to.plane[1], target[format == kVpI420 ? 1 : 2].bytes.data());
        EXPECT_EQ(to.plane[2], target[format == kVpI420 ? 2 : 1].bytes.data());
    }
}

TEST(ColorSpace, SmallerPictureGetsABlackMargin) {
    VpTestPicture small(kVpNV12, 33, 5);
    small.FillPixels(200);
    VpTestPicture large(kVpI420, 40, 8, 5);
    large.FillPixels(77);
    ASSERT_EQ(Convert(KivCPUFeatureDetect(), small, large), 0);
    for (int plane : {0, 1, 2}) {
        const int half = plane ? 2 : 1;
        for (int row = 0; row < 8 / half; ++row) {
            for (int column = 0; column < 40 / half; ++column) {
                // The source of 33 by 5 counts as 32 by 4. Beyond that the target becomes 0 in
                // luma and 128 in chroma.
                const bool covered = row < 4 / half && column < 32 / half;
                ASSERT_EQ(large[plane].At(row, column), covered ? 200
                                                        : plane ? 128
                                                                : 0)
                    << plane << row << column;
            }
        }
    }
    EXPECT_TRUE(large.PaddingSurvived());

    VpTestPicture bottomUp(kVpI420 | kVpBottomUp, 40, 8);
    bottomUp.FillPixels(77);
    ASSERT_EQ(Convert(KivCPUFeatureDetect(), small, bottomUp), 0);
    // A bottom-up target gets no margin; its last pixel keeps the old value.
    EXPECT_EQ(bottomUp[0].At(7, 39), 77);

    EXPECT_EQ(Convert(KivCPUFeatureDetect(), large, small), -2);
    // Width 1 rounds down to 0. That counts as success, and the target stays untouched, without
    // even a margin.
    VpTestPicture narrow(kVpNV12, 1, 5);
    VpTestPicture sameSize(kVpI420, 1, 5);
    sameSize.FillPixels(77);
    EXPECT_EQ(Convert(KivCPUFeatureDetect(), narrow, sameSize), 0);
    EXPECT_EQ(sameSize[0].At(0, 0), 77);
}

TEST(ColorSpace, AngleHoldsForOneConversion) {
    // A square picture, so that the same target descriptor fits both a straight and a quarter
    // turned conversion.
    VpTestPicture source(kVpI420, 8, 8);
    source.FillByPosition();
    VpTestPicture target(kVpI420, 8, 8);
    auto processor = kivvp::CreateStrategy(kVpConvertColor, KivCPUFeatureDetect());
    VpPicture from = source.Descriptor();
    VpPicture to = target.Descriptor();
    auto convertAt = [&](uint32_t angle) {
        EXPECT_EQ(processor->SetParam(0, &angle), 0);
        // Wipes the previous result, so that a call that writes nothing cannot pass by leaving an
        // earlier picture in place.
        target.FillPixels(77);
        return processor->Process(0, &from, &to);
    };
    EXPECT_EQ(convertAt(90), 0);
    EXPECT_FALSE(target == source);
    // No SetParam before this call: the 90 degrees were used up by the conversion above, and this
    // one is straight.
    EXPECT_EQ(processor->Process(0, &from, &to), 0);
    EXPECT_TRUE(target == source);

    // An angle that is no multiple of 90 is accepted by both calls, yet nothing is written.
    EXPECT_EQ(convertAt(45), 0);
    EXPECT_EQ(target[0].bytes, std::vector<uint8_t>(64, 77));

    // Also after a conversion that failed.
    to.format = kVpPlane8;
    EXPECT_EQ(convertAt(90), -4);
    to.format = kVpI420;
    // Had the refused call kept its angle, this picture would come out turned.
    EXPECT_EQ(processor->Process(0, &from, &to), 0);
    EXPECT_TRUE(target == source);
    EXPECT_EQ(processor->SetParam(0, nullptr), -2);
}

TEST(ColorSpace, PlanesFollowTheFirstWhereNoneAreGiven) {
    VpTestPicture source(kVpI420, 36, 4, 2);
    source.FillRandom(5);
    for (uint32_t format : {kVpNV12, kVpNV21, kVpRGBPlanar}) {
        VpTestPicture separate(format, 36, 4);
        // The reference run uses separate planes. Their bytes, joined in order, are what one
        // continuous buffer must hold; for NV12 that is 144 bytes of luma and 72 of chroma.
        ASSERT_EQ(Convert(KivCPUFeatureDetect(), source, separate), 0);
        std::vector<uint8_t> expected;
        for (size_t i = 0; i < separate.PlaneCount(); ++i) {
            expected.insert(expected.end(), separate[i].bytes.begin(), separate[i].bytes.end());
        }
        std::vector<uint8_t> buffer(expected.size());
        VpPicture from = source.Descriptor();
        VpPicture to = separate.Descriptor();
        to.plane[0] = buffer.data();
        // The strides stay in the descriptor and only the pointers are cleared, so the positions
        // of the later planes must be worked out from the first.
        to.plane[1] = to.plane[2] = nullptr;
        ASSERT_EQ(kivvp::CreateStrategy(kVpConvertColor, KivCPUFeatureDetect())->Process(0, &from, &to), 0);
        EXPECT_EQ(buffer, expected) << format;
    }
}

TEST(ColorSpace, MissingPlanesAreRefused) {
    struct Missing {
        uint32_t source;
        uint32_t target;
        std::vector<int> sourcePlanes;
        std::vector<int> targetPlanes;
    };
    // The numbers are the planes whose absence must give -2, tried one at a time. RGB24 to NV12 is
    // strict about its target's chroma, while the test above lets I420 to NV12 go without those
    // pointers.
    const Missing kCases[] = {{kVpI420, kVpI420, {0, 1, 2}, {0, 1, 2}}, {kVpYV12, kVpBGRA32, {0, 1, 2}, {0}},
                              {kVpBGRA32, kVpI420, {0}, {0, 1, 2}},     {kVpNV12, kVpI420, {0, 1}, {0, 1, 2}},
                              {kVpSemiPlanar, kVpI420, {0, 1, 2}, {0}}, {kVpNV12, kVpNV21, {0, 1}, {0, 1}},
                              {kVpRGB24, kVpNV12, {0}, {0, 1, 2}}};
    for (const Missing& test : kCases) {
        VpTestPicture source(test.source, 8, 4);
        VpTestPicture target(test.target, 8, 4);
        // A plane number of -1 leaves that picture complete.
        auto convertWithout = [&](int sourcePlane, int targetPlane) {
            VpPicture from = source.Descriptor();
            VpPicture to = target.Descriptor();
            if (sourcePlane >= 0) from.plane[sourcePlane] = nullptr;
            if (targetPlane >= 0) to.plane[targetPlane] = nullptr;
            return kivvp::CreateStrategy(kVpConvertColor, 0)->Process(0, &from, &to);
        };
        for (int plane : test.sourcePlanes) EXPECT_EQ(convertWithout(plane, -1), -2) << test.source;
        for (int plane : test.targetPlanes) EXPECT_EQ(convertWithout(-1, plane), -2) << test.target;
    }
}
