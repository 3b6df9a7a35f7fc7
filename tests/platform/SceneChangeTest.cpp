/*
 * Checks how Lumvex rates the change between two pictures, from 0 for the same scene to 3 for a
 * cut. The pictures are drawn in memory: MakeRoom gives a textured room, over which noise,
 * dimming, a bright window or a person can be laid. Classify puts each pair through a new
 * instance, first Process and then GetOption, since the class is read back as an option.
 */
#include <gtest/gtest.h>

#include "LumvexInstance.h"

namespace {

using kivtest::AddNoise;
using kivtest::Dim;
using kivtest::Picture;

constexpr int kWidth = 640, kHeight = 360;

// A room, seen from one of many places, with somebody in it, who may be outside.
Picture MakeRoom(int place, int person = -1000) {
    static const kivtest::Bytes texture = kivtest::MakeTexture(512);
    Picture picture(kWidth, kHeight);
    std::fill(picture.data.begin(), picture.data.end(), 128);
    uint8_t* pixel = picture.Plane(0);
    for (int y = 0; y < kHeight; ++y) {
        // Each place starts elsewhere in the same 512 by 512 texture: place 1 begins at row 131,
        // column 57. The mask 511 wraps what runs past an edge.
        const uint8_t* const row = &texture[((y + place * 131) & 511) * 512];
        for (int x = 0; x < kWidth; ++x) {
            // With the default of -1000, x would have to be below -920, so nobody is drawn. A
            // person at 200 fills columns 201 to 279, from row 121 down.
            const bool covered = y > 120 && x > person && x < person + 80;
            *pixel++ = covered ? 60 : static_cast<uint8_t>(40 + row[(x + place * 57) & 511]);
        }
    }
    return picture;
}

int Classify(const Picture& before, const Picture& now) {
    const auto vp = kivtest::CreateLumvex();
    Picture first = before, second = now;
    VPPictureInfo reference = kivtest::Describe(first);
    const VPPictureInfo picture = kivtest::Describe(second);
    EXPECT_EQ(vp->Process(VP_METHOD_SCENE_CHANGE, &picture, &reference, 0), 0);
    EXPECT_TRUE(first == before && second == now);
    int32_t scene_class = -1;
    EXPECT_EQ(vp->GetOption(VP_METHOD_SCENE_CHANGE, VP_OPTION_SCENE_CHANGE_CLASS, &scene_class), 0);
    return scene_class;
}

// On the left a window that stays as white as it was, whatever happens to the light inside.
Picture AddWindow(Picture room) {
    for (int y = 0; y < kHeight; ++y) std::fill_n(room.Plane(0) + y * kWidth, kWidth / 3, uint8_t{235});
    return room;
}

TEST(SceneChange, TellsCutsFromNoiseAndLight) {
    for (int place = 0; place < 4; ++place) {
        SCOPED_TRACE(place);
        const Picture room = MakeRoom(place), next = MakeRoom(place + 1);
        EXPECT_EQ(Classify(room, room), 0);
        EXPECT_EQ(Classify(AddNoise(room, 7, 1), AddNoise(room, 7, 2)), 0);
        EXPECT_EQ(Classify(room, next), 3);
        for (const double light : {0.2, 0.45, 0.7, 0.95}) {
            const Picture dark = AddNoise(Dim(room, light), 3, 3);
            EXPECT_LE(Classify(room, dark), 1) << light;
            EXPECT_LE(Classify(dark, room), 1) << light;
            // The window is laid on after the dimming, so a third of the picture is equal in both
            // while the rest changes with the light.
            EXPECT_LE(Classify(AddWindow(room), AddWindow(dark)), 1) << light;
            EXPECT_LE(Classify(AddWindow(dark), AddWindow(room)), 1) << light;
            EXPECT_EQ(Classify(next, dark), 3) << light;
            EXPECT_EQ(Classify(dark, next), 3) << light;
        }
        const Picture covered_lens = Dim(room, 0);
        EXPECT_EQ(Classify(room, covered_lens), 3);
        EXPECT_EQ(Classify(AddNoise(covered_lens, 2, 4), AddNoise(covered_lens, 2, 5)), 0);
    }
}

TEST(SceneChange, MeasuresMovement) {
    EXPECT_EQ(Classify(MakeRoom(0, 200), MakeRoom(0, 212)), 1);
    EXPECT_EQ(Classify(MakeRoom(0, 100), MakeRoom(0, 400)), 1);
    // Everything on one side is new.
    Picture half = MakeRoom(0);
    const Picture other = MakeRoom(1);
    // The left 256 of 640 columns come from the other place.
    for (int y = 0; y < kHeight; ++y) {
        std::copy_n(&other.data[y * kWidth], kWidth * 2 / 5, &half.data[y * kWidth]);
    }
    EXPECT_EQ(Classify(MakeRoom(0), half), 2);
}

}  // namespace
