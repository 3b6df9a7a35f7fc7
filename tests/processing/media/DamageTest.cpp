/*
 * Feeds damaged media files to the image decoders and passes as long as they survive. A small film
 * or picture is written, then tried again for each byte position, once cut off there and once with
 * that byte inverted. Play uses both ways into a decoder: a file that is opened and asked for
 * samples, and bytes in memory that Process turns into one sample.
 */
#include <gtest/gtest.h>

#include "HostPools.h"
#include "KivImageDecoders.h"
#include "KivMFPlatform.h"
#include "KivTesting.h"
#include "MediaFiles.h"

using namespace torva;

namespace kivtest {
namespace {

struct DamageCase {
    const char* name;
    uint32_t image_type;
    bool media_library;
    Film film;
};

class DamageTest : public testing::TestWithParam<DamageCase> {
protected:
    // Whatever comes out has its place between pages that can't be touched.
    void Play(const std::vector<uint8_t>& bytes) {
        const auto [name, image_type, media_library, film] = GetParam();
        const auto pool = KivPtr<IKivVideoSampleAllocator>(new GuardedPool(1));
        KivPtr<IKivImageDecoder> decoder;
        ASSERT_EQ(CreateImageDecoder(decoder.Out(), image_type, media_library), ZEL_S_OK);
        const std::string path = WriteFile("damaged", bytes);
        // A damaged file may be refused, which is no failure, and the samples that do come aren't
        // looked at.
        if (decoder->SetData(path.data(), path.size(), 0) == ZEL_S_OK) {
            // At 40 ms a picture the fourth request, at 120 ms, lies past the end of a film of
            // three, so going back to the start is tried as well.
            for (int i = 0; i < 4; i++, KivTesting::AdvanceTime(40'000))
                KivAdopt(decoder->GetSample(pool.Get()));
        }
        KivPtr<IKivVideoSample> sample;
        const KivVideoFormat format{.video_type = zel::ZelBGRA32, .width = 32, .height = 32};
        ASSERT_EQ(pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        // Success and error both pass here, so the result is dropped.
        decoder->Process(image_type, bytes.data(), static_cast<int32_t>(bytes.size()), sample.Get());
    }

    KivTestScope scope;
};

TEST_P(DamageTest, EveryCutAndEveryFlippedByteIsSurvived) {
    KivTesting::SetTime(1'000'000);
    KivTesting::KeepLog(-1);
    ASSERT_EQ(KivMFInit(), ZEL_S_OK);
    const std::vector<uint8_t> whole = ReadFile(WriteFilm(GetParam().film));
    // Keeps the running time in bounds: two runs for each byte stay below 5000.
    ASSERT_LT(whole.size(), 2500u);
    for (size_t i = 0; i < whole.size(); ++i) {
        // A fatal assertion within Play leaves only Play, so without the wrapper the loop would go
        // on. The first cut, at 0, is an empty file.
        ASSERT_NO_FATAL_FAILURE(Play({whole.begin(), whole.begin() + i}));
        std::vector<uint8_t> damaged = whole;
        // Inverting all eight bits changes any byte; 0x00 becomes 0xFF.
        damaged[i] ^= 0xFF;
        ASSERT_NO_FATAL_FAILURE(Play(damaged));
    }
    KivMFUninit();
}

constexpr int kSide = 32;
INSTANTIATE_TEST_SUITE_P(
    Files, DamageTest,
    testing::Values(
        DamageCase{"LibraryFilm", 24, true, {.width = kSide, .height = kSide, .count = 3}},
        DamageCase{"LibraryAnimation",
                   23,
                   true,
                   {.encoder = "gif", .width = kSide, .height = kSide, .count = 3, .container = "gif"}},
        DamageCase{"LibraryPicture",
                   0,
                   true,
                   {.encoder = "png", .width = kSide, .height = kSide, .count = 1, .container = "image2pipe"}},
        DamageCase{"SystemFilm", 24, false, {.width = kSide, .height = kSide, .count = 3}},
        DamageCase{"SystemAnimation",
                   23,
                   false,
                   {.encoder = "gif", .width = kSide, .height = kSide, .count = 3, .container = "gif"}},
        DamageCase{"SystemPicture",
                   0,
                   false,
                   {.encoder = "png", .width = kSide, .height = kSide, .count = 1, .container = "image2pipe"}},
        DamageCase{"SystemPhoto",
                   0,
                   false,
                   {.encoder = "mjpeg", .width = kSide, .height = kSide, .count = 1, .container = "mjpeg"}}),
    [](const auto& test) { return test.param.name; });

}  // namespace
}  // namespace kivtest
