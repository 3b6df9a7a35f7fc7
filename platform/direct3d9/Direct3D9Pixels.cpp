#include "Direct3D9Pixels.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Direct3D9 {

namespace {

constexpr uint32_t FourCC(const char (&letters)[5]) {
    return static_cast<uint32_t>(letters[0] | letters[1] << 8 | letters[2] << 16 | letters[3] << 24);
}

uint32_t GetBytes(D3DFORMAT format) {  // of a pixel, or of its luma
    switch (format) {
        case D3DFMT_A8R8G8B8:
        case D3DFMT_X8R8G8B8:
            return 4;
        case D3DFMT_R8G8B8:
            return 3;
        case D3DFMT_R5G6B5:
        case D3DFMT_X1R5G5B5:
            return 2;
        default:
            return 1;
    }
}

// Where the values of pixel (0, 0) lie, and how far it is to the next ones.
struct YuvLayout {
    size_t y, u, v;
    size_t luma_step, chroma_step;
    size_t chroma_pitch;
    uint32_t rows_per_color;
};

YuvLayout GetLayout(uint32_t fourcc, size_t pitch, size_t height) {
    const size_t chroma = pitch * height, half = pitch / 2;
    const size_t aligned = pitch * ((height + 15) / 16 * 16),
                 aligned_half = pitch * ((height / 2 + 15) / 16 * 16);
    switch (fourcc) {
        case FourCC("I420"):
        case FourCC("IYUV"):
            return {0, chroma, chroma + half * (height / 2), 1, 1, half, 2};
        case FourCC("YV12"):
            return {0, chroma + half * (height / 2), chroma, 1, 1, half, 2};
        case FourCC("NV12"):
            return {0, chroma, chroma + 1, 1, 2, pitch, 2};
        case FourCC("IMC1"):
            return {0, aligned + aligned_half, aligned, 1, 1, pitch, 2};
        case FourCC("IMC3"):
            return {0, aligned, aligned + aligned_half, 1, 1, pitch, 2};
        case FourCC("IMC2"):
            return {0, chroma + half, chroma, 1, 1, pitch, 2};
        case FourCC("IMC4"):
            return {0, chroma, chroma + half, 1, 1, pitch, 2};
        case FourCC("UYVY"):
        case FourCC("Y422"):
        case FourCC("UYNV"):
        case FourCC("HDYC"):
            return {1, 0, 2, 2, 4, pitch, 1};
        default:
            return {0, 1, 3, 2, 4, pitch, 1};
    }
}

// In 65536ths.
uint32_t ToRgb(int y, int u, int v) {
    const int luma = 76309 * (y - 16) + 32768;
    const auto byte = [](int value) { return static_cast<uint32_t>(std::clamp(value >> 16, 0, 255)); };
    return 0xFF000000 | byte(luma + 104597 * (v - 128)) << 16 |
           byte(luma - 25675 * (u - 128) - 53279 * (v - 128)) << 8 | byte(luma + 132201 * (u - 128));
}

// 5 or 6 bits, from the highest on, as 8.
uint32_t Widen(uint32_t value, uint32_t bits) {
    return value << (8 - bits) | value >> (2 * bits - 8);
}

uint32_t LoadRgb(D3DFORMAT format, const uint8_t* pixel) {
    uint32_t value = 0;
    std::memcpy(&value, pixel, GetBytes(format));
    if (format == D3DFMT_A8R8G8B8) return value;
    if (format == D3DFMT_R5G6B5) {
        value = Widen(value >> 11, 5) << 16 | Widen(value >> 5 & 63, 6) << 8 | Widen(value & 31, 5);
    } else if (format == D3DFMT_X1R5G5B5) {
        value = Widen(value >> 10 & 31, 5) << 16 | Widen(value >> 5 & 31, 5) << 8 | Widen(value & 31, 5);
    }
    return value | 0xFF000000;
}

void StoreRgb(D3DFORMAT format, uint8_t* pixel, uint32_t value) {
    const uint32_t r = value >> 16 & 255, g = value >> 8 & 255, b = value & 255;
    if (format == D3DFMT_R5G6B5) value = r >> 3 << 11 | g >> 2 << 5 | b >> 3;
    if (format == D3DFMT_X1R5G5B5) value = 0x8000 | r >> 3 << 10 | g >> 3 << 5 | b >> 3;
    std::memcpy(pixel, &value, GetBytes(format));
}

}  // namespace

