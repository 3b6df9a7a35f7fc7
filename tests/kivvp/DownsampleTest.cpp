/*
 * Compares the scaler, byte for byte, with a plain model of its arithmetic that works on one
 * sample at a time. Expected picks the method for each plane: a 2x2 box for exact halves, a copy
 * for equal sizes of subsampled formats, and otherwise Bilinear, whose formula depends on the kind
 * of plane. The model must round and truncate exactly as the kernels do, because no tolerance is
 * allowed. Where sampling starts depends on the zero-phase parameter and on the instruction set,
 * so the tests pass that to the model as a Phase.
 */
#include <gtest/gtest.h>

#include "FeatureWords.h"
#include "IStrategy.h"
#include "VpTestPicture.h"

namespace {

using kivvp::CreateStrategy;
using Plane = VpTestPicture::Plane;

// The step is a float quotient cut down to fixed point, and an exact integer division could differ
// in the last unit. From 4 to 3 samples with 16 bits it is 1.3333334 * 65536, cut to 87381.
uint32_t Step(int source, int destination, int fractionBits) {
    return uint32_t(float(source) / float(destination) * float(1 << fractionBits));
}

enum Kind { Luma, Chroma, Pairs };

// The bilinear arithmetic, sample by sample.
uint8_t Bilinear(const Plane& source, int width, int height, int row, int column, Kind kind, bool halfPhase) {
    const int components = kind == Pairs ? 2 : 1;
    const int component = column % components;
    const int bits = kind == Luma ? 16 : 15;
    // Positions are fixed-point numbers: 16 fraction bits across a luma row, 15 everywhere else.
    // Half phase starts half a source sample in. Both widths are in bytes, which leaves the ratio
    // right for pairs too.
    const uint64_t x =
        (halfPhase ? 1u << (bits - 1) : 0) + uint64_t(column / components) * Step(source.rowBytes, width, bits);
    const uint64_t y = (halfPhase ? 1u << 14 : 0) + uint64_t(row) * Step(source.rows, height, 15);
    const int lastColumn = source.rowBytes / components - 1;
    const int lastRow = source.rows - 1;
    const int xi = std::min(int(x >> bits), lastColumn);
    const int yi = std::min(int(y >> 15), lastRow);
    auto at = [&](int r, int c) {
        return uint64_t(source.At(std::min(r, lastRow), std::min(c, lastColumn) * components + component));
    };
    // Some samples are taken from the nearest position without blending: the last chroma pair of a
    // row and, with half phase, the whole last row and last column.
    const bool lastPair = kind == Pairs && column / components == width / components - 1;
    if (lastPair || (halfPhase && (row == height - 1 || column == width - 1))) return uint8_t(at(yi, xi));

    const uint64_t xf = x & ((1 << bits) - 1);
    const uint64_t yf = y & 0x7FFF;
    const uint64_t a = at(yi, xi), b = at(yi, xi + 1), c = at(yi + 1, xi), d = at(yi + 1, xi + 1);
    // Each luma weight is cut to an integer before it is multiplied, so this isn't interchangeable
    // with the chroma formula below. The weights add up to slightly less than 32768, and the
    // rounding makes up for it: a flat 255 at xf = yf = 0 gives 32766 * 255 >> 14 = 509, then (509
    // + 1) >> 1 = 255.
    if (kind == Luma) {
        const uint64_t sum = ((65535 - xf) * (32767 - yf) >> 16) * a + (xf * (32767 - yf) >> 16) * b +
                             ((65535 - xf) * yf >> 16) * c + (xf * yf >> 16) * d;
        return uint8_t(((sum >> 14) + 1) >> 1);
    }
    // Chroma keeps full precision and rounds once, at the end. The sum needs 64 bits: 32767 *
    // 32767 * 255 is far beyond 32.
    return uint8_t(
        ((32767 - xf) * (a * (32767 - yf) + c * yf) + xf * (b * (32767 - yf) + d * yf) + (1 << 29)) >> 30);
}

uint8_t Average(int a, int b) {
    return uint8_t((a + b + 1) >> 1);
}

// Averages each row's two samples first, then the two results, rounding up both times. The order
// matters: 0, 1 above 2, 1 gives 1 and 2, then 2, whereas going down the columns first would give
// 1. For pairs, column 3 reads bytes 5 and 7, the second components of source pairs 2 and 3.
uint8_t Box(const Plane& source, int row, int column, Kind kind) {
    const int next = kind == Pairs ? 2 : 1;
    const int at = kind == Pairs ? column / 2 * 4 + column % 2 : column * 2;
    return Average(Average(source.At(2 * row, at), source.At(2 * row, at + next)),
                   Average(source.At(2 * row + 1, at), source.At(2 * row + 1, at + next)));
}

struct Phase {
    bool luma;
    bool chroma;
};

VpTestPicture Expected(const VpTestPicture& source, int width, int height, Phase halfPhase) {
    VpTestPicture expected(source.Format(), width, height);
    // Integer division makes 641x481 to 320x240 a half as well; the odd last column and row are
    // dropped.
    const bool half = source.Width() / 2 == width && source.Height() / 2 == height;
    // Only subsampled formats are copied at equal size. The others still go through Bilinear,
    // where half phase blends each sample with its neighbours.
    const bool same = source.Width() == width && source.Height() == height;
    const bool subsampled = source.Format() != kVpRGBPlanar && source.Format() != kVpPlane8;
    for (size_t i = 0; i < expected.PlaneCount(); ++i) {
        // The planes of planar RGB all follow the luma formula.
        const Kind kind = i == 0 || !subsampled ? Luma : source.PlaneCount() == 2 ? Pairs : Chroma;
        Plane& plane = expected[i];
        for (int row = 0; row < plane.rows; ++row) {
            for (int column = 0; column < plane.rowBytes; ++column) {
                plane.At(row, column) = half ? Box(source[i], row, column, kind)
                                        : same && subsampled
                                            ? source[i].At(row, column)
                                            : Bilinear(source[i], plane.rowBytes, plane.rows, row, column, kind,
                                                       kind == Luma     ? halfPhase.luma
                                                       : kind == Chroma ? halfPhase.chroma
                                                                        : false);
            }
        }
    }
    return expected;
}

TEST(Downsample, EveryFormatAndRatioOnEveryInstructionSet) {
    struct Sizes {
        int width, height, newWidth, newHeight;
    };
    // Halves, copies, ratios up to and beyond each reach of the vector kernels, enlargements, tiny pictures.
    const Sizes sizes[] = {{64, 36, 32, 18},   {132, 46, 66, 23}, {66, 50, 66, 50}, {96, 54, 64, 36},
                           {200, 90, 98, 40},  {300, 70, 88, 22}, {420, 60, 50, 8}, {900, 40, 44, 4},
                           {112, 20, 224, 40}, {40, 30, 100, 74}, {14, 10, 34, 26}, {34, 34, 6, 6},
                           {4, 4, 2, 2},       {6, 2, 4, 2},      {100, 40, 96, 2}};
    for (const uint32_t features : FeatureWords()) {
        const auto scaler = CreateStrategy(kVpDownsample, features);
        for (uint8_t zeroPhase : {0, 1}) {
            ASSERT_EQ(scaler->SetParam(0, &zeroPhase), 0);
            // Half phase takes SSSE3 for luma and SSE4.1 for chroma; below that, sampling starts
            // at zero whatever the parameter says.
            const Phase halfPhase{!zeroPhase && features & kCpuSSSE3, !zeroPhase && features & kCpuSSE41};
            for (const uint32_t format : {kVpI420, kVpYV12, kVpNV12, kVpNV21, kVpRGBPlanar, kVpPlane8}) {
                for (const Sizes& s : sizes) {
                    VpTestPicture source(format, s.width, s.height, s.height % 7);
                    VpTestPicture scaled(format, s.newWidth, s.newHeight, s.width % 5);
                    source.FillRandom(s.width);
                    VpPicture from = source.Descriptor(), to = scaled.Descriptor();
                    ASSERT_EQ(scaler->Process(0, &from, &to), 0);
                    ASSERT_TRUE(scaled == Expected(source, s.newWidth, s.newHeight, halfPhase) &&
                                scaled.PaddingSurvived())
                        << "format " << format << ", " << s.width << "x" << s.height << " to " << s.newWidth
                        << "x" << s.newHeight << ", features " << std::hex << features << ", zero phase "
                        << int(zeroPhase);
                }
            }
        }
    }
}

TEST(Downsample, OddSizes) {
    // No parameter is set here, so the test also fixes the default, which is half phase. The
    // phases passed to Expected presume a machine with SSSE3 and SSE4.1.
    const auto scaler = CreateStrategy(kVpDownsample, KivCPUFeatureDetect());
    for (const auto& [width, height] : {std::pair(320, 240), std::pair(641, 481), std::pair(427, 321)}) {
        VpTestPicture source(kVpI420, 641, 481), scaled(kVpI420, width, height);
        source.FillRandom(width);
        VpPicture from = source.Descriptor(), to = scaled.Descriptor();
        ASSERT_EQ(scaler->Process(0, &from, &to), 0);
        EXPECT_TRUE(scaled == Expected(source, width, height, {true, true})) << width;
    }

    // Too narrow for chroma.
    std::vector<uint8_t> narrow(3);
    VpTestPicture wide(kVpI420, 10, 10);
    wide.FillPixels(50);
    VpPicture ten = wide.Descriptor();
    // A width of 1 halves to no chroma column at all. The three planes share one buffer of 3
    // bytes, just enough for the luma.
    VpPicture one{{narrow.data(), narrow.data(), narrow.data()}, 8, {1, 1, 1}, 0, 0, 1, 3, kVpI420};
    ASSERT_EQ(scaler->Process(0, &ten, &one), 0);
    EXPECT_EQ(narrow, std::vector<uint8_t>(3, 50));

    // Nor has an odd last column of interleaved chroma a pair.
    for (const auto& [width, newWidth] : {std::pair(6, 3), std::pair(7, 3), std::pair(3, 5), std::pair(5, 9),
                                          std::pair(641, 320), std::pair(427, 201)}) {
        VpTestPicture source(kVpNV12, width, 4, 1), scaled(kVpNV12, newWidth, 2, 1);
        source.FillRandom(width);
        VpPicture from = source.Descriptor(), to = scaled.Descriptor();
        ASSERT_EQ(scaler->Process(0, &from, &to), 0);
        EXPECT_TRUE(scaled == Expected(source, newWidth, 2, {true, true}) && scaled.PaddingSurvived()) << width;
    }
}

TEST(Downsample, WorkedExample) {
    const auto scaler = CreateStrategy(kVpDownsample, KivCPUFeatureDetect());
    auto scale = [&](uint8_t zeroPhase) {
        uint8_t source[] = {0, 100, 200, 255, 9, 9, 9, 9};
        std::vector<uint8_t> out(3);
        VpPicture from{{source}, 8, {4}, 0, 0, 4, 2, kVpPlane8};
        VpPicture to{{out.data()}, 8, {3}, 0, 0, 3, 1, kVpPlane8};
        EXPECT_EQ(scaler->SetParam(0, &zeroPhase), 0);
        EXPECT_EQ(scaler->Process(0, &from, &to), 0);
        return out;
    };
    // The step is 87381. Column 1 lies at 87381, which is sample 1 and a fraction of 21845: (21844
    // * 100 + 10922 * 200) >> 14 = 266, rounded to 133. Column 2 blends 200 and 255 into 237. The
    // row fraction is 0, so the 9s below count for nothing.
    EXPECT_EQ(scale(1), (std::vector<uint8_t>{0, 133, 237}));
    // Half phase starts at 32768, so the positions 32768, 120149 and 207530 fall in samples 0, 1
    // and 3. The only row is also the last one, hence no blending.
    EXPECT_EQ(scale(0), (std::vector<uint8_t>{0, 100, 255}));
}

TEST(Downsample, RefusesMissingPlanesAndParameters) {
    const auto scaler = CreateStrategy(kVpDownsample, KivCPUFeatureDetect());
    VpTestPicture source(kVpI420, 16, 16), scaled(kVpI420, 12, 12);
    VpPicture from = source.Descriptor(), to = scaled.Descriptor(), empty{};
    EXPECT_EQ(scaler->Process(0, &empty, &empty), -2);
    // Two planes out of three aren't enough for I420.
    to.plane[2] = nullptr;
    EXPECT_EQ(scaler->Process(0, &from, &to), -2);
    EXPECT_EQ(scaler->SetParam(0, nullptr), -2);
}

}  // namespace
