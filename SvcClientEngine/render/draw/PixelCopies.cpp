#include "PixelCopies.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "BgraRow.h"
#include "CpuFeatures.h"
#include "DrawGeometry.h"

namespace torva {

namespace {

constexpr uint32_t kI420 = KivFourCC("I420"), kIYUV = KivFourCC("IYUV"), kYV12 = KivFourCC("YV12"),
                   kNV12 = KivFourCC("NV12"), kIMC2 = KivFourCC("IMC2"), kIMC4 = KivFourCC("IMC4");
constexpr uint32_t kYUY2 = KivFourCC("YUY2"), kYUNV = KivFourCC("YUNV"), kV422 = KivFourCC("V422"),
                   kYUYV = KivFourCC("YUYV"), kUYVY = KivFourCC("UYVY"), kY422 = KivFourCC("Y422"),
                   kUYNV = KivFourCC("UYNV"), kHDYC = KivFourCC("HDYC");

// Not IMC1 and IMC3: their planes begin at multiples of 16 rows.
constexpr uint32_t kPlanar[] = {kI420, kIYUV, kYV12, kNV12, kIMC2, kIMC4};
constexpr uint32_t kYuyvFirst[] = {kYUY2, kYUNV, kV422, kYUYV, kUYVY, kY422, kUYNV, kHDYC};
constexpr uint32_t kUyvyFirst[] = {kUYVY, kY422, kUYNV, kHDYC, kYUY2, kYUNV, kV422, kYUYV};

bool Contains(std::span<const uint32_t> list, uint32_t fourcc) {
    return std::find(list.begin(), list.end(), fourcc) != list.end();
}

void CopyRows(const uint8_t* source, ptrdiff_t source_pitch, uint8_t* target, ptrdiff_t target_pitch,
              size_t bytes, uint32_t rows) {
    for (uint32_t row = 0; row < rows; row++) {
        std::memcpy(target, source, bytes);
        source += source_pitch;
        target += target_pitch;
    }
}

template <class Pack>
void Write16Bits(const uint8_t* from, uint8_t* to, uint32_t width, Pack pack) {
    for (uint32_t x = 0; x < width; x++, from += 3, to += 2) {
        const auto pixel = static_cast<uint16_t>(pack(from[0], from[1], from[2]));
        std::memcpy(to, &pixel, 2);
    }
}

}  // namespace

void WriteBgraPlain(const uint8_t* from, uint8_t* to, uint32_t width) {
    constexpr uint32_t kOpaque = 0xFF000000;
    uint32_t pixel;
    // Reads a byte of the next one too, which the last doesn't have.
    for (uint32_t x = 1; x < width; x++, from += 3, to += 4) {
        std::memcpy(&pixel, from, 4);
        pixel |= kOpaque;
        std::memcpy(to, &pixel, 4);
    }
    if (width == 0) return;
    pixel = from[0] | from[1] << 8 | from[2] << 16 | kOpaque;
    std::memcpy(to, &pixel, 4);
}

std::span<const uint32_t> GetCompatibleFourCC(uint32_t fourcc) {
    if (fourcc == kI420 || fourcc == kYV12) return kPlanar;
    if (fourcc == kNV12) return {&kPlanar[3], 1};
    if (fourcc == kYUY2) return kYuyvFirst;
    if (fourcc == kUYVY) return kUyvyFirst;
    return {};
}

bool IsFourCCCompatible(uint32_t frame, uint32_t surface) {
    return Contains(GetCompatibleFourCC(frame), surface);
}

bool BltYUV_NV12(const KivPlanes& source, const KivSurfaceRows& target, uint32_t width, uint32_t height) {
    if (target.fourcc != kNV12) return false;
    CopyRows(source.planes[0], source.pitches[0], target.bits, target.pitch, width, height);
    CopyRows(source.planes[1], source.pitches[1], target.bits + target.pitch * ptrdiff_t{height}, target.pitch,
             width, height / 2);
    return true;
}

bool BltYUV_Planar(const KivPlanes& source, const KivSurfaceRows& target, uint32_t width, uint32_t height) {
    if (!Contains(kPlanar, target.fourcc)) return false;
    const ptrdiff_t pitch = target.pitch;
    uint8_t* const chroma = target.bits + pitch * ptrdiff_t{height};
    const uint32_t rows = height / 2, columns = width / 2;
    CopyRows(source.planes[0], source.pitches[0], target.bits, pitch, width, height);
    if (target.fourcc == kNV12) {
        for (uint32_t y = 0; y < rows; y++) {
            const ptrdiff_t offset = source.pitches[1] * ptrdiff_t{y};
            uint8_t* const row = chroma + pitch * ptrdiff_t{y};
            for (uint32_t x = 0; x < columns; x++) {
                row[2 * x] = source.planes[1][offset + x];
                row[2 * x + 1] = source.planes[2][offset + x];
            }
        }
        return true;
    }
    const bool v_first = target.fourcc == kYV12 || target.fourcc == kIMC2;
    const bool side_by_side = target.fourcc == kIMC2 || target.fourcc == kIMC4;
    const ptrdiff_t chroma_pitch = side_by_side ? pitch : pitch / 2;
    uint8_t* const second = side_by_side ? chroma + pitch / 2 : chroma + chroma_pitch * ptrdiff_t{rows};
    CopyRows(source.planes[v_first ? 2 : 1], source.pitches[1], chroma, chroma_pitch, columns, rows);
    CopyRows(source.planes[v_first ? 1 : 2], source.pitches[1], second, chroma_pitch, columns, rows);
    return true;
}

bool BltYUV_Packed(const uint8_t* source, ptrdiff_t source_pitch, uint32_t source_fourcc,
                   const KivSurfaceRows& target, uint32_t width, uint32_t height) {
    if ((source_fourcc != kYUY2 && source_fourcc != kUYVY) || !Contains(kYuyvFirst, target.fourcc))
        return false;
    const auto first_four = [](std::span<const uint32_t> list, uint32_t fourcc) {
        return Contains(list.first(4), fourcc);
    };
    if (first_four(kYuyvFirst, source_fourcc) == first_four(kYuyvFirst, target.fourcc)) {
        CopyRows(source, source_pitch, target.bits, target.pitch, size_t{2} * width, height);
        return true;
    }
    for (uint32_t y = 0; y < height; y++) {
        const uint8_t* const from = source + source_pitch * ptrdiff_t{y};
        uint8_t* const to = target.bits + target.pitch * ptrdiff_t{y};
        for (uint32_t x = 0; x < width; x++) {
            uint16_t pair;
            std::memcpy(&pair, from + size_t{2} * x, 2);
            pair = static_cast<uint16_t>(pair << 8 | pair >> 8);
            std::memcpy(to + size_t{2} * x, &pair, 2);
        }
    }
    return true;
}

void BltBGR(const uint8_t* source, ptrdiff_t source_pitch, uint8_t* target, ptrdiff_t target_pitch,
            KivRgbRows form, uint32_t width, uint32_t height) {
    if (form == KivRgbRows::kBgr) {
        const size_t bytes =
            std::min<size_t>(size_t{3} * width, static_cast<size_t>(std::max<ptrdiff_t>(target_pitch, 0)));
        CopyRows(source, source_pitch, target, target_pitch, bytes, height);
        return;
    }
    const auto write_bgra = (KivCPUFeatureDetect() & kCpuSSSE3) != 0 ? WriteBgraSsse3 : WriteBgraPlain;
    for (uint32_t y = 0; y < height; y++) {
        if (form == KivRgbRows::kBgra) {
            write_bgra(source, target, width);
        } else if (form == KivRgbRows::kRgb565) {
            Write16Bits(source, target, width, [](uint32_t b, uint32_t g, uint32_t r) {
                return (r & 0xF8) << 8 | (g & 0xFC) << 3 | b >> 3;
            });
        } else {
            Write16Bits(source, target, width, [](uint32_t b, uint32_t g, uint32_t r) {
                return 0x8000 | (r & 0xF8) << 7 | (g & 0xF8) << 2 | b >> 3;
            });
        }
        source += source_pitch;
        target += target_pitch;
    }
}

void BltFramePart(const uint8_t* frame, const BITMAPINFOHEADER& description, const RECT& part, uint8_t* target,
                  ptrdiff_t target_pitch, KivRgbRows form) {
    const ptrdiff_t pitch = (ptrdiff_t{description.biWidth} * 24 + 31) / 32 * 4;
    const bool bottom_up = description.biHeight > 0;
    const ptrdiff_t first_row = bottom_up ? description.biHeight - 1 - part.top : part.top;
    BltBGR(frame + first_row * pitch + ptrdiff_t{3} * part.left, bottom_up ? -pitch : pitch, target,
           target_pitch, form, static_cast<uint32_t>(KivWidth(part)), static_cast<uint32_t>(KivHeight(part)));
}

void StretchFramePart(const uint8_t* frame, const BITMAPINFOHEADER& description, const RECT& part, HDC dc,
                      LONG width, LONG height) {
    BITMAPINFO info{};
    info.bmiHeader = description;
    // Rows count from the bottom there, whichever way they lie.
    const LONG bottom_row = std::abs(description.biHeight) - part.bottom;
    StretchDIBits(dc, 0, 0, width, height, part.left, bottom_row, KivWidth(part), KivHeight(part), frame, &info,
                  DIB_RGB_COLORS, SRCCOPY);
}

}  // namespace torva
