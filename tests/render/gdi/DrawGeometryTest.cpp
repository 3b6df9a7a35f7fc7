/*
 * Tests the arithmetic that decides which part of a frame is shown, where in the target it lands
 * and where a picture goes. No window or drawer takes part: rectangles go in, and rectangles are
 * compared. Two tables hold single cases with their results, and a random run between them checks
 * the rules that have to hold for whatever size, mode and pixel type comes up.
 */
#include "DrawGeometry.h"

#include <gtest/gtest.h>

#include <random>

using namespace torva;

namespace {

void ExpectRect(const RECT& found, const RECT& expected) {
    EXPECT_TRUE(KivIsSameRect(found, expected))
        << found.left << "," << found.top << "," << found.right << "," << found.bottom << " in place of "
        << expected.left << "," << expected.top << "," << expected.right << "," << expected.bottom;
}

TEST(DrawGeometry, PlacesFrames) {
    const uint32_t yuy2 = KivFourCC("YUY2"), nv12 = KivFourCC("NV12");
    // Mode 1 shows the whole frame, 2 cuts it to fill the target and 3 takes the user's
    // rectangles. 1280 x 720 in 1000 x 1000 gets 1000 * 720 / 1280 = 562 rows, from (1000 - 562) /
    // 2 = 219 on. Filling 1600 x 900 from 640 columns takes 640 * 900 / 1600 = 360 rows; out of
    // 478 they would start at 59, which becomes 56.
    const struct {
        const char* what;
        uint32_t mode, fourcc;
        RECT source, target, user_source, user_target, shown, placed;
    } cases[] = {
        {"fit", 1, 0, {0, 0, 1280, 720}, {0, 0, 1000, 1000}, {}, {}, {0, 0, 1280, 720}, {0, 219, 1000, 781}},
        {"fit, turned",
         1,
         0,
         {0, 0, 720, 1280},
         {10, 0, 1010, 1000},
         {},
         {},
         {0, 0, 720, 1280},
         {229, 0, 791, 1000}},
        {"fit, so flat that a line is left",
         1,
         0,
         {0, 0, 1000, 2},
         {0, 0, 100, 100},
         {},
         {},
         {0, 0, 1000, 2},
         {0, 49, 100, 50}},
        {"fill, nearly the same aspect",
         2,
         0,
         {0, 0, 1920, 1080},
         {0, 0, 1919, 1080},
         {},
         {},
         {0, 0, 1920, 1080},
         {0, 0, 1919, 1080}},
        {"fill, whole colours",
         2,
         yuy2,
         {0, 0, 640, 480},
         {0, 0, 1600, 900},
         {},
         {},
         {0, 60, 640, 420},
         {0, 0, 1600, 900}},
        {"fill, rounded to whole colours",
         2,
         yuy2,
         {0, 0, 640, 478},
         {0, 0, 1600, 900},
         {},
         {},
         {0, 56, 640, 416},
         {0, 0, 1600, 900}},
        {"fill, at the sides",
         2,
         nv12,
         {0, 0, 646, 480},
         {0, 0, 480, 480},
         {},
         {},
         {80, 0, 560, 480},
         {0, 0, 480, 480}},
        {"as asked, beyond the right",
         3,
         0,
         {0, 0, 100, 100},
         {0, 0, 50, 50},
         {10, 10, 300, 51},
         {5, 5, 45, 45},
         {10, 10, 98, 50},
         {5, 5, 45, 45}},
        {"as asked, beyond the top",
         3,
         0,
         {0, 0, 100, 100},
         {0, 0, 50, 50},
         {10, -1, 50, 50},
         {5, 5, 51, 45},
         {0, 0, 100, 100},
         {0, 0, 50, 50}},
        {"as asked, whole colours",
         3,
         nv12,
         {0, 0, 100, 100},
         {0, 0, 50, 50},
         {11, 7, 51, 27},
         {},
         {10, 6, 50, 26},
         {0, 0, 50, 50}},
        {"as asked, too small to show",
         3,
         0,
         {0, 0, 100, 100},
         {0, 0, 50, 50},
         {10, 10, 13, 50},
         {},
         {0, 0, 100, 100},
         {0, 0, 50, 50}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // In mode 3 a right edge beyond the frame is cut: 100 - 10 = 90 columns become 88, and 51
        // - 10 = 41 rows become 40. A negative edge, or a width of 3, brings back the whole frame.
        const auto [shown, placed] =
            AdjustRectsForAspectRatio({c.mode, c.user_source, c.user_target}, c.source, c.target, c.fourcc);
        ExpectRect(shown, c.shown);
        ExpectRect(placed, c.placed);
    }
}

TEST(DrawGeometry, NeverLeavesNothingAndNeverLeavesTheFrame) {
    std::mt19937 random(7);
    const auto roll = [&](LONG limit) { return static_cast<LONG>(random() % static_cast<uint32_t>(limit)); };
    const uint32_t types[] = {0, KivFourCC("I420"), KivFourCC("YV12"), KivFourCC("NV12"), KivFourCC("YUY2")};
    for (int i = 0; i < 20000; i++) {
        // The inner roll picks a power of two up to 2048, so small sizes come up as often as large
        // ones. roll() divides by its limit, which therefore may not be 0.
        const RECT source{0, 0, 1 + roll(1 << roll(12)), 1 + roll(1 << roll(12))};
        const RECT target{0, 0, 1 + roll(1 << roll(12)), 1 + roll(1 << roll(12))};
        // Modes 0 and 4 are tried as well, and a right or bottom edge may come before the left or
        // top one, as with 8 and 3.
        const KivPlacing placing{static_cast<uint32_t>(roll(5)),
                                 {roll(9), roll(9), roll(200), roll(200)},
                                 {roll(9), roll(9), roll(200), roll(200)}};
        const uint32_t type = types[roll(5)];
        const auto [shown, placed] = AdjustRectsForAspectRatio(placing, source, target, type);
        ASSERT_TRUE(IsRectInside(shown, source) && IsRectInside(placed, target))
            << "mode " << placing.mode << ", " << source.right << "x" << source.bottom << " in " << target.right
            << "x" << target.bottom << ", type " << type;
        ASSERT_TRUE(type == 0 || shown.left % 2 == 0);
    }
}

TEST(DrawGeometry, PlacesPictures) {
    const RECT area{0, 0, 640, 360};
    // The picture itself is 100 x 50. An edge from the bottom loses its fraction first: 360 - 60 =
    // 300 for 60.9. With KIV_FRACTIONS a value of 2 leaves its edge open, and the picture's own
    // size sets it from the other one: 320 + 100 = 420, or 320 - 100 = 220. With both open it
    // starts at 0.
    const struct {
        uint32_t flags;
        float x1, y1, x2, y2;
        RECT place;
    } cases[] = {
        {0, 10, 10, 110, 60, {10, 10, 110, 60}},
        {KIV_X1_FROM_RIGHT | KIV_X2_FROM_RIGHT, 110, 10, 10, 60, {530, 10, 630, 60}},
        {KIV_Y1_FROM_BOTTOM | KIV_Y2_FROM_BOTTOM, 10, 60.9f, 110, 10, {10, 300, 110, 350}},
        {KIV_X2_FROM_RIGHT | KIV_Y2_FROM_BOTTOM, 10, 20, 10, 20, {10, 20, 630, 340}},
        {KIV_FRACTIONS, 0, 0, 0.5f, 1, {0, 0, 320, 360}},
        {KIV_FRACTIONS, 0.5f, 0.25f, 2, 0.5f, {320, 90, 420, 180}},
        {KIV_FRACTIONS, 2, 2, 0.5f, 2, {220, 0, 320, 50}},
        {KIV_FRACTIONS | KIV_X1_FROM_RIGHT, 2, 2, 2, 1, {0, 310, 100, 360}},
    };
    for (const auto& c : cases)
        ExpectRect(
            CalcPictureRect(area, {.flags = c.flags, .x1 = c.x1, .y1 = c.y1, .x2 = c.x2, .y2 = c.y2}, 100, 50),
            c.place);
}

}  // namespace
