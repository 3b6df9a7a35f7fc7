#include "HostBitmap.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "KivLog.h"

namespace torva {

namespace {

constexpr int32_t kLargestSide = 16384;
constexpr uint32_t kOpaque = 0xFF000000;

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

// One pixel of a row, 0xAARRGGBB. Those of 8 bits and less are numbers in the table of colours.
uint32_t ReadPixel(const uint8_t* row, int32_t x, uint32_t bits, const uint8_t* colors) {
    const size_t first_bit = static_cast<size_t>(x) * bits;
    const uint8_t* pixel = row + first_bit / 8;
    if (bits == 16) {
        const uint32_t value = pixel[0] | pixel[1] << 8;
        const auto widen = [](uint32_t part) { return (part & 31) << 3 | (part & 31) >> 2; };
        return kOpaque | widen(value >> 10) << 16 | widen(value >> 5) << 8 | widen(value);
    }
    if (bits <= 8) pixel = colors + 4 * (*pixel >> (8 - bits - first_bit % 8) & ((1u << bits) - 1));
    const uint32_t alpha = bits == 32 ? uint32_t{pixel[3]} << 24 : kOpaque;
    return pixel[0] | pixel[1] << 8 | pixel[2] << 16 | alpha;
}

// A header, behind it a colour for each number that a pixel of up to 8 bits can have, and the rows.
KivBitmapBits ReadPackedBits(const void* packed) {
    BITMAPINFOHEADER header;
    std::memcpy(&header, packed, sizeof(header));
    const uint32_t bit_count = header.biBitCount;
    const int64_t height = std::abs(int64_t{header.biHeight});
    constexpr uint32_t kBitCounts[] = {1, 4, 8, 16, 24, 32};
    if (header.biSize < sizeof(header) || header.biCompression != BI_RGB ||
        std::find(std::begin(kBitCounts), std::end(kBitCounts), bit_count) == std::end(kBitCounts) ||
        header.biWidth <= 0 || height == 0 || header.biWidth > kLargestSide || height > kLargestSide)
        return {};
    const uint8_t* const colors = static_cast<const uint8_t*>(packed) + header.biSize;
    const uint8_t* const rows = colors + (bit_count <= 8 ? size_t{4} << bit_count : 0);
    const size_t pitch = GetPitch(header.biWidth, bit_count);
    KivBitmapBits bits{header.biWidth, static_cast<int32_t>(height), bit_count == 32, {}};
    bits.pixels.reserve(static_cast<size_t>(header.biWidth) * static_cast<size_t>(height));
    for (int64_t y = 0; y < height; y++) {
        const uint8_t* const row = rows + pitch * static_cast<size_t>(header.biHeight > 0 ? height - 1 - y : y);
        for (int32_t x = 0; x < header.biWidth; x++)
            bits.pixels.push_back(ReadPixel(row, x, bit_count, colors));
    }
    return bits;
}

}  // namespace

void KivApplyColorKey(KivBitmapBits& bits, COLORREF key) {
    if (key == kKivNoColorKey) return;
    for (uint32_t& pixel : bits.pixels) {
        pixel |= kOpaque;
        if (pixel == KivToPixel(key)) pixel = 0;
    }
    bits.has_alpha = true;
}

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
        for (uint32_t& pixel : bits.pixels) pixel |= kOpaque;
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
