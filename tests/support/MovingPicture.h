#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

// Pictures as a camera might give them, and how alike two are.
namespace kivtest {

using Bytes = std::vector<uint8_t>;

struct PictureArea {
    uint32_t left;
    uint32_t top;
    uint32_t width;
    uint32_t height;
};

// What the thread sanitizer sees of the copies below is one byte of each plane: enough to find others at work
// there.
struct Picture {
    int width = 0;
    int height = 0;
    Bytes data;  // I420 without gaps

    Picture() = default;
    Picture(int w, int h);
    uint8_t* Plane(int plane) {
        return data.data() + (plane > 0) * width * height + (plane > 1) * width * height / 4;
    }
    const uint8_t* Plane(int plane) const { return const_cast<Picture*>(this)->Plane(plane); }
    void CopyFrom(const uint8_t* const planes[3], int luma_stride, int chroma_stride);
    void CopyTo(int plane, uint8_t* to, int stride) const;
    bool operator==(const Picture&) const = default;
};

// Smooth at three scales, and tileable.
Bytes MakeTexture(int size);

// A textured scene that pans, something that crosses it, and the noise of a camera.
Picture MakePicture(int width, int height, int time);

// With the noise of a camera, different for each seed.
Picture AddNoise(Picture picture, double deviation, int seed);

// In a share of the light.
Picture Dim(Picture picture, double share);

// Half as wide and high, each pixel the mean of four.
Picture Halve(const Picture& picture);

double GetLumaPsnr(const Picture& a, const Picture& b, PictureArea area);
inline double GetLumaPsnr(const Picture& a, const Picture& b) {
    if (a.width != b.width || a.height != b.height) return 0;
    return GetLumaPsnr(a, b, {0, 0, static_cast<uint32_t>(a.width), static_cast<uint32_t>(a.height)});
}

}  // namespace kivtest
