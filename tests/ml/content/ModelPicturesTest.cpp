/*
 * Compares the scaled luma and BGR pictures made for the models with a formula for the scene, so
 * that no reference images are needed. One scaler and two pictures serve all screen sizes in turn,
 * which also shows whether anything is left over from a size before.
 */
#include <gtest/gtest.h>

#include "ScriptedModels.h"

namespace kivtest {
namespace {

// Neither flat nor the same anywhere.
double Luma(double x, double y) {
    // With x and y from 0 to 1 this runs from 40 to 220, so it fits a byte. The slopes differ, so
    // exchanged or mirrored axes would show.
    return 40 + 120 * x + 60 * y;
}

// What the models get against the scene itself, which has no pixels. Sizes up to where a side of the model's
// picture would vanish.
TEST(ModelPictures, ShowTheWholeScreen) {
    // The longer side becomes 512 and the other is rounded down, for BGR to an even number:
    // 1366x768 gives 287.9, hence 287 and 286. For 3000x4 it would be 0.7, so the least is 1 for
    // luma and 2 for BGR.
    const struct {
        KivPictureSize screen;
        KivPictureSize luma;
        KivPictureSize bgr;
    } cases[] = {
        {{1920, 1080}, {512, 288}, {512, 288}}, {{1366, 768}, {512, 287}, {512, 286}},
        {{1080, 1920}, {288, 512}, {288, 512}}, {{320, 240}, {512, 384}, {512, 384}},
        {{511, 288}, {512, 288}, {512, 288}},   {{510, 200}, {512, 200}, {512, 200}},
        {{513, 287}, {512, 286}, {512, 286}},   {{300, 167}, {512, 285}, {512, 284}},
        {{722, 1280}, {288, 512}, {288, 512}},  {{511, 511}, {512, 512}, {512, 512}},
        {{601, 1279}, {240, 512}, {240, 512}},  {{16, 16}, {512, 512}, {512, 512}},
        {{3000, 4}, {512, 1}, {512, 2}},        {{4, 3000}, {1, 512}, {2, 512}},
        {{2, 2}, {512, 512}, {512, 512}},       {{167, 300}, {285, 512}, {284, 512}},
    };
    CModelPictures pictures;
    ModelPicture luma;  // as filters do, the same ones serve again
    ModelPicture bgr;
    for (const auto& it : cases) {
        const auto [width, height] = it.screen;
        SCOPED_TRACE(testing::Message() << width << "x" << height);
        const KivPictureView view = KivViewSample(MakeShared(width, height, Luma).Get());
        // Overwrites the result of the case before, so that pixels the scaler leaves out can't
        // pass for right ones.
        luma.bytes.assign(luma.bytes.size(), 0xEE);
        bgr.bytes.assign(bgr.bytes.size(), 0xEE);
        ASSERT_TRUE(pictures.MakeLuma(view, &luma));
        ASSERT_TRUE(pictures.MakeBgr(view, &bgr));
        EXPECT_EQ(luma.size, it.luma);
        EXPECT_EQ(bgr.size, it.bgr);
        EXPECT_EQ(luma.source, it.screen);
        ASSERT_EQ(luma.bytes.size(), it.luma.width * it.luma.height);
        ASSERT_EQ(bgr.bytes.size(), it.bgr.width * it.bgr.height * 3);

        // Two pixels of the screen are the most that a scaler may be off.
        const double allowed = 3 + 240.0 / width + 120.0 / height;
        // The luma changes by 120 over the width and 60 over the height, which gives the 240 and
        // 120 for two pixels. At 1920x1080 about 3.2 is allowed, at 3000x4 about 33.
        double worst = 0;
        for (uint32_t y = 0; y < it.luma.height; ++y) {
            for (uint32_t x = 0; x < it.luma.width; ++x) {
                // The half steps take the scene at the middle of each pixel; without them,
                // enlarged pictures would seem shifted.
                const double wanted = Luma((x + 0.5) / it.luma.width, (y + 0.5) / it.luma.height);
                worst = std::max(worst, std::abs(luma.bytes[y * it.luma.width + x] - wanted));
            }
        }
        EXPECT_LT(worst, allowed);
        double worst_color = 0;
        for (uint32_t y = 0; y < it.bgr.height; ++y) {
            for (uint32_t x = 0; x < it.bgr.width; ++x) {
                // The usual conversion from limited range YUV, in the order blue, green, red, with
                // 90 and 170 as U and V of the whole scene.
                const double light = 1.164 * (Luma((x + 0.5) / it.bgr.width, (y + 0.5) / it.bgr.height) - 16);
                const double wanted[]{light + 2.018 * (90 - 128),
                                      light - 0.391 * (90 - 128) - 0.813 * (170 - 128),
                                      light + 1.596 * (170 - 128)};
                for (int i = 0; i < 3; ++i) {
                    const uint8_t got = bgr.bytes[(y * it.bgr.width + x) * 3 + i];
                    // The formula leaves the range of a byte: dark places get a negative blue and
                    // bright ones a red above 255, so the wanted value is clamped as the stored
                    // one must be.
                    worst_color = std::max(worst_color, std::abs(got - std::clamp(wanted[i], 0.0, 255.0)));
                }
            }
        }
        // The factor 1.164 stretches an error in luma, which the 1.2 covers; the 2 leaves room for
        // rounding in the conversion.
        EXPECT_LT(worst_color, 1.2 * allowed + 2);
    }
    ModelPicture none;
    // An empty view is refused and not scaled.
    EXPECT_FALSE(pictures.MakeLuma({}, &none));
    EXPECT_FALSE(pictures.MakeBgr({}, &none));
}

}  // namespace
}  // namespace kivtest
