#include "KivPictureView.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "KivPictureLayout.h"

namespace torva {
namespace {

// How much of a plane a picture takes; also how far into a plane a pixel lies.
struct PlaneShape {
    uint32_t row_bytes = 0;
    uint32_t rows = 0;
};
using PlaneShapes = std::array<PlaneShape, 3>;

PlaneShapes GetShapes(uint32_t video_type, uint32_t width, uint32_t height) {
    const PlaneShape whole{width, height};
    const PlaneShape half{width / 2, height / 2};
    const PlaneShape pairs{width / 2 * 2, height / 2};
    switch (video_type) {
        case zel::ZelI420:
        case zel::ZelYV12:
            return {whole, half, half};
        case zel::ZelNV12:
        case zel::ZelNV21:
            return {whole, pairs};
        case kKivSeparateChroma:
            return {whole, pairs, pairs};
        case zel::ZelYUY2:
        case zel::ZelUYVY:
            return {PlaneShape{width * 2, height}};
        case zel::ZelRGB24:
        case zel::ZelBGR24:
        case zel::ZelRGB24Flip:
        case zel::ZelBGR24Flip:
            return {PlaneShape{width * 3, height}};
        case zel::ZelRGBA32:
        case zel::ZelBGRA32:
        case zel::ZelARGB32:
        case zel::ZelABGR32:
        case zel::ZelRGBA32Flip:
        case zel::ZelBGRA32Flip:
        case zel::ZelARGB32Flip:
        case zel::ZelABGR32Flip:
            return {PlaneShape{width * 4, height}};
        case zel::ZelRGBPlanar:
            return {whole, whole, whole};
        default:
            return {};
    }
}

bool IsBottomUp(uint32_t video_type) {
    return video_type == zel::ZelRGB24Flip || video_type == zel::ZelBGR24Flip ||
           (video_type >= zel::ZelRGBA32Flip && video_type <= zel::ZelABGR32Flip);
}

// Black is luma 0 with chroma 128; in packed 4:2:2 these take turns.
void PaintBlack(uint32_t video_type, int plane, uint8_t* row, uint32_t begin, uint32_t end) {
    if (begin >= end) return;
    const bool chroma = plane > 0 && video_type != zel::ZelRGBPlanar;
    std::memset(row + begin, chroma ? 128 : 0, end - begin);
    if (video_type != zel::ZelYUY2 && video_type != zel::ZelUYVY) return;
    for (uint32_t i = begin + (video_type == zel::ZelYUY2); i < end; i += 2) row[i] = 128;
}

// Paints all but a rectangle.
void PaintAround(const KivPictureView& picture, uint32_t left, uint32_t width, uint32_t height) {
    if (width == picture.width && height == picture.height) return;
    const uint32_t top = IsBottomUp(picture.video_type) ? picture.height - height : 0;
    const PlaneShapes all = GetShapes(picture.video_type, picture.width, picture.height);
    const PlaneShapes begin = GetShapes(picture.video_type, left, top);
    const PlaneShapes end = GetShapes(picture.video_type, left + width, top + height);
    for (int i = 0; i < 3; ++i) {
        for (uint32_t y = 0; y < all[i].rows; ++y) {
            uint8_t* row = picture.planes[i] + size_t{y} * picture.strides[i];
            const bool covered = y >= begin[i].rows && y < end[i].rows;
            PaintBlack(picture.video_type, i, row, 0, covered ? begin[i].row_bytes : all[i].row_bytes);
            if (covered) PaintBlack(picture.video_type, i, row, end[i].row_bytes, all[i].row_bytes);
        }
    }
}

}  // namespace

KivPictureView KivViewPlanes(uint32_t video_type, uint32_t width, uint32_t height,
                             const uint8_t* const planes[3], const uint32_t strides[3]) {
    KivPictureView view{video_type, width, height, {}, {}};
    for (int i = 0; i < 3; ++i) {
        view.planes[i] = const_cast<uint8_t*>(planes[i]);
        view.strides[i] = strides[i] || i == 0 ? strides[i] : view.strides[i - 1];
    }
    return view;
}

KivPictureView KivViewSample(IKivVideoSample* sample) {
    KivVideoFormat format{};
    sample->GetVideoFormat(&format);
    uint8_t* planes[3]{};
    uint32_t strides[3]{};
    uint8_t planar = 0;
    sample->IsPlanar(&planar);
    if (planar) {
        uint32_t plane_count = 0;
        sample->GetPlaneCount(&plane_count);
        for (uint32_t i = 0; i < std::min(plane_count, 3u); ++i) {
            sample->GetPlanePointer(&planes[i], i);
            sample->GetPlaneStride(&strides[i], i);
        }
    } else {
        sample->GetDataPointer(&planes[0]);
        sample->GetPitch(&strides[0]);
    }
    KivEndSampleAccess(sample);
    return KivViewPlanes(format.video_type, format.width, format.height, planes, strides);
}

KivPictureView KivViewPack(const VideoRawDataPack& pack) {
    return KivViewPlanes(pack.format.video_type, pack.format.width, pack.format.height, pack.planes,
                         pack.strides);
}

bool KivHasPlanes(const KivPictureView& picture) {
    const PlaneShapes shapes = GetShapes(picture.video_type, 2, 2);
    return std::equal(shapes.begin(), shapes.end(), picture.planes,
                      [](const PlaneShape& shape, const uint8_t* plane) { return shape.rows == 0 || plane; });
}

KivPictureView KivCutPicture(const KivPictureView& picture, uint32_t left, uint32_t top, uint32_t width,
                             uint32_t height) {
    KivPictureView part = picture;
    part.width = width;
    part.height = height;
    if (IsBottomUp(picture.video_type)) top = picture.height - top - height;
    const PlaneShapes start = GetShapes(picture.video_type, left, top);
    for (int i = 0; i < 3; ++i) {
        // Callers step upwards through a picture by a negative stride.
        part.planes[i] += ptrdiff_t{start[i].rows} * static_cast<int32_t>(part.strides[i]) + start[i].row_bytes;
    }
    return part;
}

KivPictureView KivCutToEven(const KivPictureView& picture) {
    return KivCutPicture(picture, 0, 0, picture.width & ~1u, picture.height & ~1u);
}

KivResult KivPlacePicture(KivPictureView& destination, uint32_t width, uint32_t height, uint32_t offset) {
    const bool moves = KivIs420(destination.video_type) && destination.video_type != zel::ZelYV12;
    const uint32_t left = moves ? offset / 2 : 0;
    if (uint64_t{left} + width > destination.width || height > destination.height) return ZEL_E_OUTOFMEMORY;
    PaintAround(destination, left, width, height);
    destination = KivCutPicture(destination, left, 0, width, height);
    return ZEL_S_OK;
}

KivPictureView KivRepeatPlanes(const KivPictureView& picture) {
    KivPictureView whole = picture;
    const PlaneShapes used = GetShapes(picture.video_type, 2, 2);
    for (int i = 1; i < 3; ++i) {
        if (used[i].rows != 0) continue;
        whole.planes[i] = whole.planes[i - 1];
        whole.strides[i] = whole.strides[i - 1];
    }
    return whole;
}

void KivCopyPicture(const KivPictureView& source, const KivPictureView& destination) {
    const PlaneShapes shapes = GetShapes(source.video_type, source.width, source.height);
    for (int i = 0; i < 3; ++i) {
        const auto [row_bytes, rows] = shapes[i];
        const uint8_t* from = source.planes[i];
        uint8_t* to = destination.planes[i];
        if (rows > 0 && source.strides[i] == row_bytes && destination.strides[i] == row_bytes) {
            std::memcpy(to, from, size_t{row_bytes} * rows);
            continue;
        }
        for (uint32_t y = 0; y < rows; ++y, from += source.strides[i], to += destination.strides[i]) {
            std::memcpy(to, from, row_bytes);
        }
    }
}

KivResult CopyRawDataToSample(IKivVideoSample* sample, VideoRawDataPack* pack) {
    const uint64_t size = KivCalcVideoFrameSize(pack->format);
    if (size == 0) return ZEL_E_NOTIMPL;
    uint8_t* buffer = nullptr;
    uint8_t* data = nullptr;
    uint32_t buffer_size = 0;
    sample->GetBufferPointer(&buffer);
    sample->GetBufferSize(&buffer_size);
    sample->GetDataPointer(&data);
    if (size > static_cast<uint64_t>(buffer + buffer_size - data)) return ZEL_E_OUTOFMEMORY;
    if (const KivResult result = sample->SetVideoFormat(&pack->format); result != ZEL_S_OK) return result;

    const KivPictureView from = KivViewPack(*pack);
    KivCopyPicture(from, KivViewSample(sample));
    pack->data_length = 0;
    for (const PlaneShape& shape : GetShapes(from.video_type, from.width, from.height)) {
        pack->data_length += shape.row_bytes * shape.rows;
    }
    KivSetPictureLength(sample);
    return ZEL_S_OK;
}

void KivSetPictureLength(IKivVideoSample* sample) {
    const KivPictureView picture = KivViewSample(sample);
    const PlaneShapes shapes = GetShapes(picture.video_type, picture.width, picture.height);
    int last = 0;
    while (last < 2 && shapes[last + 1].rows != 0) ++last;
    sample->SetDataLength(static_cast<uint32_t>(picture.planes[last] - picture.planes[0]) +
                          picture.strides[last] * shapes[last].rows);
}

void KivCopyRectList(IKivVideoSample* source, IKivVideoSample* destination) {
    KivRect rects[kKivMaxSampleRects];
    uint32_t count = kKivMaxSampleRects;
    uint32_t tag = 0;
    if (source->GetRectListA(rects, &count, &tag) != ZEL_S_OK) return;
    destination->SetRectListA(rects, static_cast<int32_t>(count), static_cast<int32_t>(tag));
}

}  // namespace torva
