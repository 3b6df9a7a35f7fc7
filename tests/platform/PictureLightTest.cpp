#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "LumvexInstance.h"

namespace {

using kivtest::AddNoise;
using kivtest::Dim;
using kivtest::Picture;

constexpr int kWidth = 320, kHeight = 180;

double GetMean(const Picture& picture, int left = 0, int right = kWidth) {
    double sum = 0;
    for (int y = 0; y < kHeight; ++y) {
        const auto row = picture.data.begin() + y * kWidth;
        sum = std::accumulate(row + left, row + right, sum);
    }
    return sum / (right - left) / kHeight;
}

class Boost : public testing::Test {
protected:
    Picture Process(Picture picture, const kivtest::Bytes* mask = nullptr) {
        const Picture given = picture;
        Picture boosted(picture.width, picture.height);
        VPPictureInfo from = kivtest::Describe(picture), to = kivtest::Describe(boosted);
        if (mask) from.mask = mask->data(), from.mask_width = kWidth, from.mask_height = kHeight;
        EXPECT_EQ(m_vp->Process(VP_METHOD_BOOST, &from, &to, 0), 0);
        EXPECT_EQ(picture, given);
        return boosted;
    }

    const Picture m_scene = kivtest::MakePicture(kWidth, kHeight, 0);  // its mean is 100
    kivtest::LumvexInstance m_vp = kivtest::CreateLumvex();
};

TEST_F(Boost, LightensDarkPicturesOnly) {
    EXPECT_EQ(Process(m_scene), m_scene);
    for (const double light : {0.6, 0.4, 0.25}) {
        EXPECT_EQ(m_vp->SetOption(VP_METHOD_BOOST, VP_OPTION_BOOST_RESET, nullptr), 0);
        const Picture dark = Dim(m_scene, light), boosted = Process(dark);
        EXPECT_NEAR(GetMean(boosted), 97, 5) << light;
        const auto color = [](const Picture& picture) {
            return *std::max_element(picture.Plane(1), picture.Plane(2)) - 128;
        };
        EXPECT_GT(color(boosted), color(dark)) << light;
    }
    // Colours grow threefold at most.
    const auto reset = [&] { EXPECT_EQ(m_vp->SetOption(VP_METHOD_BOOST, VP_OPTION_BOOST_RESET, nullptr), 0); };
    reset();
    Picture night = Dim(m_scene, 0.05);
    std::fill(night.Plane(1), night.Plane(2), 138);
    EXPECT_EQ(*Process(night).Plane(1), 158);
    reset();
    const Picture black = Dim(m_scene, 0);
    EXPECT_EQ(Process(black), black);
}

TEST_F(Boost, FollowsTheLightUnseen) {
    double last = GetMean(Process(AddNoise(Dim(m_scene, 0.4), 3, 0)));
    for (int time = 1; time < 30; ++time) {
        const double mean = GetMean(Process(AddNoise(Dim(m_scene, 0.4), 3, time)));
        EXPECT_NEAR(mean, last, 0.3);
        last = mean;
    }
    // Somebody turns the light on: the picture jumps once, then comes back in small steps.
    last = GetMean(Process(m_scene));
    EXPECT_GT(last, 120);
    for (int time = 0; time < 100; ++time) {
        const double mean = GetMean(Process(m_scene));
        EXPECT_LE(mean, last);
        EXPECT_NEAR(mean, last, 4);
        last = mean;
    }
    EXPECT_EQ(Process(m_scene), m_scene);
}

TEST_F(Boost, LooksAtThePersonWhoIsKnown) {
    // Somebody dark before a bright window, on the left.
    Picture picture = m_scene;
    kivtest::Bytes mask(kWidth * kHeight);
    for (int i = 0; i < kWidth * kHeight; ++i) {
        const bool person = i % kWidth < kWidth / 3;
        mask[i] = person ? 255 : 0;
        picture.data[i] = person ? 50 : 180;
    }
    EXPECT_EQ(Process(picture), picture);
    EXPECT_EQ(m_vp->SetOption(VP_METHOD_BOOST, VP_OPTION_BOOST_RESET, nullptr), 0);
    std::fill(picture.Plane(1), picture.Plane(2), 140);
    const Picture boosted = Process(picture, &mask);
    EXPECT_NEAR(GetMean(boosted, 0, kWidth / 3), 99, 2);
    // His colours come back; those of the window were there before.
    EXPECT_GT(boosted.Plane(1)[0], 150);
    EXPECT_LT(boosted.Plane(1)[kWidth / 2 - 1], 145);
    EXPECT_EQ(m_vp->SetOption(VP_METHOD_BOOST, VP_OPTION_BOOST_RESET, nullptr), 0);
    kivtest::Bytes nobody(kWidth * kHeight);
    std::fill_n(nobody.begin(), kWidth * 2, 255);  // but for a few stray pixels, on a dark spot
    EXPECT_EQ(Process(picture, &nobody), picture);
}

TEST(Adjust, ChangesWhatIsSet) {
    const auto vp = kivtest::CreateLumvex();
    const Picture scene = kivtest::MakePicture(kWidth, kHeight, 0);
    const auto process = [&](uint32_t brightness, uint32_t contrast, uint32_t saturation) {
        Picture picture = scene;
        const VPPictureInfo info = kivtest::Describe(picture);
        EXPECT_EQ(vp->SetOption(VP_METHOD_ADJUST, VP_OPTION_ADJUST_BRIGHTNESS, &brightness), 0);
        EXPECT_EQ(vp->SetOption(VP_METHOD_ADJUST, VP_OPTION_ADJUST_CONTRAST, &contrast), 0);
        EXPECT_EQ(vp->SetOption(VP_METHOD_ADJUST, VP_OPTION_ADJUST_SATURATION, &saturation), 0);
        EXPECT_EQ(vp->Process(VP_METHOD_ADJUST, &info, nullptr, 0), 0);
        return picture;
    };
    const auto luma_range = [](const Picture& picture) {
        const auto [least, most] = std::minmax_element(picture.data.begin(), picture.data.begin() + 57600);
        return *most - *least;
    };
    EXPECT_EQ(process(50, 50, 50), scene);
    EXPECT_NEAR(GetMean(process(70, 50, 50)), GetMean(scene) + 20, 1);
    EXPECT_NEAR(GetMean(process(40, 50, 50)), GetMean(scene) - 10, 1);
    EXPECT_GT(luma_range(process(50, 65, 50)), luma_range(scene));
    EXPECT_LT(luma_range(process(50, 30, 50)), luma_range(scene));
    const Picture grey = process(50, 50, 0);
    EXPECT_TRUE(std::equal(grey.data.begin(), grey.data.begin() + 57600, scene.data.begin()));
    EXPECT_TRUE(std::all_of(grey.data.begin() + 57600, grey.data.end(), [](int byte) { return byte == 128; }));
    EXPECT_EQ(process(50, 50, 50), scene);
    EXPECT_EQ(process(4000000000, 50, 50), process(100, 50, 50));
}

}  // namespace
