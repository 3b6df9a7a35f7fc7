#include <filesystem>
#include <fstream>
#include <iterator>

#include "MetadataTargets.h"
#include "MetadataTestData.h"

namespace {

struct Corpus {
    const char* name;
    void (*target)(std::span<const uint8_t>);
};

class CorpusTest : public testing::TestWithParam<Corpus> {};

}  // namespace

INSTANTIATE_TEST_SUITE_P(Fuzz, CorpusTest,
                         testing::Values(Corpus{"ParseSEIFuzz", KivFuzz::ParseSEI},
                                         Corpus{"ParseMetadataOBUFuzz", KivFuzz::ParseMetadataOBU},
                                         Corpus{"DecodeMetaInfoFuzz", KivFuzz::DecodeMetaInfo},
                                         Corpus{"DecodeImmersiveRecordFuzz", KivFuzz::DecodeImmersiveRecord},
                                         Corpus{"DecodeJbig2Fuzz", KivFuzz::DecodeJbig2}),
                         [](const auto& info) { return info.param.name; });

TEST_P(CorpusTest, Replays) {
    const auto folder = std::filesystem::path(KIV_TEST_DATA "/../../fuzz/corpus") / GetParam().name;
    size_t count = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        std::ifstream file(entry.path(), std::ios::binary);
        const ByteVector input{std::istreambuf_iterator<char>(file), {}};
        GetParam().target(input);
        ++count;
    }
    EXPECT_GT(count, 0u);
}
