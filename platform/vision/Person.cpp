#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "Vision.h"

namespace vision {

namespace {

// How likely a pixel belongs to somebody with that face, from its place alone: from -1 to 1.
class Outline {
public:
    explicit Outline(const Box& face)
        : m_x(face.x + face.width * 0.5f),
          m_chin(static_cast<float>(face.y + face.height)),
          m_width(static_cast<float>(face.width)),
          m_height(static_cast<float>(face.height) * 1.1f) {}

    float At(int x, int y) const {
        const float across = std::abs(x - m_x) / m_width;
        const float up = (m_chin - y) / m_height;  // 0 at the chin, 1 at the hair
        // The head with its hair.
        const float head = std::hypot(across / 0.62f, (up - 0.55f) / 0.68f);
        // The shoulders, which fall away from the neck.
        const float down = std::clamp((-up - 0.1f) / 0.6f, 0.f, 1.f);
        const float body = up > 0 ? 9 : across / (0.42f + 1.05f * std::sqrt(down));
        return std::clamp((1 - std::min(head, body)) * 3, -1.f, 1.f);
    }

private:
    const float m_x, m_chin, m_width, m_height;
};

// Which colours are more common on one side than on the other.
class Colors {
public:
    void Add(const uint8_t* pixel, bool inside) {
        ++m_counts[inside][Index(pixel)];
        ++m_sums[inside];
    }
    // From -1, only outside, to 1, only inside.
    float Get(const uint8_t* pixel) const {
        const float inside = GetShare(true, pixel), outside = GetShare(false, pixel);
        return (inside - outside) / (inside + outside + 1e-4f);
    }

private:
    static int Index(const uint8_t* pixel) { return pixel[0] >> 4 << 8 | (pixel[1] >> 4) << 4 | pixel[2] >> 4; }
    float GetShare(bool inside, const uint8_t* pixel) const {
        return static_cast<float>(m_counts[inside][Index(pixel)]) / static_cast<float>(m_sums[inside] + 1);
    }

    std::array<std::array<int, 4096>, 2> m_counts{};
    std::array<int, 2> m_sums{};
};

// The mean of five neighbours, from one line into another.
void SmoothLine(const uint8_t* from, int step, int count, uint8_t* to) {
    const auto at = [&](int i) { return from[std::clamp(i, 0, count - 1) * step]; };
    int sum = at(-2) + at(-1) + at(0) + at(1) + at(2);
    for (int i = 0; i < count; ++i) {
        to[i] = static_cast<uint8_t>((sum + 2) / 5);
        sum += at(i + 3) - at(i - 2);
    }
}

void Smooth(uint8_t* mask, int width, int height) {
    std::vector<uint8_t> line(std::max(width, height));
    for (int y = 0; y < height; ++y) {
        SmoothLine(mask + y * width, 1, width, line.data());
        std::copy_n(line.data(), width, mask + y * width);
    }
    for (int x = 0; x < width; ++x) {
        SmoothLine(mask + x, width, height, line.data());
        for (int y = 0; y < height; ++y) mask[y * width + x] = line[y];
    }
}

}  // namespace

int GetLuma(const Picture& picture, int x, int y) {
    const uint8_t* const pixel = picture.At(x, y);
    return picture.pixel_size < 3 ? *pixel : (pixel[0] * 29 + pixel[1] * 150 + pixel[2] * 77) >> 8;
}

float GetBrightness(const Picture& picture) {
    int64_t sum = 0;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) sum += GetLuma(picture, x, y);
    }
    return static_cast<float>(sum) / 255 / static_cast<float>(std::max(picture.width * picture.height, 1));
}

void FindPerson(const Picture& picture, uint8_t* mask) {
    const size_t pixels = static_cast<size_t>(picture.width) * picture.height;
    const std::vector<Box> faces = FindFaces(picture, 1);
    if (faces.empty()) {
        std::fill_n(mask, pixels, uint8_t{0});
        return;
    }
    const Outline outline(faces[0]);
    std::vector<float> places(pixels);
    Colors colors;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            const float place = places[y * picture.width + x] = outline.At(x, y);
            if (std::abs(place) > 0.5f) colors.Add(picture.At(x, y), place > 0);
        }
    }
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            const int i = y * picture.width + x;
            const float sum = places[i] + colors.Get(picture.At(x, y)) * 0.75f;
            mask[i] = static_cast<uint8_t>(std::clamp(128 + sum * 512, 0.f, 255.f));
        }
    }
    Smooth(mask, picture.width, picture.height);
    Smooth(mask, picture.width, picture.height);
}

}  // namespace vision
