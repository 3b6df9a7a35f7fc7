#include <gtest/gtest.h>

#include <thread>

#include "ColorPicture.h"

using namespace torva;

TEST(VideoSampleConvert, GivesItsPictureAsRGB32) {
    SampleSource samples;
    const auto sample = samples.Get(zel::ZelI420, 21, 13);
    PictureAccess pixels(sample.Get());
    FillWithTestColors(pixels);

    uint8_t byte = 0;
    uint32_t size = 1;
    EXPECT_EQ(sample->ConvertToRGB32(zel::ZelBGRA32, &byte, &size), ZEL_E_NOTIMPL);
    EXPECT_EQ(sample->ConvertToRGB32(zel::ZelRGBA32, &byte, &size), ZEL_E_INVALIDARG);
    EXPECT_EQ(size, 1092u);
    EXPECT_EQ(sample->ConvertToRGB32(zel::ZelRGBA32, nullptr, &size), ZEL_E_INVALIDARG);

    // Consumers on several threads read one sample.
    const auto read = [&] {
        const OwnedPicture rgb(zel::ZelRGBA32, 21, 13);
        uint32_t room = 1092;
        EXPECT_EQ(sample->ConvertToRGB32(zel::ZelRGBA32, rgb.planes[0], &room), ZEL_S_OK);
        EXPECT_TRUE(
            Shows(rgb, [](uint32_t x, uint32_t y) { return x < 20 && y < 12 ? TestColor(x, y) : kBlack; }));
    };
    std::thread other(read);
    read();
    other.join();

    std::vector<uint8_t> buffer(1092);
    size = 1092;
    EXPECT_EQ(samples.Get(zel::ZelNV12, 21, 13)->ConvertToRGB32(zel::ZelRGBA32, buffer.data(), &size),
              ZEL_E_NOTIMPL);
}

TEST(VideoSampleConvert, ScalesItsMaskToAnySize) {
    SampleSource samples;
    const auto sample = samples.Get(zel::ZelI420, 16, 8);
    std::vector<uint8_t> scaled(360 * 640);
    EXPECT_EQ(sample->GetScaledMask(scaled.data(), 8, 8), ZEL_E_INVALIDARG);  // there is none
    const std::vector<uint8_t> mask(320 * 360, 200);
    ASSERT_EQ(sample->SaveMask(mask.data(), 320, 360), ZEL_S_OK);
    EXPECT_EQ(sample->GetScaledMask(scaled.data(), 0, 8), ZEL_E_INVALIDARG);
    for (const auto& [width, height] : {std::pair{640, 360}, {160, 90}, {320, 360}, {200, 700}, {1, 1}}) {
        std::vector<uint8_t> exact(width * height);
        EXPECT_EQ(sample->GetScaledMask(exact.data(), width, height), ZEL_S_OK);
        EXPECT_EQ(std::ranges::count(exact, 200), std::ssize(exact)) << width << "x" << height;
    }
}
