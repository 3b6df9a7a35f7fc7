#include <gtest/gtest.h>

#include "ColorPicture.h"
#include "KivImageDecoders.h"
#include "KivTesting.h"
#include "MediaFiles.h"

using namespace torva;

namespace kivtest {
namespace {

constexpr uint32_t kStill = 0;

class MediaLibraryTest : public testing::Test {
protected:
    MediaLibraryTest() { KivTesting::SetTime(1'000'000); }

    KivPtr<IKivImageDecoder> Make(uint32_t image_type) {
        KivPtr<IKivImageDecoder> decoder;
        EXPECT_EQ(CreateImageDecoder(decoder.Out(), image_type, true), ZEL_S_OK);
        return decoder;
    }
    KivPtr<IKivVideoSample> MakeSample(uint32_t width, uint32_t height) {
        KivPtr<IKivVideoSample> sample;
        const KivVideoFormat format{.video_type = zel::ZelBGRA32, .width = width, .height = height};
        EXPECT_EQ(pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        return sample;
    }

    KivTestScope scope;
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
};

TEST_F(MediaLibraryTest, DecodesAPictureIntoASampleOfAnySize) {
    const std::string path = WriteFilm(
        {.encoder = "png", .width = 101, .height = 75, .count = 1, .first = 0xA5, .container = "image2pipe"});
    const std::vector<uint8_t> bytes = ReadFile(path);
    const auto decoder = Make(kStill);
    for (const uint32_t width : {1280, 16}) {
        const auto sample = MakeSample(width, width * 3 / 4);
        ASSERT_EQ(decoder->Process(kStill, bytes.data(), bytes.size(), sample.Get()), ZEL_S_OK);
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        EXPECT_EQ(format.video_type, zel::ZelBGRA32);
        EXPECT_EQ(format.width, 101u);
        EXPECT_EQ(format.height, 75u);
        EXPECT_EQ(ReadNumber(sample.Get()), 0xA5);
        EXPECT_EQ(decoder->Process(kStill, path.data(), path.size(), sample.Get()), ZEL_S_OK);
        EXPECT_EQ(decoder->Process(kStill, "nothing", 7, sample.Get()), ZEL_E_FAIL);
        EXPECT_EQ(decoder->Process(kStill, bytes.data(), -1, sample.Get()), ZEL_E_INVALIDARG);
    }
    EXPECT_EQ(decoder->Process(kStill, bytes.data(), bytes.size(), nullptr), ZEL_E_INVALIDARG);
}

// Whoever shows a picture takes no notice of alpha.
TEST_F(MediaLibraryTest, ClearPicturesLieOnWhite) {
    const std::vector<uint8_t> bytes = ReadFile(
        WriteFilm({.encoder = "png", .count = 1, .first = 0x0F, .container = "image2pipe", .alpha = 51}));
    const auto sample = MakeSample(256, 128);  // has room, and so outlasts the decoder
    uint8_t *own = nullptr, *data = nullptr;
    sample->GetDataPointer(&own);
    ASSERT_EQ(Make(kStill)->Process(kStill, bytes.data(), bytes.size(), sample.Get()), ZEL_S_OK);
    sample->GetDataPointer(&data);
    EXPECT_EQ(data, own);
    const PictureAccess picture(sample.Get());
    EXPECT_TRUE(picture.Get(4, 4).IsNear({255, 255, 255}));
    EXPECT_TRUE(picture.Get(124, 60).IsNear({204, 204, 204}));
}

TEST_F(MediaLibraryTest, ReadsManyKindsOfFiles) {
    const struct {
        uint32_t image_type;
        Film film;
        int third;  // the number shown after 100 ms
    } cases[] = {
        {zel::ZelFilmFile, {.encoder = "libx264", .options = "bf=2"}, 2},
        {zel::ZelFilmFile, {.encoder = "libx264", .container = "matroska"}, 2},
        {zel::ZelAnimationFile, {.encoder = "apng", .container = "apng"}, 2},
        {kStill, {.encoder = "mjpeg", .count = 1, .container = "mjpeg"}, 0},
    };
    for (const auto& one : cases) {
        const std::string path = WriteFilm(one.film);
        const auto decoder = Make(one.image_type);
        ASSERT_EQ(decoder->SetData(path.data(), path.size(), 0), ZEL_S_OK) << path;
        EXPECT_EQ(ReadNumber(KivAdopt(decoder->GetSample(pool.Get())).Get()), 0) << path;
        KivTesting::AdvanceTime(100'000);
        EXPECT_EQ(ReadNumber(KivAdopt(decoder->GetSample(pool.Get())).Get()), one.third) << path;
    }
}

TEST_F(MediaLibraryTest, PlaysNothingLargerThanFilms) {
    std::vector<uint8_t> gif = ReadFile(WriteFilm({.encoder = "gif", .count = 2, .container = "gif"}));
    std::fill_n(gif.begin() + 6, 4, uint8_t{0x18});  // the size
    const std::string path = WriteFile("huge.gif", gif);
    EXPECT_EQ(Make(zel::ZelAnimationFile)->SetData(path.data(), path.size(), 0), ZEL_E_FAIL);
}

TEST_F(MediaLibraryTest, SeeksAndTellsHowPicturesLie) {
    const std::string path = WriteFilm({.counterclockwise = 90});
    const auto decoder = Make(zel::ZelFilmFile);
    ASSERT_EQ(decoder->SetData(path.data(), path.size(), 0), ZEL_S_OK);
    decoder->Seek(500);
    const auto sample = KivAdopt(decoder->GetSample(pool.Get()));
    EXPECT_EQ(ReadNumber(sample.Get()), 12);
    KivVideoFormat format;
    sample->GetVideoFormat(&format);
    EXPECT_EQ(format.rotation, 90u);
    decoder->Seek(970);
    EXPECT_EQ(ReadNumber(KivAdopt(decoder->GetSample(pool.Get())).Get()), 24);
    KivTesting::AdvanceTime(40'000);
    EXPECT_EQ(ReadNumber(KivAdopt(decoder->GetSample(pool.Get())).Get()), 0);
    decoder->Seek(5000);
    EXPECT_EQ(ReadNumber(KivAdopt(decoder->GetSample(pool.Get())).Get()), 0);
    // A picture alone ends the film.
    const auto still = MakeSample(128, 64);
    EXPECT_EQ(decoder->Process(zel::ZelFilmFile, path.data(), path.size(), still.Get()), ZEL_S_OK);
    EXPECT_FALSE(KivAdopt(decoder->GetSample(pool.Get())));
}

// Cameras write photos as their sensor lies, and beside them how they were held.
TEST_F(MediaLibraryTest, TellsHowPhotosLie) {
    const std::vector<uint8_t> plain =
        ReadFile(WriteFilm({.encoder = "mjpeg", .count = 1, .first = 0x35, .container = "mjpeg"}));
    const struct {
        uint8_t orientation;  // as EXIF counts
        uint32_t rotation;
    } cases[]{{0, 0}, {1, 0}, {3, 180}, {6, 90}, {8, 270}, {2, 0}, {4, 180}, {5, 90}, {7, 270}};
    for (const auto& [orientation, rotation] : cases) {
        const uint8_t exif[]{0xFF, 0xE1, 0, 34, 'E',         'x', 'i', 'f', 0,    0, 'I', 'I',
                             42,   0,    8, 0,  0,           0,   1,   0,   0x12, 1, 3,   0,
                             1,    0,    0, 0,  orientation, 0,   0,   0,   0,    0, 0,   0};
        static_assert(sizeof(exif) == 2 + 34);
        std::vector<uint8_t> photo = plain;
        photo.insert(photo.begin() + 2, std::begin(exif), std::end(exif));
        const auto sample = MakeSample(128, 64);
        ASSERT_EQ(Make(kStill)->Process(kStill, photo.data(), photo.size(), sample.Get()), ZEL_S_OK);
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        EXPECT_EQ(format.rotation, rotation) << int{orientation};
        EXPECT_EQ(ReadNumber(sample.Get()), 0x35);
    }
}

TEST_F(MediaLibraryTest, WithoutTheLibraryNothingOpens) {
    KivTesting::FailNext("CreateVideoProcess", 1);
    const auto decoder = Make(zel::ZelFilmFile);
    const std::string path = WriteFilm({});
    EXPECT_EQ(decoder->SetData(path.data(), path.size(), 0), ZEL_E_FAIL);
    EXPECT_EQ(decoder->Process(zel::ZelFilmFile, path.data(), path.size(), MakeSample(128, 64).Get()),
              ZEL_E_FAIL);
    EXPECT_FALSE(KivAdopt(decoder->GetSample(pool.Get())));
}

// A read that fails shows the picture before it for longer.
TEST_F(MediaLibraryTest, KeepsThePictureWhenAReadFails) {
    const std::string path = WriteFilm({});
    const auto decoder = Make(zel::ZelFilmFile);
    ASSERT_EQ(decoder->SetData(path.data(), path.size(), 0), ZEL_S_OK);
    const auto first = KivAdopt(decoder->GetSample(pool.Get()));
    KivTesting::AdvanceTime(40'000);
    KivTesting::FailNext("IVideoProcess::Process", 1);
    EXPECT_EQ(KivAdopt(decoder->GetSample(pool.Get())), first);
    KivTesting::AdvanceTime(40'000);
    EXPECT_EQ(ReadNumber(KivAdopt(decoder->GetSample(pool.Get())).Get()), 1);
}

}  // namespace
}  // namespace kivtest
