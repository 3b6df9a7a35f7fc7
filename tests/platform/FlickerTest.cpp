/*
 * Draws sixty pictures of each scene and checks that both flicker methods report a lamp's flicker
 * and stay quiet about every other change of light or view. A scene gives a brightness per row and
 * picture, Show turns it into luma with texture, movement and noise, and the test hands the result
 * to a fresh instance for each scene. Pictures have to go in by rising time, since the second
 * method also gets the picture before.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <functional>

#include "LumvexInstance.h"

namespace {

constexpr int kWidth = 640, kHeight = 360;

// How bright row y of picture `time` is lit, and where the camera looks.
struct Scene {
    const char* name;
    std::function<double(int y, int time)> light;
    int pan = 0;  // pixels a picture
    bool flickers = false;
    bool bricks = false;  // and the camera shakes
};

// A lamp on alternating current, seen by a camera that reads its rows one after the other.
std::function<double(int, int)> Lamp(double hertz, double fps, double swing) {
    return [=](int y, int time) {
        // Reading the rows takes 0.8 of the time between pictures, so the wave shows as bands down
        // the picture. At 100 Hz and 30 pictures a second, 3.33 waves pass per picture: the bands
        // move by a third of a wave and repeat every third picture.
        const double seconds = (time + 0.8 * y / kHeight) / fps;
        return 1 + swing / 2 * std::sin(2 * M_PI * hertz * seconds);
    };
}

const Scene kScenes[] = {
    {"100 Hz at 30", Lamp(100, 30, 0.03), 0, true},
    {"120 Hz at 25", Lamp(120, 25, 0.03), 0, true},
    {"100 Hz at 15, slightly off", Lamp(100.7, 15, 0.05), 0, true},
    {"panned", Lamp(100, 30, 0.08), 3, true},
    {"still", [](int, int) { return 1.0; }},
    {"pan", [](int, int) { return 1.0; }, 6},
    {"camera that shakes before bricks", [](int, int) { return 1.0; }, 0, false, true},
    {"fade", [](int, int time) { return 1 - 0.01 * time; }},
    {"cut", [](int, int time) { return time < 25 ? 1.0 : 0.5; }},
    {"switched lamp", [](int, int time) { return time / 20 % 2 ? 1.3 : 1.0; }},
    {"lamp switched quickly", [](int, int time) { return time / 5 % 2 ? 1.3 : 1.0; }},
    {"hunting exposure", [](int, int time) { return 1 + 0.05 * std::sin(time / 8.0); }},
};

// Two bits of noise for a row of pixels, from another place each time.
const uint8_t* GetNoise(std::minstd_rand& random) {
    static const kivtest::Bytes noise = [] {
        std::minstd_rand random(1);
        kivtest::Bytes bytes(1 << 16);
        for (uint8_t& byte : bytes) byte = random() >> 8 & 3;
        return bytes;
    }();
    // Stopping kWidth short of the end leaves a whole row of bytes after any offset.
    return &noise[random() % (noise.size() - kWidth)];
}

void Show(const Scene& scene, int time, kivtest::Picture& picture) {
    static const kivtest::Bytes texture = kivtest::MakeTexture(512);
    std::minstd_rand random(time + 1);
    for (int y = 0; y < kHeight; ++y) {
        const double light = scene.light(y, time);
        // Of 14 rows three are brighter joints, and time % 3 shifts them by 0, 1 or 2 rows: the
        // view moves while the light stays the same.
        const int joint = scene.bricks && (y + time % 3) % 14 < 3 ? 60 : 0;
        uint8_t lit[256];
        for (int detail = 0; detail < 256; ++detail) {
            // The limit of 232 leaves room for noise of up to 3, so the sum ends at 235 and can't
            // wrap.
            lit[detail] = static_cast<uint8_t>(std::min(16 + (40 + joint + detail * 0.8) * light, 232.0));
        }
        const uint8_t* const details = &texture[(y & 511) * 512];
        const uint8_t* const noise = GetNoise(random);
        uint8_t* const row = picture.Plane(0) + y * kWidth;
        const int moved = scene.pan * time;
        for (int x = 0; x < kWidth; ++x)
            row[x] = static_cast<uint8_t>(lit[details[(x + moved) & 511]] + noise[x]);
    }
}

struct Settings {
    uint32_t words[21]{};
};

TEST(Flicker, IsToldFromAllElseThatChanges) {
    constexpr uint32_t kMethods[] = {VP_METHOD_FLICKER_V1, VP_METHOD_FLICKER_V2};
    constexpr int kPictures = 60;
    kivtest::Picture picture(kWidth, kHeight), previous(kWidth, kHeight);
    for (const Scene& scene : kScenes) {
        const auto vp = kivtest::CreateLumvex();
        Settings settings;
        settings.words[10] = 4000;
        for (const uint32_t method : kMethods) ASSERT_EQ(vp->Init(method, &settings, 0), 0);
        int told[] = {kPictures, kPictures};  // by each method, first in that picture
        for (int time = 0; time < kPictures; ++time) {
            Show(scene, time, picture);
            VPPictureInfo info = Describe(picture);
            info.elapsed = 33;
            VPPictureInfo before = time ? Describe(previous) : info;
            for (int i = 0; i < 2; ++i) {
                const bool gets_both = kMethods[i] == VP_METHOD_FLICKER_V2 && time;
                ASSERT_EQ(vp->Process(kMethods[i], &info, gets_both ? &before : nullptr, 0), 0);
                uint8_t verdict = 0;
                ASSERT_EQ(vp->GetOption(kMethods[i], VP_OPTION_FLICKER_VERDICT, &verdict), 0);
                if (verdict) told[i] = std::min(told[i], time);
            }
            std::swap(previous, picture);
        }
        for (const int first : told) {
            // A method that gave no verdict still has kPictures here. Flicker has to be told
            // within the first 20 pictures, while a single false verdict in any picture fails the
            // other scenes.
            EXPECT_TRUE(scene.flickers ? first < 20 : first == kPictures) << scene.name << " from " << first;
        }
    }
}

}  // namespace
