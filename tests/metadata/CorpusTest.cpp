/*
 * Replays stored inputs through the fuzz targets as ordinary tests, one for each entry of the
 * table.
 */
#include <gtest/gtest.h>

#include "MetadataTargets.h"
#include "ReplayCorpus.h"

namespace {

struct Corpus {
    const char* name;
    void (*target)(std::span<const uint8_t>);
};

class CorpusTest : public testing::TestWithParam<Corpus> {};

}  // namespace

// The name both selects the corpus and becomes the test's name, so it must be unique and made of
// letters, digits or underscores.
INSTANTIATE_TEST_SUITE_P(Fuzz, CorpusTest,
                         testing::Values(Corpus{"ParseSEIFuzz", KivFuzz::ParseSEI},
                                         Corpus{"ParseMetadataOBUFuzz", KivFuzz::ParseMetadataOBU},
                                         Corpus{"DecodeMetaInfoFuzz", KivFuzz::DecodeMetaInfo},
                                         Corpus{"DecodeImmersiveRecordFuzz", KivFuzz::DecodeImmersiveRecord},
                                         Corpus{"DecodeJbig2Fuzz", KivFuzz::DecodeJbig2}),
                         [](const auto& info) { return info.param.name; });

TEST_P(CorpusTest, Replays) {
    // A result of 0 fails, so an empty corpus can't pass unnoticed.
    EXPECT_GT(KivFuzz::ReplayCorpus(GetParam().name, [](auto input, auto&&) { GetParam().target(input); }), 0u);
}
