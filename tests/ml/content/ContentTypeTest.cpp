/*
 * Checks two sets of rules with hand-made boxes: which content type a list of scored boxes gives,
 * and when a rectangle on the screen is taken over as the region of interest. The first test is a
 * table whose cases don't depend on each other. The second feeds one tracker with rising times, so
 * each expectation rests on the sightings before it.
 */
#include <gtest/gtest.h>

#include <random>

#include "CScreenRoITracker.h"
#include "ResolveContentType.h"

namespace kivtest {
namespace {

using namespace torva;

// On a picture of 500x200, so that a box of 100x10 covers one percent.
TEST(ContentType, FollowsTheAreasOfTextAndMotion) {
    // The lowest score that counts here: the same box with 0.24 leaves the type unknown, and text
    // with 0.2 takes nothing from the motion below it.
    constexpr float s = 0.25f;
    // Boxes are clipped before their areas are compared. The one from -60000 to 60000 measures
    // 14.4 billion, more than 32 bits hold, yet half a picture of text still outweighs it.
    const struct {
        const char* name;
        std::vector<ContentBox> boxes;
        KivContentType type;
    } cases[] = {
        {"nothing", {}, KIV_CONTENT_UNKNOWN},
        {"unsure", {{0, 0, 500, 200, 0.24f, 2}}, KIV_CONTENT_UNKNOWN},
        {"a film", {{0, 0, 500, 200, s, 2}}, KIV_CONTENT_MOTION},
        {"15 percent", {{0, 0, 100, 150, s, 2}}, KIV_CONTENT_MOTION},
        {"less", {{0, 0, 100, 149, s, 2}}, KIV_CONTENT_TEXT},
        {"20 of motion, 10 of text", {{0, 0, 100, 200, s, 2}, {200, 0, 300, 100, s, 0}}, KIV_CONTENT_MOTION},
        {"20 of motion, 17 of text", {{0, 0, 100, 200, s, 2}, {200, 0, 300, 170, s, 1}}, KIV_CONTENT_TEXT},
        {"two kinds of text",
         {{0, 0, 100, 200, s, 2}, {200, 0, 300, 90, s, 0}, {200, 100, 300, 190, s, 1}},
         KIV_CONTENT_TEXT},
        {"text over it", {{0, 0, 250, 200, s, 2}, {0, 0, 250, 200, s, 0}}, KIV_CONTENT_TEXT},
        {"unsure text over it", {{0, 0, 250, 200, s, 2}, {0, 0, 250, 200, 0.2f, 0}}, KIV_CONTENT_MOTION},
        {"something else over it", {{0, 0, 250, 200, s, 2}, {0, 0, 200, 200, s, 3}}, KIV_CONTENT_TEXT},
        {"something else", {{0, 0, 500, 200, s, 5}}, KIV_CONTENT_TEXT},
        {"corners exchanged", {{500, 200, 0, 0, s, 2}}, KIV_CONTENT_MOTION},
        // A tenth lies in the picture.
        {"beyond the edges", {{-900, -900, 100, 100, s, 2}}, KIV_CONTENT_TEXT},
        {"beside the picture", {{510, 0, 900, 200, s, 2}}, KIV_CONTENT_TEXT},
        {"far beyond the edges",
         {{-60000, -60000, 60000, 60000, s, 2}, {0, 0, 500, 100, s, 0}},
         KIV_CONTENT_TEXT},
    };
    for (const auto& it : cases) {
        std::vector<ContentBox> boxes = it.boxes;
        EXPECT_EQ(ResolveContentType(boxes, {500, 200}), it.type) << it.name;
    }
}

TEST(ScreenRoI, TakesOverWhatHoldsStill) {
    CScreenRoITracker tracker;
    // Shows two touching boxes whose union is the expected rectangle: x to x + 100 and 10 to 110,
    // hence {20, 10, 100, 100} for x = 20.
    const auto see = [&](float x, uint64_t now, int32_t category = 3) {
        const ContentBox boxes[]{{0, 0, 900, 900, 1, 4},
                                 {x, 10, x + 50, 60, 0.1f, category},
                                 {x + 50, 10, x + 100, 110, 0.1f, category}};
        tracker.OnScreenRoIResult(boxes, now);
        return tracker.GetRect();
    };
    constexpr KivRect kNone{}, kFirst{20, 10, 100, 100}, kLater{36, 10, 100, 100};
    EXPECT_EQ(see(20, 10000), kNone);
    EXPECT_EQ(see(20, 12000), kFirst);
    EXPECT_EQ(see(22, 14000), kFirst);  // nearly the same
    // Moves a little each time: not before three seconds after it jumped.
    EXPECT_EQ(see(300, 16000), kFirst);
    // A second jump, back to 20, so the three seconds count from 18000: at 21000 the old rectangle
    // still holds, at 21001 the newest position replaces it.
    EXPECT_EQ(see(20, 18000), kFirst);
    EXPECT_EQ(see(28, 20000), kFirst);
    EXPECT_EQ(see(20, 20500), kFirst);
    EXPECT_EQ(see(28, 21000), kFirst);
    EXPECT_EQ(see(36, 21001), kLater);
    // Text is no region.
    for (const int32_t category : {0, 1, 4}) {
        // For category 3 a second sighting two seconds later was enough; here even three change
        // nothing.
        for (int i = 0; i < 3; ++i) EXPECT_EQ(see(400, 23000 + i * 2000, category), kLater);
    }
}

}  // namespace
}  // namespace kivtest
