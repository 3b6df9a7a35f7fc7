#include "KivPictureLayout.h"

#include <algorithm>

#include "KivVideoTypes.h"

namespace torva {

namespace {

// Far above every size that is used, and few of them can be added up without wrapping.
constexpr uint64_t kSaturated = uint64_t{1} << 61;

// Rows have less than 40 bits of bytes.
uint64_t Product(uint64_t row, uint32_t rows) {
    return (row >> 8) * rows > kSaturated >> 8 ? kSaturated : row * rows;
}

// The end of the last row of a plane, counted from its first byte.
uint64_t RowsEnd(uint64_t stride, uint64_t row, uint32_t rows) {
    return row == 0 || rows == 0 ? 0 : Product(stride, rows - 1) + row;
}

}  // namespace

KivPictureLayout KivLayOutPicture(const KivVideoFormatEx& format) {
    KivPictureLayout layout;
    const KivVideoType& type = KivGetVideoType(format.format.video_type);
    const uint64_t width = format.format.width;
    const uint32_t height = format.format.height;
    if (type.planes[0].bytes == 0 || type.video_type == zel::ZelSeparateChroma) return layout;
    layout.known = true;
    if (!type.IsPlanar()) {
        // Rows of 16 and 24 bits a pixel end on multiples of four bytes, and those of 32 do anyway.
        layout.pitch = std::max<uint64_t>(format.pitch, (width * type.planes[0].bytes + 3) / 4 * 4);
        layout.strides[0] = static_cast<uint32_t>(layout.pitch);
        layout.size = layout.extent = Product(layout.pitch, height);
        return layout;
    }
    uint64_t two_rows = 0;  // in bytes, of all planes: 4:2:0 has one row of chroma for them
    for (uint32_t i = 0; i < 3 && type.planes[i].bytes != 0; ++i) {
        const auto [bytes, halved, black] = type.planes[i];
        const uint32_t stride = std::max<uint32_t>(format.strides[i], width * bytes >> halved);
        const uint64_t end = RowsEnd(stride, (width >> halved) * bytes, height >> halved);
        // Some readers of planar RGB know the first stride alone: its planes lie no closer than that tells.
        const uint64_t apart = halved ? stride : std::max(stride, layout.strides[0]);
        layout.plane_count = i + 1;
        layout.strides[i] = stride;
        layout.offsets[i] = layout.size;
        layout.extent = std::max(layout.extent, layout.size + end);
        layout.size += Product(apart, height) >> halved;
        two_rows += apart * 2 >> halved;
    }
    layout.pitch = two_rows / 2;
    return layout;
}

uint64_t KivCalcVideoFrameSize(const KivVideoFormat& format) {
    switch (format.video_type) {
        case zel::ZelNV12:
        case zel::ZelNV21:
            return Product(uint64_t{format.height} + format.height / 2, format.width);
        case zel::ZelGray8:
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
