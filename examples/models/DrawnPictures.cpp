#include "DrawnPictures.h"

namespace {

constexpr int kWidth = 1280, kHeight = 720;

// The camera turns by so many pixels.
BgrPicture DrawPersonInRoom(int turn) {
    constexpr int kSoft = 2;  // drawn larger, so that edges get soft
    BgrPicture room(kWidth * kSoft, kHeight * kSoft, {188, 196, 190});
    const auto fill = [&](int left, int top, int width, int height, const Rgb& color) {
        room.Fill((left - turn) * kSoft, top * kSoft, width * kSoft, height * kSoft, color);
    };
    fill(-kWidth, 600, 3 * kWidth, 120, {110, 84, 66});
    fill(70, 70, 300, 300, {240, 240, 236});
    fill(86, 86, 128, 268, {150, 190, 225});
    fill(226, 86, 128, 268, {150, 190, 225});
    std::minstd_rand random(7);
    for (const int board : {210, 370, 530}) {
        fill(880, board, 340, 12, {90, 66, 50});
        for (int left = 890, width; left < 1180; left += width + 2) {
            width = 14 + static_cast<int>(random() >> 8) % 16;
            const int height = 70 + static_cast<int>(random() >> 8) % 45;
            fill(left, board - height, width, height, kivtest::GetRandomColor(random));
        }
    }
    const double face = 190 * kSoft;
    Draw(room,
         {(600.0 - turn / 2) * kSoft, 290 * kSoft, face, 2.8, {224, 172, 130}, {60, 40, 30}, {52, 84, 140}});
    return Shrink(room, kSoft);
}

BgrPicture DrawPage() {
    BgrPicture page(kWidth, kHeight, {250, 250, 248});
    constexpr int kLeft = 70, kTextWidth = 1140;
    constexpr Rgb kInk{30, 32, 40};
    int top = 70 + Font(14).Print("Notes of the meeting", kLeft, 40, kTextWidth, kInk, page);
    const Font font(8);
    for (const char* const paragraph :
         {"The new office opens in March. Everybody gets a desk near a window, and the kitchen has "
          "room for twenty people.",
          "The budget for next quarter was agreed. Please send your comments to the whole team before "
          "Friday.",
          "Next meeting: Tuesday at 10 o'clock, in the large room on the second floor."}) {
        top += 20 + font.Print(paragraph, kLeft, top, kTextWidth, kInk, page);
    }
    return page;
}

BgrPicture DrawPageWithFilm(int turn) {
    BgrPicture page = DrawPage();
    Paste(Scale(DrawPersonInRoom(turn), 480, 270), 720, 420, page);
    return page;
}

}  // namespace

std::vector<NamedPicture> DrawPictures() {
    const BgrPicture person = DrawPersonInRoom(0), page = DrawPage();
    return {{"A person before a room", person, person},
            {"A page of text", page, page},
            {"A page with a film in it", DrawPageWithFilm(20), DrawPageWithFilm(0)}};
}
