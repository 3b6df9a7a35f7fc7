#include "CameraScene.h"

#include <jpeglib.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "PictureKind.h"

namespace {

using KivTesting::CameraPicture;

struct Scene {
    const uint32_t index;
    const int32_t width, height;

    uint8_t Y(int32_t x, int32_t y) const { return static_cast<uint8_t>(40 + ((x + 2 * y + 4 * index) & 127)); }
    uint8_t U(int32_t x) const { return static_cast<uint8_t>(80 + 96 * x / width); }
    uint8_t V(int32_t y) const { return static_cast<uint8_t>(80 + 96 * y / height); }
};

uint8_t Clamp(int32_t value) {
    return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

void PaintRgb(const Scene& scene, bool top_first, uint32_t pitch, uint8_t* room) {
    for (int32_t y = 0; y < scene.height; ++y) {
        uint8_t* out = room + static_cast<size_t>(top_first ? y : scene.height - 1 - y) * pitch;
        const int32_t v = scene.V(y) - 128;
        for (int32_t x = 0; x < scene.width; ++x, out += 3) {
            const int32_t luma = 298 * (scene.Y(x, y) - 16) + 128, u = scene.U(x) - 128;
            out[0] = Clamp((luma + 516 * u) >> 8);
            out[1] = Clamp((luma - 100 * u - 208 * v) >> 8);
            out[2] = Clamp((luma + 409 * v) >> 8);
        }
    }
}

void PaintPacked(const Scene& scene, int32_t luma_at, uint32_t pitch, uint8_t* room) {
    for (int32_t y = 0; y < scene.height; ++y) {
        uint8_t* out = room + static_cast<size_t>(y) * pitch;
        for (int32_t x = 0; x < scene.width; ++x, out += 2) {
            out[luma_at] = scene.Y(x, y);
            out[1 - luma_at] = x & 1 ? scene.V(y) : scene.U(x);
        }
    }
}

// Each row is a part of one ramp.
uint8_t* PaintLuma(const Scene& scene, uint32_t pitch, uint8_t* out) {
    std::vector<uint8_t> ramp(scene.width + 128);  // rows begin somewhere in its first 128 bytes
    for (size_t x = 0; x < ramp.size(); ++x) ramp[x] = scene.Y(static_cast<int32_t>(x), 0);
    for (int32_t y = 0; y < scene.height; ++y, out += pitch)
        std::copy_n(ramp.begin() + (2 * y & 127), scene.width, out);
    return out;
}

void PaintPlanar(const Scene& scene, bool v_first, uint32_t pitch, uint8_t* room) {
    uint8_t* chroma = PaintLuma(scene, pitch, room);
    const uint32_t half = (pitch + 1) / 2;
    std::vector<uint8_t> across((scene.width + 1) / 2);
    for (size_t x = 0; x < across.size(); ++x) across[x] = scene.U(static_cast<int32_t>(2 * x));
    for (const bool v : {v_first, !v_first}) {
        for (int32_t y = 0; y < scene.height; y += 2, chroma += half) {
            if (v) {
                std::fill_n(chroma, across.size(), scene.V(y));
            } else {
                std::copy(across.begin(), across.end(), chroma);
            }
        }
    }
}

void PaintSemiPlanar(const Scene& scene, uint32_t pitch, uint8_t* room) {
    uint8_t* chroma = PaintLuma(scene, pitch, room);
    for (int32_t y = 0; y < scene.height; y += 2, chroma += pitch)
        for (int32_t x = 0; x + 1 < scene.width; x += 2) {
            chroma[x] = scene.U(x);
            chroma[x + 1] = scene.V(y);
        }
}

void PaintJpeg(const Scene& scene, std::span<uint8_t> room) {
    jpeg_compress_struct coder;
    jpeg_error_mgr errors;
    coder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&coder);
    uint8_t* bytes = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&coder, &bytes, &size);
    coder.image_width = scene.width;
    coder.image_height = scene.height;
    coder.input_components = 3;
    coder.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&coder);
    jpeg_set_quality(&coder, 85, TRUE);
    jpeg_start_compress(&coder, TRUE);
    std::vector<uint8_t> row(scene.width * 3);
    uint8_t* rows[] = {row.data()};
    for (int32_t y = 0; y < scene.height; ++y) {
        for (int32_t x = 0; x < scene.width; ++x) {
            row[x * 3] = scene.Y(x, y);
            row[x * 3 + 1] = scene.U(x);
            row[x * 3 + 2] = scene.V(y);
        }
        jpeg_write_scanlines(&coder, rows, 1);
    }
    jpeg_finish_compress(&coder);
    jpeg_destroy_compress(&coder);
    std::copy_n(bytes, std::min<size_t>(size, room.size()), room.data());
    std::free(bytes);
}

}  // namespace

void ClearRoom(std::span<uint8_t> room) {
    for (uint8_t& byte : room) byte = 0;
}

size_t GetCompressedLength(std::span<const uint8_t> room) {
    size_t length = room.size();
    while (length > 0 && room[length - 1] == 0) --length;
    return length;
}

void PaintMovingPicture(const CameraPicture& picture, std::span<uint8_t> room) {
    const Scene scene{picture.index, picture.width, std::abs(picture.height)};
    switch (picture.subtype) {
        case 0:
            return PaintRgb(scene, picture.height < 0, picture.pitch, room.data());
        case FourLetters("YUY2"):
            return PaintPacked(scene, 0, picture.pitch, room.data());
        case FourLetters("UYVY"):
            return PaintPacked(scene, 1, picture.pitch, room.data());
        case FourLetters("I420"):
            return PaintPlanar(scene, false, picture.pitch, room.data());
        case FourLetters("YV12"):
            return PaintPlanar(scene, true, picture.pitch, room.data());
        case FourLetters("NV12"):
            return PaintSemiPlanar(scene, picture.pitch, room.data());
        case FourLetters("MJPG"):
            return PaintJpeg(scene, room);
        default:
            break;  // another compressed one: nobody here could read it
    }
}
