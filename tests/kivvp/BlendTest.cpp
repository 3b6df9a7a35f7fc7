/*
 * Checks the alpha blend strategy against a plain model that works sample by sample. The tests
 * fill pictures with seeded noise, let Laid compute the expected picture with Mixed, then call
 * SetParam and Process in that order and compare whole pictures. The size of the map decides where
 * the result goes: a map as large as the destination changes the source, a smaller region changes
 * the destination. The picture that is not the target is compared with a copy taken beforehand.
 * The last test fixes the return codes.
 */
#include <gtest/gtest.h>

#include "FeatureWords.h"
#include "IStrategy.h"
#include "VpTestPicture.h"

namespace {

using kivvp::CreateStrategy;

// The weights add up to 256, so the shift divides exactly by their sum. Opacity 0 keeps the
// destination, but 255 falls short of the full source: 255 over 0 gives 255 * 255 >> 8 = 254.
uint8_t Mixed(int source, int destination, int opacity) {
    return uint8_t((destination * (256 - opacity) + source * opacity) >> 8);
}

// Given in luma pixels of the destination; Laid halves it for chroma planes.
struct Region {
    int left, top, width, height;
};

// The source laid over `destination` in that region.
VpTestPicture Laid(const VpTestPicture& source, VpTestPicture destination, const VpTestPicture& map,
                   Region region) {
    const int size = source.PlaneCount() == 1 ? 4 : 1;
    for (size_t i = 0; i < source.PlaneCount(); ++i) {
        // Every plane after the first has half the rows and columns, rounded down. A region one
        // row high therefore has no chroma row, and a left edge of 5 starts at chroma sample 2.
        const int shift = i > 0;
        for (int row = 0; row < region.height >> shift; ++row) {
            for (int column = 0; column < (region.width >> shift) * size; ++column) {
                uint8_t& sample =
                    destination[i].At((region.top >> shift) + row, (region.left >> shift) * size + column);
                // A chroma sample takes the opacity of the top left pixel of its block, without
                // averaging: chroma column 3 reads map column 6. In packed pixels column / size
                // gives all four bytes, the alpha byte too, the same opacity.
                sample =
                    Mixed(source[i].At(row, column), sample, map[0].At(row << shift, column / size << shift));
            }
        }
    }
    return destination;
}

// The result points into the map's own bytes, so the map has to live until Process has returned.
AlphaBlendParam ParamFor(VpTestPicture& map, uint32_t left, uint32_t top) {
    return {map[0].bytes.data(), uint32_t(map.Width()), uint32_t(map.Height()), left, top};
}

TEST(Blend, WholeFrameReplacesTheSource) {
    for (const uint32_t features : FeatureWords()) {
        const auto blend = CreateStrategy(kVpAlphaBlend, features);
        for (const uint32_t format : {kVpI420, kVpYV12, kVpRGBA32, kVpBGRA32, kVpABGR32, kVpARGB32}) {
            for (const auto& [width, height] : {std::pair(64, 32), std::pair(151, 33), std::pair(5, 3)}) {
                VpTestPicture source(format, width, height), destination(format, width, height);
                VpTestPicture map(kVpPlane8, width, height);
                source.FillRandom(1);
                destination.FillRandom(2);
                map.FillRandom(3);
                const VpTestPicture expected = Laid(source, destination, map, {0, 0, width, height});
                const VpTestPicture before = destination;
                // The position 7, 9 must have no effect here: the expected region starts at 0, 0
                // because the map covers the whole frame.
                AlphaBlendParam param = ParamFor(map, 7, 9);
                ASSERT_EQ(blend->SetParam(0, &param), 0);
                VpPicture from = source.Descriptor(), to = destination.Descriptor();
                ASSERT_EQ(blend->Process(0, &from, &to), 0);
                EXPECT_TRUE(source == expected && destination == before)
                    << "format " << format << ", width " << width << ", features " << std::hex << features;
            }
        }
    }
}

TEST(Blend, RegionIsWrittenIntoTheDestination) {
    struct Case {
        int width, height, mapWidth, mapHeight, left, top;
        Region written;
    };
    // What is written is the smaller of source and map, cut at the edges of the 64 by 36
    // destination. From 50, 30 that leaves 64 - 50 = 14 columns and 36 - 30 = 6 rows.
    const Case cases[] = {
        {20, 10, 20, 10, 6, 4, {6, 4, 20, 10}},
        {20, 10, 20, 10, 50, 30, {50, 30, 14, 6}},  // clipped at both edges
        {20, 10, 12, 6, 6, 4, {6, 4, 12, 6}},       // a map below the source
        {20, 10, 40, 20, 5, 3, {5, 3, 20, 10}},     // odd position, map above the source
        {20, 10, 20, 10, 6, 35, {6, 35, 20, 1}},    // luma alone
    };
    for (const uint32_t features : FeatureWords()) {
        const auto blend = CreateStrategy(kVpAlphaBlend, features);
        for (const uint32_t format : {kVpI420, kVpBGRA32}) {
            for (const Case& c : cases) {
                VpTestPicture source(format, c.width, c.height), destination(format, 64, 36);
                VpTestPicture map(kVpPlane8, c.mapWidth, c.mapHeight);
                source.FillRandom(1);
                destination.FillRandom(2);
                map.FillRandom(3);
                const VpTestPicture expected = Laid(source, destination, map, c.written);
                const VpTestPicture before = source;
                AlphaBlendParam param = ParamFor(map, c.left, c.top);
                ASSERT_EQ(blend->SetParam(0, &param), 0);
                VpPicture from = source.Descriptor(), to = destination.Descriptor();
                ASSERT_EQ(blend->Process(0, &from, &to), 0);
                EXPECT_TRUE(destination == expected && source == before)
                    << "format " << format << " at " << c.left << "," << c.top;
            }
        }
    }
}

// 641 pixels make 320 chroma samples, whatever the row.
TEST(Blend, OddWidthStaysInTheChromaPlane) {
    const auto blend = CreateStrategy(kVpAlphaBlend, KivCPUFeatureDetect());
    VpTestPicture source(kVpI420, 20, 480), destination(kVpI420, 641, 480), map(kVpPlane8, 20, 480);
    source.FillPixels(90);
    map.FillPixels(128);
    // Chroma starts at 621 >> 1 = 310 and is 10 samples wide, so it ends at sample 319, the last
    // of its row. Rounding the start up would run into the next row.
    const VpTestPicture expected = Laid(source, destination, map, {621, 0, 20, 480});
    AlphaBlendParam param = ParamFor(map, 621, 0);
    ASSERT_EQ(blend->SetParam(0, &param), 0);
    VpPicture from = source.Descriptor(), to = destination.Descriptor();
    ASSERT_EQ(blend->Process(0, &from, &to), 0);
    EXPECT_TRUE(destination == expected);
}

TEST(Blend, Refusals) {
    const auto blend = CreateStrategy(kVpAlphaBlend, 0);
    VpTestPicture source(kVpI420, 16, 8), destination(kVpI420, 64, 36), map(kVpPlane8, 16, 8);
    VpTestPicture wholeMap(kVpPlane8, 64, 36);
    auto process = [&](AlphaBlendParam param, uint32_t format) {
        EXPECT_EQ(blend->SetParam(0, &param), 0);
        VpPicture from = source.Descriptor(), to = destination.Descriptor();
        from.format = to.format = format;
        return blend->Process(0, &from, &to);
    };
    EXPECT_EQ(process({nullptr, 16, 8, 0, 0}, kVpI420), -2);
    EXPECT_EQ(process(ParamFor(map, 64, 0), kVpI420), -2);
    // The position is judged before the format: NV12 alone gives -4, but with a top edge just
    // below the picture the answer is -2.
    EXPECT_EQ(process(ParamFor(map, 0, 36), kVpNV12), -2);
    EXPECT_EQ(process(ParamFor(map, 0, 0), kVpNV12), -4);
    EXPECT_EQ(process(ParamFor(map, 0, 0), kVpRGB24), -4);
    EXPECT_EQ(process(ParamFor(wholeMap, 0, 0), kVpI420), -2) << "the source is smaller";
    EXPECT_EQ(blend->SetParam(0, nullptr), -2);
}

}  // namespace
