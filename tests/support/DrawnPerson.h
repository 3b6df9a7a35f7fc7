#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

// People before grounds of all kinds, drawn, and where they are.
namespace kivtest {

struct Rgb {
    int red, green, blue;
};

// Blue, green and red bytes without gaps.
struct BgrPicture {
    int width;
    int height;
    std::vector<uint8_t> data;

    BgrPicture(int w, int h, const Rgb& color);
    void Set(int x, int y, const Rgb& color);
    void Fill(int left, int top, int w, int h, const Rgb& color);
};

// Seen from the front, down to where the picture ends. Sizes are in pixels.
struct DrawnPerson {
    double x, y;        // the middle of the face
    double face_width;  // its height is a third more
    double shoulders;   // their width, in those of the face
    Rgb skin, hair, shirt;

    double FaceHeight() const { return face_width * 4 / 3; }

    // Null: he isn't there.
    const Rgb* At(double px, double py) const;
};

void Draw(BgrPicture& picture, const DrawnPerson& person);

// With the soft edges of a smaller picture.
BgrPicture Shrink(const BgrPicture& picture, int times);

enum class Ground { kPlain, kPage, kShelf, kWild };

Rgb GetRandomColor(std::minstd_rand& random);
BgrPicture MakeGround(Ground ground, int width, int height, std::minstd_rand& random);
DrawnPerson MakePerson(int width, int height, std::minstd_rand& random);

}  // namespace kivtest
