#include <gtest/gtest.h>

#include "BackgroundSource.h"
#include "ColorPicture.h"
#include "KivTesting.h"
#include "MediaFiles.h"

using namespace torva;

namespace kivtest {
namespace {

class BackgroundSourceTest : public testing::Test {
protected:
    KivResult Load(uint32_t type, uint32_t width, uint32_t height, const void* data, size_t size) {
        format = {.format = {.video_type = type, .width = width, .height = height}};
        return LoadBackground(pool, &format, data, static_cast<uint32_t>(size), 0, false, &source);
    }

    KivTestScope scope;
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    KivVideoFormatEx format;
    BackgroundSourcePtr source;
};

TEST_F(BackgroundSourceTest, TakesEveryKindOfPictureInAnySize) {
    for (const uint32_t type : {1, 11, 12, 13, 16}) {
        for (const auto& [width, height] : {std::pair(64u, 48u), {641u, 361u}, {2u, 2u}}) {
            OwnedPicture picture(type, width, height);
            FillWithTestColors(picture);
            std::vector<uint8_t> bytes(picture.planes[0], picture.planes[0] + picture.strides[0] * height);
            for (int plane = 1; type == zel::ZelI420 && plane < 3; plane++) {
                bytes.insert(bytes.end(), picture.planes[plane],
                             picture.planes[plane] + picture.strides[plane] * (height / 2));
            }
            bytes.shrink_to_fit();
            ASSERT_EQ(Load(type, width, height, bytes.data(), bytes.size()), ZEL_S_OK) << type;
            const PictureAccess shown(source->picture.Get());
            EXPECT_EQ(shown.type, zel::ZelI420);
            EXPECT_EQ(shown.width, width & ~1u);
            EXPECT_EQ(shown.height, height & ~1u);
            EXPECT_TRUE(Shows(shown, [](uint32_t x, uint32_t y) { return TestColor(x, y); })) << type;

            const BackgroundSourcePtr before = source;
            EXPECT_EQ(Load(type, width, height, bytes.data(), bytes.size() - 1), ZEL_E_INVALIDARG) << "cut";
            EXPECT_EQ(Load(type, 0xFFFFFFFE, 0xFFFFFFFE, bytes.data(), bytes.size()), ZEL_E_INVALIDARG);
            EXPECT_EQ(source, before);
        }
    }
}

TEST_F(BackgroundSourceTest, DecodesImages) {
    const std::vector<uint8_t> png = ReadFile(WriteFilm(
        {.encoder = "png", .width = 101, .height = 75, .count = 1, .first = 0xA5, .container = "image2pipe"}));
    for (const uint32_t type : {19, 22}) {
        for (const uint32_t width : {16, 0, 1920}) {  // as the host thinks
            ASSERT_EQ(Load(type, width, 9, png.data(), png.size()), ZEL_S_OK);
            EXPECT_EQ(ReadNumber(source->picture.Get()), 0xA5);
            EXPECT_EQ(PictureAccess(source->picture.Get()).width, 100u);
        }
        const BackgroundSourcePtr before = source;
        EXPECT_EQ(Load(type, 16, 16, "no image", 8), ZEL_E_FAIL);
        EXPECT_EQ(source, before);
    }
}

TEST_F(BackgroundSourceTest, RefusesWhatItCannotShow) {
    std::vector<uint8_t> bytes(1280 * 720 * 4);
    ASSERT_EQ(Load(zel::ZelI420, 0, 361, bytes.data(), bytes.size()), ZEL_S_OK);
    EXPECT_EQ(format.format.width, 1280u);
    EXPECT_EQ(format.format.height, 720u);
    EXPECT_EQ(format.pitch, 5120u);
    const BackgroundSourcePtr before = source;
    for (const uint32_t type : {0, 2, 3, 10, 14, 15, 17, 18, 20, 21, 25, 1000})
        EXPECT_EQ(Load(type, 16, 16, bytes.data(), bytes.size()), ZEL_E_INVALIDARG) << type;
    for (const uint32_t type : {23, 24}) EXPECT_EQ(Load(type, 16, 16, "no file", 7), ZEL_E_FAIL);
    std::vector<uint8_t> film = ReadFile(WriteFilm({}));
    const auto pictures = std::ranges::search(film, std::string_view("mdat")).end();
    std::fill(pictures, std::ranges::search(film, std::string_view("moov")).begin() - 4, uint8_t{0});
    const std::string damaged = WriteFile("damaged.mp4", film);
    EXPECT_EQ(Load(24, 0, 0, damaged.data(), damaged.size()), ZEL_E_FAIL);
    EXPECT_EQ(LoadBackground(nullptr, &format, bytes.data(), 16, 0, false, &source), ZEL_E_POINTER);
    EXPECT_EQ(source, before);
    EXPECT_EQ(Load(99, 0, 0, nullptr, 0), ZEL_S_OK);
    EXPECT_FALSE(source);
}

}  // namespace
}  // namespace kivtest
