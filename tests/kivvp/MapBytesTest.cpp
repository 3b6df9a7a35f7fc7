/*
 * Replaces bytes through a random table, both in place and from one buffer to another, and
 * compares whole buffers, including the gap behind each row. The generator has a fixed seed, so
 * each run sees the same data.
 */
#include "MapBytes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "FeatureWords.h"

namespace {

TEST(MapBytes, GivesWhatTheTableSaysAndLeavesTheGaps) {
    constexpr int kStride = 300, kRows = 3;
    std::minstd_rand random;
    const auto byte = [&] { return static_cast<uint8_t>(random() >> 8); };
    kivvp::ByteTable table;
    std::vector<uint8_t> source(kStride * kRows);
    // Widths just below, at and above 32 bytes exercise the remainders around a vector.
    for (const int width : {1, 31, 32, 33, 256, 299}) {
        std::ranges::generate(table, byte);
        std::ranges::generate(source, byte);
        // From a width of 256 on, the first row looks up every entry of the table.
        for (int i = 0; i < std::min(width, 256); ++i) source[i] = static_cast<uint8_t>(i);
        std::vector<uint8_t> expected = source;
        for (int i = 0; i < kStride * kRows; ++i) {
            if (i % kStride < width) expected[i] = table[source[i]];
        }
        for (const uint32_t features : FeatureWords()) {
            // Both start as the source, so a write into a gap shows as a difference.
            std::vector<uint8_t> mapped = source, copy = source;
            const kivvp::BytePlane in_place{mapped.data(), kStride};
            kivvp::MapBytes(in_place, in_place, width, kRows, table, features);
            EXPECT_EQ(mapped, expected) << width << ", features " << std::hex << features;
            kivvp::MapBytes({source.data(), kStride}, {copy.data(), kStride}, width, kRows, table, features);
            EXPECT_EQ(copy, expected) << width << ", features " << std::hex << features;
        }
    }
}

}  // namespace
