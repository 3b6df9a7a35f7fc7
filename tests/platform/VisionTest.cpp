/*
 * Measures how well people, faces, text and films are found in pictures drawn here, where the
 * truth is known. A seeded generator makes grounds and people, FindPerson fills a mask, and the
 * mask is compared with what DrawnPerson::At says of the same points. Faces are compared with the
 * numbers they were drawn from. For screens, one CContentFinder sees eight pictures in a row, and
 * the shares of the screen it calls text or film must stay within the limits of each case.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "CContentFinder.h"
#include "DrawnPerson.h"
#include "TextPage.h"

namespace kivtest {
namespace {

constexpr int kWidth = 320, kHeight = 180;

// Three bytes a pixel, with rows packed without padding. Only a pointer to the pixels is handed
// over, so the picture has to outlive the call that uses the result.
vision::Picture AsSeen(const BgrPicture& picture) {
    return {picture.data.data(), picture.width, picture.height, picture.width * 3, 3};
}

// How much of all that belongs to the person, by the truth or by the mask, both say so of. Every third pixel
// tells.
double GetOverlap(const DrawnPerson& person, const std::vector<uint8_t>& mask) {
    int both = 0, any = 0;
    // The width of 320 is no multiple of 3, so the samples shift from row to row: columns 0, 3, 6
    // in the first, 1, 4, 7 in the second. Adding 0.5 asks for the middle of a pixel.
    for (int i = 0; i < kWidth * kHeight; i += 3) {
        const bool is_there = person.At(i % kWidth + 0.5, i / kWidth + 0.5) != nullptr;
        both += is_there && mask[i] > 127;
        any += is_there || mask[i] > 127;
    }
    // Were there no person in truth or mask, this would be 0.0 / 0, not a number, and the caller's
    // EXPECT_GT would fail.
    return static_cast<double>(both) / any;
}

TEST(Vision, FindsPeopleBeforeAnyGround) {
    const struct {
        Ground ground;
        double mean;
    } cases[] = {{Ground::kPlain, 0.97}, {Ground::kPage, 0.97}, {Ground::kShelf, 0.92}, {Ground::kWild, 0.85}};
    for (const auto& [ground, expected] : cases) {
        constexpr int kPeople = 16, kTimes = 3;
        double sum = 0;
        for (int i = 0; i < kPeople; ++i) {
            std::minstd_rand random(i * 1000 + 1);
            // Odd ones are drawn at 960 by 540 and shrunk, which blends the pixels at the outline.
            // Even ones are drawn in the final size.
            const int times = i % 2 ? kTimes : 1;  // soft edges, and sharp ones
            BgrPicture picture = MakeGround(ground, kWidth * times, kHeight * times, random);
            DrawnPerson person = MakePerson(kWidth * times, kHeight * times, random);
            Draw(picture, person);
            picture = Shrink(picture, times);
            // The truth has to shrink with the picture, or At would be asked in other units than
            // the mask has.
            person.x /= times, person.y /= times, person.face_width /= times;
            std::vector<uint8_t> mask(kWidth * kHeight);
            vision::FindPerson(AsSeen(picture), mask.data());
            sum += GetOverlap(person, mask);
        }
        EXPECT_GT(sum / kPeople, expected) << static_cast<int>(ground);
    }
}

// Models get frames of every shape in one size.
TEST(Vision, FindsPeopleInSqueezedFrames) {
    for (const int width : {240, 180}) {  // of frames that are 180 high
        constexpr int kPeople = 10, kTimes = 4;
        double sum = 0;
        for (int i = 0; i < kPeople; ++i) {
            std::minstd_rand random(i * 1000 + 1);
            BgrPicture frame = MakeGround(Ground::kPlain, width * kTimes, kHeight * kTimes, random);
            const DrawnPerson person = MakePerson(frame.width, frame.height, random);
            Draw(frame, person);
            BgrPicture squeezed(kWidth, kHeight, {});
            int both = 0, any = 0;
            // These lead from the middle of a squeezed pixel back to the frame. For a width of 240
            // the frame is 960 by 720, so column 0 reads from 1.5 and row 0 from 2. Picture and
            // truth both go through them, so the person itself needs no squeezing.
            const auto across = [&](int x) { return (x + 0.5) * frame.width / kWidth; };
            const auto down = [&](int y) { return (y + 0.5) * kTimes; };
            for (int y = 0; y < kHeight; ++y) {
                for (int x = 0; x < kWidth; ++x) {
                    const size_t from = size_t{3} * (int(down(y)) * frame.width + int(across(x)));
                    std::copy_n(&frame.data[from], 3, &squeezed.data[size_t{3} * (y * kWidth + x)]);
                }
            }
            std::vector<uint8_t> mask(kWidth * kHeight);
            vision::FindPerson(AsSeen(squeezed), mask.data());
            for (int j = 0; j < kWidth * kHeight; j += 3) {
                const bool is_there = person.At(across(j % kWidth), down(j / kWidth)) != nullptr;
                both += is_there && mask[j] > 127;
                any += is_there || mask[j] > 127;
            }
            sum += static_cast<double>(both) / any;
        }
        EXPECT_GT(sum / kPeople, 0.95) << width;
    }
}

TEST(Vision, FindsFacesAndNothingElse) {
    BgrPicture picture(kWidth, kHeight, {60, 90, 120});
    picture.Fill(20, 20, 60, 60, {224, 172, 130});  // a box of that colour has no chin
    Draw(picture, {200, 70, 44, 2.6, {230, 95, 50}, {30, 25, 20}, {200, 180, 150}});  // an orange shape
    EXPECT_TRUE(vision::FindFaces(AsSeen(picture), 4).empty());
    // Filled with 9, so that the zeros below show that FindPerson writes the whole mask even when
    // it finds nobody.
    std::vector<uint8_t> mask(kWidth * kHeight, 9);
    vision::FindPerson(AsSeen(picture), mask.data());
    EXPECT_TRUE(std::ranges::all_of(mask, [](uint8_t value) { return value == 0; }));

    const DrawnPerson people[] = {{130, 60, 44, 2.6, {224, 172, 130}, {30, 25, 20}, {200, 180, 150}},
                                  {250, 70, 30, 2.6, {160, 105, 72}, {30, 25, 20}, {40, 90, 60}}};
    for (const DrawnPerson& person : people) Draw(picture, person);
    const std::vector<vision::Box> faces = vision::FindFaces(AsSeen(picture), 4);
    ASSERT_EQ(faces.size(), 2u);
    // The faces are expected in the order of people, which is from left to right and also from
    // large to small. Of the height only the chin is checked, half a face below the middle.
    for (int i = 0; i < 2; ++i) {
        EXPECT_NEAR(faces[i].x + faces[i].width / 2.0, people[i].x, 3);
        EXPECT_NEAR(faces[i].width, people[i].face_width, 3);
        EXPECT_NEAR(faces[i].y + faces[i].height, people[i].y + people[i].FaceHeight() / 2, 5);
    }
    EXPECT_EQ(vision::FindFaces(AsSeen(picture), 1).size(), 1u);
}

constexpr int kScreenWidth = 512, kScreenHeight = 287;

// Copies brightness only and doesn't clip: the caller sees to it that from fits into to at this
// place.
void Paste(const Picture& from, int left, int top, Picture& to) {
    for (int y = 0; y < from.height; ++y) {
        std::copy_n(from.Plane(0) + y * from.width, from.width, to.Plane(0) + (top + y) * to.width + left);
    }
}

Picture MakePage(int letters) {
    return MakeTextPage(kScreenWidth, kScreenHeight, letters);
}
// Frames, bars and edges, but no letter.
Picture MakeWindows() {
    Picture screen = MakeEmptyPage(kScreenWidth, kScreenHeight);
    // Six boxes, at 7, 82 and so on to 382, each 60 wide, with a dark bar of nine rows on top.
    for (int left = 7; left < kScreenWidth - 70; left += 75) {
        for (int y = 21; y < 222; ++y) {
            std::fill_n(screen.Plane(0) + y * kScreenWidth + left, 60, y < 30 ? uint8_t{40} : uint8_t{120});
        }
    }
    return screen;
}
Picture MakePageWithFilm(int time, int width, int height) {
    Picture page = MakePage(600);
    Paste(MakePicture(width, height, time), 40, 24, page);
    return page;
}

Picture MakeScrolledPage(int top) {
    // Drawn once and shared by all calls. A screen is 287 rows of these 1200, so top may be 913 at
    // most; the last step of the test asks for 7 * 17 = 119.
    static const Picture tall = MakeTextPage(kScreenWidth, 1200, 3000);
    Picture page = MakeEmptyPage(kScreenWidth, kScreenHeight);
    std::copy_n(tall.Plane(0) + top * kScreenWidth, kScreenWidth * kScreenHeight, page.Plane(0));
    return page;
}

TEST(Vision, TellsTextFromFilms) {
    const struct {
        const char* name;
        std::function<Picture(int time)> draw;
        double least_text, most_text, least_film, most_film;  // shares of the screen
    } cases[] = {
        {"empty", [](int) { return MakeEmptyPage(kScreenWidth, kScreenHeight); }, 0, 0, 0, 0},
        {"windows", [](int) { return MakeWindows(); }, 0, 0, 0, 0},
        {"page", [](int) { return MakePage(500); }, 0.5, 0.8, 0, 0},
        {"typing", [](int time) { return MakePage(300 + time); }, 0.3, 0.5, 0, 0},
        {"scrolling", [](int time) { return MakeScrolledPage(time * 17); }, 0.9, 1, 0, 0},
        {"photo", [](int) { return MakePageWithFilm(1, 240, 140); }, 0.4, 0.9, 0, 0},
        {"two screens", [](int time) { return time % 2 ? MakePageWithFilm(1, 240, 140) : MakeWindows(); }, 0,
         0.9, 0, 0},
        {"small film", [](int time) { return MakePageWithFilm(time, 160, 90); }, 0.4, 0.9, 0.03, 0.15},
        {"large film", [](int time) { return MakePageWithFilm(time, 420, 240); }, 0, 0.4, 0.6, 0.9},
        {"film", [](int time) { return MakePicture(kScreenWidth, kScreenHeight, time); }, 0, 0.01, 0.95, 1},
    };
    for (const auto& [name, draw, least_text, most_text, least_film, most_film] : cases) {
        // One finder for all eight pictures of a case, as movement shows only between pictures. A
        // new one for the next case keeps the screens of the last out of it.
        vision::CContentFinder finder;
        for (int time = 0; time < 8; ++time) {
            const Picture screen = draw(time);
            const auto contents =
                finder.Find({screen.Plane(0), kScreenWidth, kScreenHeight, kScreenWidth, 1}, 20);
            EXPECT_LE(contents.size(), 20u);
            // Places are added up by area. The small film, 160 by 90 of 512 by 287, is about 0.098
            // of the screen, within its limits of 0.03 and 0.15.
            double text = 0, film = 0;
            for (const auto& [place, moves] : contents) {
                EXPECT_LE(place.x + place.width, kScreenWidth);
                EXPECT_LE(place.y + place.height, kScreenHeight);
                (moves ? film : text) += place.width * place.height / double{kScreenWidth * kScreenHeight};
            }
            if (time < 2) continue;  // a second screen is new, too
            EXPECT_TRUE(text >= least_text && text <= most_text) << name << " " << text;
            EXPECT_TRUE(film >= least_film && film <= most_film) << name << " " << film;
        }
    }
}

}  // namespace
}  // namespace kivtest
