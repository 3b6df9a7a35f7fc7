/*
 * Checks that the content detection of the video processor tells pages of text from films. Clips
 * are functions that compute one luma sample from column, row and time; Detect renders them
 * picture by picture, feeds them to VP_METHOD_CONTENT_DETECTION and collects the answers of the
 * callback as a string of digits. The tests compare that string with the expected one, skipping
 * the first digits where the detector may still be undecided. The detector keeps state between
 * pictures, so it matters whether clips share an instance.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "LumvexInstance.h"
#include "MovingPicture.h"

namespace {

constexpr int kWidth = 640, kHeight = 360;

// A luma sample of a clip: column, row, number of the picture.
using Clip = std::function<int(int x, int y, int time)>;

// A repeatable hash in place of random numbers, so that a sample depends on its position alone.
// The last mask clears the sign bit, because callers take remainders that must not be negative.
int Mix(int a, int b) {
    uint32_t value = a * 2654435761u ^ b * 2246822519u;
    value = (value ^ value >> 15) * 2246822519u;
    return static_cast<int>((value ^ value >> 13) & 0x7FFFFFFF);
}

struct Colors {
    int ink = 20;
    int paper = 250;
};

// Lines of letters with softened strokes, in paragraphs.
int Page(int x, int y, Colors colors = {}) {
    // Lines are 20 rows high with 12 rows of letters, and letters are 8 columns wide with 2 of
    // them empty. Lines hold up to 20 to 69 letters, each ninth line is blank, and about one
    // letter in six is a space.
    const int line = y / 20, row = y % 20, letter = x / 8, column = x % 8;
    const int length = 20 + Mix(line, 7) % 50;
    const int shape = Mix(line, letter);
    if (x < 40 || letter > length || row >= 12 || line % 9 == 8 || column >= 6 || shape % 6 == 0) {
        return colors.paper;
    }
    // The low 12 bits of the hash draw the letter on a grid of 3 by 4 cells, each 2 columns by 3
    // rows: column 5, row 11 asks for bit 2 + 9 = 11.
    if (shape >> (column / 2 + row / 3 * 3) & 1) return colors.ink;
    // Even columns of an empty cell get a faint tone, (20 + 3 * 250) / 4 = 192 by default, which
    // softens the strokes.
    return column % 2 ? colors.paper : (colors.ink + 3 * colors.paper) / 4;
}

int BlurredPage(int x, int y) {
    int sum = 0;
    for (int i = 0; i < 9; ++i) sum += Page(x + i % 3, y + i / 3, {130, 250});
    return sum / 9;
}

int Photo(int x, int y) {
    static const kivtest::Bytes texture = kivtest::MakeTexture(512);
    return texture[(y & 511) * 512 + (x & 511)];
}

int Film(int x, int y, int time) {
    return Photo(x + 3 * time, y + time);
}

// Outlined discs on a soft ground, two pictures alike each time.
int Cartoon(int x, int y, int time) {
    x += time / 2 * 8;
    // Discs repeat every 200 by 180 pixels with a radius of 60, as 60 * 60 = 3600; the outline is
    // the ring beyond 3300.
    const int across = x % 200 - 100, down = y % 180 - 90, distance = across * across + down * down;
    if (distance > 3600) return (x + y) / 8 % 60 + 120;
    return distance > 3300 ? 20 : 60 + Mix(x / 200, y / 180) % 160;
}

// Both clips get the coordinates of the whole picture, so the window cuts a piece out of the inner
// clip and does not shift it.
Clip InWindow(int left, int top, int width, int height, Clip inside, Clip around) {
    return [=](int x, int y, int time) {
        const bool in = x >= left && x < left + width && y >= top && y < top + height;
        return in ? inside(x, y, time) : around(x, y, time);
    };
}

// One digit for each picture: 1 text, 2 motion.
std::string Detect(IVideoProcess& vp, const Clip& clip, int pictures) {
    std::string told;
    const VPContentSink sink{
        [](void* context, uint32_t result) { *static_cast<std::string*>(context) += std::to_string(result); },
        &told};
    EXPECT_EQ(vp.SetOption(VP_METHOD_CONTENT_DETECTION, VP_OPTION_CONTENT_CALLBACK, &sink), 0);
    kivtest::Bytes luma(kWidth * kHeight);
    VPPictureInfo info{};
    info.planes[0] = luma.data();
    info.strides[0] = info.width = kWidth;
    info.height = kHeight;
    info.format = 23;
    for (int time = 0; time < pictures; ++time) {
        for (int i = 0; i < kWidth * kHeight; ++i) {
            luma[i] = static_cast<uint8_t>(clip(i % kWidth, i / kWidth, time));
        }
        EXPECT_EQ(vp.Process(VP_METHOD_CONTENT_DETECTION, &info, nullptr, 0), 0);
    }
    // The sink points to a local string, so it has to be taken out before returning. The last
    // picture is then processed once more: it must add no digit, but the detector does see it.
    const VPContentSink none{};
    EXPECT_EQ(vp.SetOption(VP_METHOD_CONTENT_DETECTION, VP_OPTION_CONTENT_CALLBACK, &none), 0);
    EXPECT_EQ(vp.Process(VP_METHOD_CONTENT_DETECTION, &info, nullptr, 0), 0);
    return told;
}

const Clip kStillPage = [](int x, int y, int) { return Page(x, y); };

TEST(ContentDetection, TellsPagesFromFilms) {
    const Clip photo_page = [](int x, int y, int time) {
        const int row = (y + 5 * time) % 450;
        return x > 100 && x < 350 && row > 50 && row < 250 ? Photo(x, row) : Page(x, y + 5 * time);
    };
    const Clip slow_film = [](int x, int y, int time) {
        const int across = x - 20 * time, down = y - 100;
        if (across >= 0 && across < 16 && down >= across && down < 24) return down % 3 ? 0 : 255;
        // The film advances in 2 of 5 pictures, which makes 12 of 30, while the pointer moves in
        // each one.
        return Film(x, y, time * 2 / 5 * 3);
    };
    const struct {
        const char* name;
        bool motion;
        Clip clip;
    } clips[] = {
        {"a page", false, kStillPage},
        {"scrolled", false, [](int x, int y, int time) { return Page(x, y + 3 * time); }},
        {"scrolled fast", false, [](int x, int y, int time) { return Page(x, y + 47 * time); }},
        {"turned", false, [](int x, int y, int time) { return Page(x, y + time / 3 * kHeight); }},
        {"scrolled, grey on white", false,
         [](int x, int y, int time) {
             return Page(x, y + 3 * time, {190, 250});
         }},
        {"scrolled, white on black", false,
         [](int x, int y, int time) {
             return Page(x, y + 3 * time, {200, 30});
         }},
        {"scrolled, unsharp", false, [](int x, int y, int time) { return BlurredPage(x, y + 3 * time); }},
        {"scrolled, with a photo", false, photo_page},
        {"with a small film", false, InWindow(440, 200, 160, 90, Film, kStillPage)},
        {"a film", true, Film},
        {"dark", true, [](int x, int y, int time) { return 16 + Film(x, y, time) / 10; }},
        {"sharp", true,
         [](int x, int y, int time) { return Film(x, y, time) / 2 + Mix(x + 3 * time, y + time) % 80; }},
        {"noisy", true, [](int x, int y, int time) { return Film(x, y, time) + Mix(x + time * 7777, y) % 12; }},
        {"12 pictures a second, under a pointer", true, slow_film},
        {"in a window", true, InWindow(150, 75, 320, 180, Film, kStillPage)},
        {"between bars", true, InWindow(0, 45, kWidth, 270, Film, [](int, int, int) { return 16; })},
        {"a cartoon", true, Cartoon},
    };
    for (const auto& [name, motion, clip] : clips) {
        const auto vp = kivtest::CreateLumvex();
        const std::string told = Detect(*vp, clip, 14);
        // Guards the substr below, which throws when it starts beyond the end.
        ASSERT_EQ(told.size(), 14u);
        // The first pictures count as text until films are certain.
        EXPECT_EQ(told.substr(motion ? 5 : 0), std::string(motion ? 9 : 14, motion ? '2' : '1')) << name;
    }
}

TEST(ContentDetection, FollowsChangesAndStartsAnew) {
    const auto vp = kivtest::CreateLumvex();
    // A photo that appears is no film.
    const Clip photo_at_3 = [](int x, int y, int time) { return time < 3 ? Page(x, y) : Photo(x, y); };
    EXPECT_EQ(Detect(*vp, photo_at_3, 12), std::string(12, '1'));
    // The same instance goes on from clip to clip here, so these offsets allow for the time it
    // takes to change its mind.
    EXPECT_EQ(Detect(*vp, Film, 10).substr(2), std::string(8, '2'));
    EXPECT_EQ(Detect(*vp, kStillPage, 12).substr(7), std::string(5, '1'));

    EXPECT_EQ(Detect(*vp, Film, 10).back(), '2');
    const bool started = true;
    EXPECT_EQ(vp->SetOption(VP_METHOD_CONTENT_DETECTION, VP_OPTION_CONTENT_STARTED, &started), 0);
    // The film was already recognised, so starting with 1 again shows that the earlier verdict was
    // dropped.
    EXPECT_EQ(Detect(*vp, Film, 3), "112");
}

}  // namespace
