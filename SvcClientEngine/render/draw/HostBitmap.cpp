#include "HostBitmap.h"

#include <cstdlib>
#include <cstring>

#include "KivLog.h"

namespace torva {

namespace {

constexpr int32_t kLargestSide = 16384;

BITMAPINFO DescribeRows(int32_t width, int32_t height, WORD bits) {
    BITMAPINFO info{};
    info.bmiHeader.biSize = sizeof(info.bmiHeader);
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = height;
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = bits;
    return info;
}

size_t GetPitch(int32_t width, uint32_t bits) {
    return (static_cast<size_t>(width) * bits + 31) / 32 * 4;
}

// A header, a table of colours and the rows behind it, of 24 or 32 bits.
KivBitmapBits ReadPackedBits(const void* packed) {
    BITMAPINFOHEADER header;
    std::memcpy(&header, packed, sizeof(header));
    const int32_t height = std::abs(header.biHeight);
    if (header.biCompression != BI_RGB || (header.biBitCount != 24 && header.biBitCount != 32) ||
        header.biWidth <= 0 || height <= 0 || header.biWidth > kLargestSide || height > kLargestSide)
        return {};
    const size_t pitch = GetPitch(header.biWidth, header.biBitCount), bytes = header.biBitCount / 8;
    const uint8_t* const rows = static_cast<const uint8_t*>(packed) + header.biSize;
    KivBitmapBits bits{header.biWidth, height, header.biBitCount == 32, {}};
    bits.pixels.reserve(static_cast<size_t>(header.biWidth) * static_cast<size_t>(height));
    for (int32_t y = 0; y < height; y++) {
        const uint8_t* pixel = rows + pitch * static_cast<size_t>(header.biHeight > 0 ? height - 1 - y : y);
        for (int32_t x = 0; x < header.biWidth; x++, pixel += bytes) {
            const uint32_t alpha = bits.has_alpha ? pixel[3] : 255;
            bits.pixels.push_back(pixel[0] | pixel[1] << 8 | pixel[2] << 16 | alpha << 24);
        }
    }
    return bits;
}

}  // namespace

KivBitmapBits KivReadBitmap(HBITMAP bitmap) {
    DIBSECTION section{};
    const int size = GetObjectW(bitmap, sizeof(section), &section);
    const BITMAP& description = section.dsBm;
    if (size == 0 || description.bmWidth <= 0 || description.bmHeight <= 0 ||
        description.bmWidth > kLargestSide || description.bmHeight > kLargestSide)
        return {};
    KivBitmapBits bits{static_cast<int32_t>(description.bmWidth),
                       static_cast<int32_t>(description.bmHeight),
                       size == sizeof(section) && description.bmBitsPixel == 32,
                       {}};
    bits.pixels.resize(static_cast<size_t>(bits.width) * static_cast<size_t>(bits.height));
    const HDC screen = GetDC(nullptr);
    if (!screen) {
        KivLog(0, "GetBits(),GetDC failed! errorcode = ", GetLastError());
        return {};
    }
    BITMAPINFO info = DescribeRows(bits.width, -bits.height, 32);
    const int rows =
        GetDIBits(screen, bitmap, 0, static_cast<UINT>(bits.height), bits.pixels.data(), &info, DIB_RGB_COLORS);
    const DWORD error = GetLastError();
    ReleaseDC(nullptr, screen);
    if (rows != bits.height) {
        KivLog(0, "GetBits(),GetDIBits(fill bits) failed! errorcode = ", error);
        return {};
    }
    if (!bits.has_alpha)
        for (uint32_t& pixel : bits.pixels) pixel |= 0xFF000000;
    return bits;
}

KivBitmap KivMakeBitmap(const KivBitmapBits& bits) {
    if (bits.pixels.empty()) return {};
    const HDC memory = CreateCompatibleDC(nullptr);
    if (!memory) {
        KivLog(0, "MakeBitmap(),CreateCompatibleDC failed.errorcode=", GetLastError());
        return {};
    }
    const WORD bit_count = bits.has_alpha ? 32 : 24;
    const BITMAPINFO info = DescribeRows(bits.width, bits.height, bit_count);
    void* memory_rows = nullptr;
    KivBitmap bitmap(CreateDIBSection(memory, &info, DIB_RGB_COLORS, &memory_rows, nullptr, 0));
    const DWORD error = GetLastError();
    DeleteDC(memory);
    if (!bitmap || !memory_rows) {
        KivLog(0, "MakeBitmap(),CreateDIBSection failed.errorcode=", error);
        return {};
    }
    const size_t pitch = GetPitch(bits.width, bit_count), bytes = bit_count / 8;
    const uint32_t* pixel = bits.pixels.data();
    for (int32_t y = bits.height - 1; y >= 0; y--) {
        uint8_t* out = static_cast<uint8_t*>(memory_rows) + pitch * static_cast<size_t>(y);
        for (int32_t x = 0; x < bits.width; x++, out += bytes, pixel++) std::memcpy(out, pixel, bytes);
    }
    return bitmap;
}

KivBitmapBits KivReadPicture(const KivPictureReference& picture) {
    if (!picture.handle) return {};
    if (picture.bmptype == KivPictureReference::kBitmap)
        return KivReadBitmap(static_cast<HBITMAP>(picture.handle));
    if (picture.bmptype == KivPictureReference::kPackedBits) return ReadPackedBits(picture.handle);
    const void* const memory = GlobalLock(picture.handle);
    if (!memory) return {};
    KivBitmapBits bits = ReadPackedBits(memory);
    GlobalUnlock(picture.handle);
    return bits;
}

KivBitmap KivMakeBitmap(const KivPictureReference& picture) {
    return KivMakeBitmap(KivReadPicture(picture));
}

}  // namespace torva
