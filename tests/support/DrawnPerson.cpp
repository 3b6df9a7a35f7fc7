/*
 * Draws simple people on varied grounds into pictures of BGR bytes. MakeGround gives the
 * background and MakePerson the sizes and colours; Draw then asks DrawnPerson::At about each pixel
 * and leaves the ground where it answers null. Shrink averages a finished picture down to softer
 * edges. The random functions advance the caller's generator, so the order of calls decides what
 * comes out.
 */
#include "DrawnPerson.h"

namespace kivtest {

BgrPicture::BgrPicture(int w, int h, const Rgb& color) : width(w), height(h), data(size_t{3} * w * h) {
    Fill(0, 0, w, h, color);
}

void BgrPicture::Set(int x, int y, const Rgb& color) {
    // The position isn't checked, so it must lie inside the picture; Fill clips before it calls
    // this.
    uint8_t* const pixel = &data[(size_t{1} * y * width + x) * 3];
    pixel[0] = static_cast<uint8_t>(std::clamp(color.blue, 0, 255));
    pixel[1] = static_cast<uint8_t>(std::clamp(color.green, 0, 255));
    pixel[2] = static_cast<uint8_t>(std::clamp(color.red, 0, 255));
}

void BgrPicture::Fill(int left, int top, int w, int h, const Rgb& color) {
    for (int y = std::max(top, 0); y < std::min(top + h, height); ++y) {
        for (int x = std::max(left, 0); x < std::min(left + w, width); ++x) Set(x, y, color);
    }
}

// Measures in faces from the middle, so one set of numbers fits all sizes. The first match wins:
// face, hair behind it, shirt, then neck. With a face 60 wide and 80 high, a point 20 below the
// middle has down = 0.25 and lies on the mouth. The result points into this person and lives no
// longer than he does.
const Rgb* DrawnPerson::At(double px, double py) const {
    const double across = std::abs(px - x) / face_width;
    const double down = (py - y) / FaceHeight();  // 0.5 at the chin
    if (std::hypot(across * 2, down * 2) < 1 && down > -0.38) {
        const bool eye = std::abs(across - 0.2) < 0.06 && std::abs(down + 0.1) < 0.04;
        const bool mouth = across < 0.15 && std::abs(down - 0.25) < 0.03;
        return eye || mouth ? &hair : &skin;
    }
    if (std::hypot(across / 0.58, (down + 0.1) / 0.55) < 1 && down < 0.1) return &hair;
    // The shoulders widen along a root curve: with shoulders of 3, at down = 0.72 the slope is
    // 0.25 and the shirt reaches 0.25 + 1.25 * 0.5 = 0.875 to each side.
    const double slope = std::clamp((down - 0.62) / 0.4, 0.0, 1.0);
    if (down > 0.62 && across < 0.25 + (shoulders / 2 - 0.25) * std::sqrt(slope)) return &shirt;
    return across < 0.24 && down > 0 && down < 0.7 ? &skin : nullptr;
}

void Draw(BgrPicture& picture, const DrawnPerson& person) {
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            // The half moves the point to the middle of the pixel.
            if (const Rgb* const color = person.At(x + 0.5, y + 0.5)) picture.Set(x, y, *color);
        }
    }
}

// Each byte is the mean of times * times bytes of the same colour, rounded down. What doesn't fill
// a block is dropped: 7 by 7 pixels shrunk by 2 give 3 by 3.
BgrPicture Shrink(const BgrPicture& picture, int times) {
    BgrPicture small(picture.width / times, picture.height / times, {0, 0, 0});
    for (size_t i = 0; i < small.data.size(); ++i) {
        const size_t x = i / 3 % small.width, y = i / 3 / small.width;
        int sum = 0;
        for (int j = 0; j < times * times; ++j) {
            const size_t row = y * times + j / times, column = x * times + j % times;
            sum += picture.data[(row * picture.width + column) * 3 + i % 3];
        }
        small.data[i] = static_cast<uint8_t>(sum / (times * times));
    }
    return small;
}

Rgb GetRandomColor(std::minstd_rand& random) {
    const auto value = [&] { return static_cast<int>(random() >> 8 & 255); };
    return {value(), value(), value()};
}

BgrPicture MakeGround(Ground ground, int width, int height, std::minstd_rand& random) {
    // The limit is raised to 1 because a small picture makes width / 4 zero, which can't be a
    // divisor.
    const auto below = [&](int limit) { return static_cast<int>(random() >> 8) % std::max(limit, 1); };
    BgrPicture picture(width, height, ground == Ground::kPage ? Rgb{240, 240, 240} : GetRandomColor(random));
    if (ground == Ground::kPage) {
        for (int y = 4; y < height; y += 8) {
            for (int x = 4; x < width - 4; x += 2 + below(3)) picture.Fill(x, y, 1, 4, {30, 30, 30});
        }
    } else if (ground == Ground::kShelf) {
        // Bars are 12 wide but start 4 to 11 apart, so each covers part of the one before. The
        // height must be at least 3, as height / 3 is also the step of the inner loop.
        for (int x = 0; x < width; x += 4 + below(8)) {
            const Rgb color = GetRandomColor(random);
            for (int y = 0; y < height; y += height / 3) picture.Fill(x, y + 6, 12, height / 3 - 6, color);
        }
    } else if (ground == Ground::kWild) {
        for (int i = 0; i < 60; ++i) {
            const Rgb color = GetRandomColor(random);
            picture.Fill(below(width) - 10, below(height) - 10, below(width / 4), below(height / 3), color);
        }
    }
    return picture;
}

DrawnPerson MakePerson(int width, int height, std::minstd_rand& random) {
    constexpr Rgb kSkins[] = {{241, 194, 160}, {224, 172, 130}, {198, 134, 90}, {160, 105, 72}, {125, 78, 50}};
    constexpr Rgb kHairs[] = {{30, 25, 20}, {90, 60, 40}, {180, 180, 180}, {60, 40, 30}};
    const auto between = [&](double from, double to) {
        // Both ends can come up, as the random part runs from 0 to 1023.
        return from + (to - from) * (random() >> 8 & 1023) / 1023;
    };
    // The face follows the height: 43 to 86 pixels in a picture 240 high. Its middle then stays at
    // least 0.85 face widths from the top, and the face reaches up only 0.67.
    const double face = height * between(0.18, 0.36);
    return {between(face * 1.2, width - face * 1.2),
            between(face * 0.85, height * 0.5),
            face,
            between(2.4, 3.3),
            kSkins[random() >> 8 & 3],
            kHairs[random() >> 8 & 3],
            GetRandomColor(random)};
}

}  // namespace kivtest
