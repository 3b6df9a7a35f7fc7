/*
 * Tests the denoiser of the video processor against scenes whose clean version is known. MakeScene
 * computes a picture, AddNoise spoils it, and the fixture's Process returns the denoised copy, so
 * that the PSNR against the clean scene shows gain or harm. The denoiser learns from earlier
 * pictures, so the order of the Process calls is part of each test.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "LumvexInstance.h"

namespace {

using kivtest::AddNoise;
using kivtest::Picture;

// Both are still even, as the chroma planes of 318 by 177 need.
constexpr int kWidth = 636, kHeight = 354;  // no multiples of anything

// A textured scene that moves by so many pixels each time, before which a coloured disc of the same brightness
// moves.
Picture MakeScene(double speed, int time, int first_column = 0) {
    static const kivtest::Bytes texture = kivtest::MakeTexture(512);
    Picture picture(kWidth, kHeight);
    const double moved = first_column + speed * time;
    const int whole = static_cast<int>(moved);
    // Fractions of a pixel are interpolated between two neighbours: speed 0.3 at time 4 gives 1.2,
    // so each sample is 0.8 of the column one further and 0.2 of the next.
    const double part = moved - whole;
    for (int i = 0; i < kWidth * kHeight; ++i) {
        const uint8_t* row = &texture[(i / kWidth & 511) * 512];
        const int column = i % kWidth + whole;
        picture.data[i] =
            static_cast<uint8_t>(40 + row[column & 511] * (1 - part) + row[(column + 1) & 511] * part);
    }
    for (int i = 0; i < kWidth * kHeight / 4; ++i) {
        const double across = i % (kWidth / 2) - 80 - speed * time, down = i / (kWidth / 2) - 80;
        // The disc has a radius of 50 chroma samples and exists in the chroma planes only. It
        // moves right while the texture moves left, so luma alone does not reveal its motion.
        const bool disc = across * across + down * down < 2500;
        picture.Plane(1)[i] = disc ? 90 : 128;
        picture.Plane(2)[i] = disc ? 170 : 128;
    }
    return picture;
}

double GetPlanePsnr(const Picture& a, const Picture& b, int plane) {
    const int size = kWidth * kHeight / (plane ? 4 : 1);
    double error = 0;
    for (int i = 0; i < size; ++i) error += std::pow(a.Plane(plane)[i] - b.Plane(plane)[i], 2);
    return 10 * std::log10(255.0 * 255.0 * size / std::max(error, 1.0));
}

class Denoiser : public testing::Test {
protected:
    // The picture is taken by value because the denoiser works in place: it changes this copy, and
    // the caller's noisy original remains for comparison.
    Picture Process(Picture picture) {
        const VPPictureInfo info = kivtest::Describe(picture);
        EXPECT_EQ(m_vp->Process(VP_METHOD_DENOISE, &info, nullptr, 0), 0);
        return picture;
    }
    int GetLevel() {
        int32_t level = -1;
        EXPECT_EQ(m_vp->GetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_NOISE_LEVEL, &level), 0);
        return level;
    }

    kivtest::LumvexInstance m_vp = kivtest::CreateLumvex();
};

TEST_F(Denoiser, ClearsStillPicturesAndHarmsNoMovingOnes) {
    for (const int noise : {2, 7}) {
        for (const double speed : {0.0, 0.3, 4.0}) {
            SCOPED_TRACE(testing::Message() << "noise " << noise << ", speed " << speed);
            EXPECT_EQ(m_vp->Init(VP_METHOD_DENOISE, nullptr, 0), 0);
            for (int time = 0; time < 8; ++time) {
                const Picture scene = MakeScene(speed, time), noisy = AddNoise(scene, noise, time);
                const Picture result = Process(noisy);
                EXPECT_EQ(GetLevel(), noise);
                for (int plane = 0; plane < 3; ++plane) {
                    const double gain = GetPlanePsnr(result, scene, plane) - GetPlanePsnr(noisy, scene, plane);
                    // Still scenes must gain 5 dB from the sixth picture on, when there has been
                    // enough to average. Before that, and with motion, the result only must not be
                    // worse than its input.
                    EXPECT_GE(gain, speed == 0 && time > 4 ? 5 : 0)
                        << "picture " << time << ", plane " << plane;
                }
            }
        }
    }
}

TEST_F(Denoiser, LeavesCutsAndCleanPicturesAlone) {
    for (int time = 0; time < 3; ++time) {
        const Picture clean = MakeScene(1, time);
        EXPECT_EQ(Process(clean), clean);
    }
    for (int time = 0; time < 5; ++time) Process(AddNoise(MakeScene(0, 0), 4, time));
    const Picture cut = MakeScene(0, 0, 200), noisy = AddNoise(cut, 4, 9);
    // Blending in the scene before the cut would push the result below the noisy input.
    EXPECT_GE(kivtest::GetLumaPsnr(Process(noisy), cut), kivtest::GetLumaPsnr(noisy, cut));

    EXPECT_EQ(m_vp->SetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_RESET, nullptr), 0);
    EXPECT_EQ(Process(noisy), noisy);

    // What is known of one size says nothing about another.
    Picture smaller(kWidth, kHeight - 10);
    // Rows are equally wide, so the luma lines up. The chroma planes get whatever bytes follow,
    // which does not matter, since the result is compared with its own input.
    std::copy_n(noisy.data.begin(), smaller.data.size(), smaller.data.begin());
    smaller = AddNoise(smaller, 2, 10);
    EXPECT_EQ(Process(smaller), smaller);
}

// A window that the camera shows plain white, or black bars, have no noise of their own.
TEST_F(Denoiser, ClearsWhatLiesBesideAWindow) {
    const auto cover = [](Picture picture, uint8_t luma) {
        for (int i = 0; i < kWidth * kHeight; ++i) {
            if (i % kWidth < kWidth * 3 / 5) picture.data[i] = luma;
        }
        return picture;
    };
    for (const uint8_t luma : {16, 235}) {
        const Picture scene = cover(MakeScene(0, 0), luma);
        double gain = 0;
        for (int time = 0; time < 6; ++time) {
            // The cover goes on after the noise, which leaves the left 381 columns perfectly flat.
            // The level must still come out as 4, from the columns beside them.
            const Picture noisy = cover(AddNoise(scene, 4, time), luma);
            gain = kivtest::GetLumaPsnr(Process(noisy), scene) - kivtest::GetLumaPsnr(noisy, scene);
        }
        EXPECT_EQ(GetLevel(), 4);
        // The gain is overwritten each time, so only the sixth picture counts.
        EXPECT_GE(gain, 5);
    }
    // Neither has a page that scrolls.
    for (int time = 0; time < 4; ++time) {
        Picture page = cover(MakeScene(0, 0), 235);
        for (int i = 0; i < kWidth * kHeight; ++i) {
            const int x = i % kWidth, y = i / kWidth + 3 * time;
            // Hard-edged marks in bands of 10 rows: fine detail that must not pass for noise.
            page.data[i] = y / 10 % 2 && (x / 2 * 7 ^ y / 2 * 5) % 3 == 0 && x % 12 < 8 ? 40 : 235;
        }
        EXPECT_EQ(Process(page), page);
        EXPECT_EQ(GetLevel(), 0);
    }
}

TEST_F(Denoiser, OnlyMeasuresWhileItIsOff) {
    const VPDenoiseConfiguration off{1280, 720, 23, VP_DENOISE_OFF_MODE};
    EXPECT_EQ(m_vp->Init(VP_METHOD_DENOISE, &off, 0), 0);
    const Picture noisy = AddNoise(MakeScene(0, 0), 4, 0), next = AddNoise(MakeScene(0, 0), 4, 1);
    EXPECT_EQ(Process(noisy), noisy);
    EXPECT_EQ(Process(next), next);
    EXPECT_EQ(GetLevel(), 4);

    const int32_t on = VP_DENOISE_ON_MODE;
    EXPECT_EQ(m_vp->SetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_MODE, &on), 0);
    // The first picture after switching on comes out unchanged, although the same scene was
    // measured before; only the next one is altered.
    EXPECT_EQ(Process(noisy), noisy);
    EXPECT_NE(Process(next), next);
}

}  // namespace
