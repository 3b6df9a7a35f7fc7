#include "KivPictureLayout.h"

#include <algorithm>

namespace torva {

namespace {

using namespace zel;

// Far above every size that is used, and few of them can be added up without wrapping.
constexpr uint64_t kSaturated = uint64_t{1} << 61;

uint64_t Product(uint64_t a, uint64_t b) {
    return a != 0 && b > kSaturated / a ? kSaturated : a * b;
}

// The end of the last row of a plane, counted from its first byte.
uint64_t RowsEnd(uint64_t stride, uint64_t row, uint64_t rows) {
    return row == 0 || rows == 0 ? 0 : Product(stride, rows - 1) + row;
}

KivPictureLayout Planar420(const KivVideoFormatEx& format) {
    const uint64_t width = format.format.width, height = format.format.height, half = width / 2;
    KivPictureLayout layout{.known = true, .plane_count = 3};
    for (uint32_t i = 0; i < 3; ++i) {
        layout.strides[i] = std::max<uint32_t>(format.strides[i], i == 0 ? width : half);
    }
    const uint64_t s0 = layout.strides[0], s1 = layout.strides[1], s2 = layout.strides[2];
    layout.offsets[1] = Product(s0, height);
    layout.offsets[2] = layout.offsets[1] + Product(s1, height) / 2;
    layout.pitch = s0 + (s1 + s2) / 2;
    layout.size = layout.offsets[2] + Product(s2, height) / 2;
    layout.extent = std::max(RowsEnd(s0, width, height), layout.offsets[2] + RowsEnd(s2, half, height / 2));
    return layout;
}

KivPictureLayout SemiPlanar420(const KivVideoFormatEx& format) {
    const uint64_t width = format.format.width, height = format.format.height;
    KivPictureLayout layout{.known = true, .plane_count = 2};
    layout.strides[0] = std::max(format.strides[0], format.format.width);
    layout.strides[1] = std::max(format.strides[1], format.format.width);
    layout.offsets[1] = Product(layout.strides[0], height);
    layout.pitch = uint64_t{layout.strides[0]} + layout.strides[1] / 2;
    layout.size = layout.offsets[1] + Product(layout.strides[1], height) / 2;
    layout.extent = std::max(RowsEnd(layout.strides[0], width, height),
                             layout.offsets[1] + RowsEnd(layout.strides[1], width / 2 * 2, height / 2));
    return layout;
}

KivPictureLayout PlanarRgb(const KivVideoFormatEx& format) {
    const uint64_t width = format.format.width, height = format.format.height;
    KivPictureLayout layout{.known = true, .plane_count = 3};
    for (uint32_t i = 0; i < 3; ++i) layout.strides[i] = std::max(format.strides[i], format.format.width);
    // The planes lie a first plane's size apart, unless one of the others is wider.
    const uint64_t first = Product(layout.strides[0], height);
    layout.offsets[1] = first;
    layout.offsets[2] = first + std::max(first, Product(layout.strides[1], height));
    layout.pitch = 3 * uint64_t{layout.strides[0]};
    layout.extent = layout.offsets[2] + RowsEnd(layout.strides[2], width, height);
    layout.size = std::max(3 * first, layout.extent);
    return layout;
}

// Rows of 16 and 24 bits a pixel end on multiples of four bytes, and those of 32 do anyway.
KivPictureLayout Packed(const KivVideoFormatEx& format, uint32_t bits) {
    const uint64_t row = (uint64_t{format.format.width} * bits + 31) / 32 * 4;
    KivPictureLayout layout{.known = true};
    layout.pitch = std::max<uint64_t>(format.pitch, row);
    layout.strides[0] = static_cast<uint32_t>(layout.pitch);
    layout.size = layout.extent = Product(layout.pitch, format.format.height);
    return layout;
}

}  // namespace

KivPictureLayout KivLayOutPicture(const KivVideoFormatEx& format) {
    switch (format.format.video_type) {
        case ZelI420:
        case ZelYV12:
            return Planar420(format);
        case ZelNV12:
        case ZelNV21:
            return SemiPlanar420(format);
        case ZelYUY2:
        case ZelUYVY:
            return Packed(format, 16);
        case ZelRGB24:
        case ZelBGR24:
        case ZelRGB24Flip:
        case ZelBGR24Flip:
            return Packed(format, 24);
        case ZelRGBA32:
        case ZelBGRA32:
        case ZelARGB32:
        case ZelABGR32:
        case ZelRGBA32Flip:
        case ZelBGRA32Flip:
        case ZelARGB32Flip:
        case ZelABGR32Flip:
            return Packed(format, 32);
        case ZelRGBPlanar:
            return PlanarRgb(format);
        default:
            return {};
    }
}

uint64_t KivCalcVideoFrameSize(const KivVideoFormat& format) {
    switch (format.video_type) {
        case ZelNV12:
        case ZelNV21:
            return Product(format.width, uint64_t{format.height} + format.height / 2);
        case ZelGray8:
            return Product(format.width, format.height);
        default:
            return KivLayOutPicture({.format = format}).size;
    }
}

uint64_t KivCalcVideoFrameSizeEx(const KivVideoFormatEx& format) {
    return KivLayOutPicture(format).size;
}

uint64_t KivCalcVideoPitchEx(const KivVideoFormatEx& format) {
    return KivLayOutPicture(format).pitch;
}

KivResult KivGetVideoPlanes(const KivVideoFormat& format, uint8_t* base, uint8_t* planes[3],
                            uint32_t strides[3]) {
    const KivPictureLayout layout = KivLayOutPicture({.format = format});
    if (!layout.known) return ZEL_E_INVALIDARG;
    for (uint32_t i = 0; i < std::max(layout.plane_count, 1u); ++i) {
        planes[i] = base + layout.offsets[i];
        strides[i] = layout.strides[i];
    }
    return ZEL_S_OK;
}

}  // namespace torva
