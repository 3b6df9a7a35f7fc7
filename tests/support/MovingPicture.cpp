/*
 * Builds synthetic I420 pictures by arithmetic alone, degrades or shrinks them, and scores how
 * close two are. Random numbers come from fixed seeds, so the same arguments give the same picture
 * on each run. MakePicture samples one texture, built on first use, and its results can pass by
 * value through AddNoise and Dim. Widths and heights are taken as even, since planes lie back to
 * back without padding.
 */
#include "MovingPicture.h"

// The thread sanitizer's own, where it is at work.
extern "C" {
// Weak declarations resolve to null when no sanitizer is linked in, so each call below first tests
// the address.
[[gnu::weak]] void __tsan_ignore_thread_begin();
[[gnu::weak]] void __tsan_ignore_thread_end();
[[gnu::weak]] void __tsan_read1(void* address);
[[gnu::weak]] void __tsan_write1(void* address);
}

namespace kivtest {
namespace {

// Shadows of whole pictures would cost more than all else that tests do.
class Unwatched {
public:
    Unwatched() {
        if (__tsan_ignore_thread_begin) __tsan_ignore_thread_begin();
    }
    ~Unwatched() {
        if (__tsan_ignore_thread_end) __tsan_ignore_thread_end();
    }
    Unwatched(const Unwatched&) = delete;
    Unwatched& operator=(const Unwatched&) = delete;
};

// Byte by byte, since the sanitizer looks at each row that memcpy copies.
void CopyRows(const uint8_t* __restrict from, int from_stride, uint8_t* __restrict to, int to_stride,
              int columns, int rows) {
    if (__tsan_read1) {
        __tsan_read1(const_cast<uint8_t*>(from));
        __tsan_write1(to);
    }
    for (int y = 0; y < rows; ++y, from += from_stride, to += to_stride) {
        for (int x = 0; x < columns; ++x) to[x] = from[x];
    }
}

}  // namespace

Picture::Picture(int w, int h) : width(w), height(h) {
    const Unwatched unwatched;
    data.resize(w * h * 3 / 2);
}

void Picture::CopyFrom(const uint8_t* const planes[3], int luma_stride, int chroma_stride) {
    for (int plane = 0; plane < 3; ++plane) {
        const int columns = plane ? width / 2 : width;
        CopyRows(planes[plane], plane ? chroma_stride : luma_stride, Plane(plane), columns, columns,
                 plane ? height / 2 : height);
    }
}

void Picture::CopyTo(int plane, uint8_t* to, int stride) const {
    const int columns = plane ? width / 2 : width;
    CopyRows(Plane(plane), columns, to, stride, columns, plane ? height / 2 : height);
}

Bytes MakeTexture(int size) {
    std::minstd_rand random(1);
    Bytes texture(size * size);
    // The three layers reach at most 135, 39 and 15, so their sum stops at 189 and never wraps a
    // byte. The size must be a multiple of 64, so that the cells of each layer fill it exactly.
    for (const int step : {64, 16, 4}) {
        const int cells = size / step;
        std::vector<int> grid(cells * cells);
        for (int& value : grid) value = static_cast<int>(random() % (step * 2 + 8));
        const auto at = [&](int x, int y) { return grid[y % cells * cells + x % cells]; };
        for (int i = 0; i < size * size; ++i) {
            const int x = i % size / step, y = i / size / step, right = i % size % step, down = i / size % step;
            const int top = at(x, y) * (step - right) + at(x + 1, y) * right;
            const int bottom = at(x, y + 1) * (step - right) + at(x + 1, y + 1) * right;
            texture[i] += static_cast<uint8_t>((top * (step - down) + bottom * down) / (step * step));
        }
    }
    return texture;
}

Picture MakePicture(int width, int height, int time) {
    constexpr int kSize = 512;
    static const Bytes texture = MakeTexture(kSize);
    // One more than time, because minstd_rand turns a seed of 0 into 1, and times 0 and 1 would
    // share their noise.
    std::minstd_rand random(time + 1);
    Picture picture(width, height);
    // Coordinates are those of a scene 1280 wide: at width 320 each pixel steps 4 columns, so
    // small pictures show the same scene.
    const int scale = std::max(1280 / width, 1);
    for (int y = 0; y < height; ++y) {
        const int row = y * scale;
        for (int x = 0; x < width; ++x) {
            const int column = x * scale;
            // A band 200 columns wide, repeated every 1024, moves right by 6 columns per unit of
            // time: at time 10 it covers columns 60 to 259.
            const bool front = ((column - time * 6) & 1023) < 200 && row % 720 > 200 && row % 720 < 500;
            const int u = front ? (column - time * 6) * 2 : column + time * 3 / 2;
            const int v = front ? row * 2 : row + time / 2;
            const int value = texture[(v & (kSize - 1)) * kSize + (u & (kSize - 1))] + (random() >> 8 & 3);
            // The value is at most 192, so both cases stay in video range: 43 to 235 in front, 16
            // to 208 behind.
            picture.data[y * width + x] = static_cast<uint8_t>(front ? 235 - value : 16 + value);
        }
    }
    for (const int plane : {1, 2}) {
        for (int i = 0; i < width * height / 4; ++i) {
            const int x = i % (width / 2) * scale * 2 + time * 3 / 2;
            picture.Plane(plane)[i] = static_cast<uint8_t>(128 + x / plane % 64 / 4);
        }
    }
    return picture;
}

Picture AddNoise(Picture picture, double deviation, int seed) {
    std::minstd_rand random(seed + 1);
    std::normal_distribution<double> noise(0, deviation);
    for (uint8_t& byte : picture.data) {
        byte = static_cast<uint8_t>(std::clamp<long>(std::lround(byte + noise(random)), 0, 255));
    }
    return picture;
}

Picture Dim(Picture picture, double share) {
    for (uint8_t& byte : picture.data) {
        // Values shrink towards black, which is 16 in luma and 128 in chroma: luma 235 at a share
        // of 0.5 gives 126.
        const double black = &byte < picture.Plane(1) ? 16 : 128;
        byte = static_cast<uint8_t>(std::lround(black + (byte - black) * share));
    }
    return picture;
}

Picture Halve(const Picture& picture) {
    Picture half(picture.width / 2, picture.height / 2);
    for (int plane = 0; plane < 3; ++plane) {
        const int columns = plane ? half.width / 2 : half.width;
        const uint8_t* from = picture.Plane(plane);
        for (int i = 0; i < columns * (plane ? half.height / 2 : half.height); ++i) {
            // Source rows are twice as wide as the result's: with 4 columns, i = 5 reads from
            // offset 18, which is row 2, column 2. For chroma this holds only when the picture's
            // width is a multiple of four.
            const uint8_t* four = from + i / columns * columns * 4 + i % columns * 2;
            half.Plane(plane)[i] =
                static_cast<uint8_t>((four[0] + four[1] + four[columns * 2] + four[columns * 2 + 1] + 2) / 4);
        }
    }
    return half;
}

double GetLumaPsnr(const Picture& a, const Picture& b, PictureArea area) {
    int64_t error = 0;
    for (uint32_t y = area.top; y < area.top + area.height; ++y) {
        for (uint32_t x = area.left; x < area.left + area.width; ++x) {
            const int difference = a.data[y * a.width + x] - b.data[y * a.width + x];
            error += difference * difference;
        }
    }
    // An error of at least 1 avoids a division by zero: equal pictures of 1280 by 720 give about
    // 108 dB.
    return 10 * std::log10(255.0 * 255.0 * area.width * area.height /
                           static_cast<double>(std::max<int64_t>(error, 1)));
}

}  // namespace kivtest
