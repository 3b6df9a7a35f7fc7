/*
 * Works out how many bytes a picture of a given format and size needs and lays its planes out in
 * one vector. LayoutOf turns the format into row bytes, planes and chroma stride; Resize checks
 * these, grows m_bytes if needed and points m_picture into it.
 */
#include "VpBuffer.h"

#include "PictureFormat.h"

namespace kivvp {
namespace {

struct Layout {
    int64_t rowBytes;
    int32_t planes;
    int64_t chromaStride;  // 0: further planes are like the first
};

Layout LayoutOf(uint32_t format, int64_t width) {
    if (IsPlanar420(format)) return {width, 3, width / 2};
    if (IsPaired420(format)) return {width, 2, width};
    if (IsPacked24(format)) return {3 * width, 1, 0};
    if (IsPacked32(format)) return {4 * width, 1, 0};
    switch (format) {
        case kVpYUY2:
        case kVpYVYU:
        case kVpUYVY:
            // Two pixels share four bytes, so an odd width counts as the next even one: 5 pixels
            // take 12 bytes.
            return {(width + 1) / 2 * 4, 1, 0};
        case kVpRGB565:
            return {2 * width, 1, 0};
        case kVpRGBPlanar:
            return {width, 3, 0};
        case kVpPlane8:
            return {width, 1, 0};
        default:
            return {};
    }
}

}  // namespace

bool VpBuffer::Resize(uint32_t format, int32_t width, int32_t height) {
    m_picture = {};
    m_size = 0;
    // The flag is masked only for the lookup; m_picture.format keeps it.
    const Layout layout = LayoutOf(format & ~kVpBottomUp, width);
    if (!layout.planes || width < 1 || height < 1 || width > 40960 || height > 40960) {
        return false;
    }
    const int64_t first = layout.rowBytes * height;
    const int64_t next = layout.chromaStride ? layout.chromaStride * (height / 2) : first;
    // 640 x 480 in three 4:2:0 planes: 307200 + 2 * 76800 = 460800.
    const int64_t size = first + (layout.planes - 1) * next;
    if (size > INT32_MAX) {
        return false;
    }
    // Growing can move the bytes, so plane pointers taken before are stale.
    if (m_bytes.size() < static_cast<size_t>(size)) {
        m_bytes.resize(size);
    }
    m_size = size;
    m_picture.width = width;
    m_picture.height = height;
    m_picture.format = format;
    for (int32_t i = 0; i < layout.planes; ++i) {
        m_picture.plane[i] = m_bytes.data() + (i ? first + (i - 1) * next : 0);
        m_picture.stride[i] =
            static_cast<int32_t>(i && layout.chromaStride ? layout.chromaStride : layout.rowBytes);
    }
    if (layout.planes == 2) {
        m_picture.plane[2] = m_picture.plane[1];
        m_picture.stride[2] = m_picture.stride[1];
    }
    return true;
}

}  // namespace kivvp