bool IsRgbFormat(D3DFORMAT format) {
    return format >= D3DFMT_R8G8B8 && format <= D3DFMT_X1R5G5B5;
}

D3DFORMAT ToFormat(const std::string& letters) {
    uint32_t fourcc = 0;
    std::memcpy(&fourcc, letters.data(), std::min<size_t>(letters.size(), 4));
    return static_cast<D3DFORMAT>(fourcc);
}

// Rows have gaps, as on a card, and planes of any layout have room.
CPixels::CPixels(const D3DSURFACE_DESC& made_as, bool is_lockable, const void* maker)
    : description(made_as),
      lockable(is_lockable),
      device(maker),
      pitch((made_as.Width * std::max(GetBytes(made_as.Format), 2u) + 32 + 63) / 64 * 64),
      rows(size_t{pitch} * (made_as.Height + (IsRgbFormat(made_as.Format) ? 0 : made_as.Height + 48))) {}

KivCanvas CPixels::GetCanvas() {
    return {rows.data(), static_cast<ptrdiff_t>(pitch), static_cast<int32_t>(description.Width),
            static_cast<int32_t>(description.Height), GetBytes(description.Format) * 8};
}

CArgbPixels::CArgbPixels(CPixels& pixels) : m_pixels(pixels) {
    const D3DFORMAT format = pixels.description.Format;
    const uint32_t width = pixels.description.Width, height = pixels.description.Height;
    if (GetBytes(format) != 4) {
        pixels.argb.resize(size_t{width} * height);
        m_canvas = {reinterpret_cast<uint8_t*>(pixels.argb.data()), ptrdiff_t{4} * width,
                    static_cast<int32_t>(width), static_cast<int32_t>(height)};
        Read();
        return;
    }
    m_canvas = pixels.GetCanvas();
    if (format != D3DFMT_X8R8G8B8) return;
    for (uint32_t y = 0; y < height; y++) {
        auto* const row = reinterpret_cast<uint32_t*>(pixels.rows.data() + size_t{pixels.pitch} * y);
        for (uint32_t x = 0; x < width; x++) row[x] |= 0xFF000000;
    }
}

void CArgbPixels::Read() {
    const D3DSURFACE_DESC& description = m_pixels.description;
    const uint32_t bytes = GetBytes(description.Format);
    const YuvLayout yuv = GetLayout(description.Format, m_pixels.pitch, description.Height);
    uint32_t* out = m_pixels.argb.data();
    for (uint32_t y = 0; y < description.Height; y++, out += description.Width) {
        const uint8_t* const row = m_pixels.rows.data() + size_t{m_pixels.pitch} * y;
        if (IsRgbFormat(description.Format)) {
            for (uint32_t x = 0; x < description.Width; x++)
                out[x] = LoadRgb(description.Format, row + size_t{bytes} * x);
            continue;
        }
        const uint8_t* const colors = m_pixels.rows.data() + yuv.chroma_pitch * (y / yuv.rows_per_color);
        for (uint32_t x = 0; x < description.Width; x++) {
            const size_t color = yuv.chroma_step * (x / 2);
            out[x] = ToRgb(row[yuv.y + yuv.luma_step * x], colors[yuv.u + color], colors[yuv.v + color]);
        }
    }
}

void CArgbPixels::Keep() const {
    const D3DSURFACE_DESC& description = m_pixels.description;
    if (GetBytes(description.Format) == 4) return;  // they were there already
    const uint32_t* from = m_pixels.argb.data();
    for (uint32_t y = 0; y < description.Height; y++) {
        uint8_t* out = m_pixels.rows.data() + size_t{m_pixels.pitch} * y;
        for (uint32_t x = 0; x < description.Width; x++, out += GetBytes(description.Format))
            StoreRgb(description.Format, out, *from++);
    }
}

}  // namespace Direct3D9
