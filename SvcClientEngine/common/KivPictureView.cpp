#include "KivPictureView.h"

#include <algorithm>
#include <cstring>

#include "KivPictureLayout.h"

namespace torva {
namespace {

struct PlaneShape {
    uint32_t row_bytes;
    uint32_t rows;
};

// The planes of a type; a shape without rows ends the list.
void GetShapes(uint32_t type, uint32_t width, uint32_t height, PlaneShape shapes[4]) {
    std::fill_n(shapes, 4, PlaneShape{});
    if (type == zel::ZelI420 || type == zel::ZelYV12) {
        shapes[0] = {width, height};
        shapes[1] = shapes[2] = {width / 2, height / 2};
    } else if (type == zel::ZelNV12 || type == zel::ZelNV21) {
        shapes[0] = {width, height};
        shapes[1] = {width / 2 * 2, height / 2};
    } else if (type == zel::ZelYUY2 || type == zel::ZelUYVY) {
        shapes[0] = {width * 2, height};
    } else if (type >= zel::ZelRGB24 && type <= zel::ZelBGR24Flip) {
        shapes[0] = {width * 3, height};
    } else if (type >= zel::ZelRGBA32 && type <= zel::ZelABGR32Flip) {
        shapes[0] = {width * 4, height};
    }
}

// Paints a plane outside of columns x to x + width and rows 0 to height.
void PaintAround(uint8_t* plane, uint32_t stride, PlaneShape whole, uint32_t x, PlaneShape covered,
                 uint8_t value) {
    const uint32_t end = std::min(x + covered.row_bytes, whole.row_bytes);
    for (uint32_t y = 0; y < whole.rows; ++y) {
        uint8_t* row = plane + size_t{y} * stride;
        if (y >= covered.rows) {
            std::memset(row, value, whole.row_bytes);
            continue;
        }
        if (x != 0) std::memset(row, value, x);
        if (end < whole.row_bytes) std::memset(row + end, value, whole.row_bytes - end);
    }
}

}  // namespace

KivPictureView KivViewSample(IKivVideoSample* sample) {
    KivVideoFormat format{};
    sample->GetVideoFormat(&format);
    KivPictureView view{format.video_type, format.width, format.height, {}, {}};
    uint32_t plane_count = 0;
    uint8_t planar = 0;
    sample->IsPlanar(&planar);
    sample->GetPlaneCount(&plane_count);
    if (planar) {
        for (uint32_t i = 0; i < std::min(plane_count, 3u); ++i) {
            sample->GetPlanePointer(&view.planes[i], i);
            sample->GetPlaneStride(&view.strides[i], i);
        }
    } else {
        sample->GetDataPointer(&view.planes[0]);
        sample->GetPitch(&view.strides[0]);
    }
    return view;
}

KivPictureView KivViewPack(const VideoRawDataPack& pack) {
    KivPictureView view{pack.format.video_type, pack.format.width, pack.format.height, {}, {}};
    std::copy(std::begin(pack.planes), std::end(pack.planes), view.planes);
    std::copy(std::begin(pack.strides), std::end(pack.strides), view.strides);
    return view;
}

KivResult KivPlacePicture(KivPictureView& destination, uint32_t width, uint32_t height, uint32_t offset) {
    uint32_t left = 0;
    if (KivIs420(destination.video_type)) {
        left = offset / 2;
        width &= ~1u;
        height &= ~1u;
    }
    if (uint64_t{left} + width > destination.width || height > destination.height) return ZEL_E_OUTOFMEMORY;
    if (KivIs420(destination.video_type)) {
        PlaneShape whole[4];
        PlaneShape covered[4];
        GetShapes(destination.video_type, destination.width, destination.height, whole);
        GetShapes(destination.video_type, width, height, covered);
        const bool interleaved =
            destination.video_type == zel::ZelNV12 || destination.video_type == zel::ZelNV21;
        const uint32_t lefts[3] = {left, interleaved ? left & ~1u : left / 2, left / 2};
        for (int i = 0; i < (interleaved ? 2 : 3); ++i) {
            PaintAround(destination.planes[i], destination.strides[i], whole[i], lefts[i], covered[i],
                        i == 0 ? 0 : 128);
            destination.planes[i] += lefts[i];
        }
    }
    destination.width = width;
    destination.height = height;
    return ZEL_S_OK;
}

KivResult CopyRawDataToSample(IKivVideoSample* sample, VideoRawDataPack* pack) {
    const uint64_t size = KivCalcVideoFrameSize(pack->format);
    uint8_t* buffer = nullptr;
    uint8_t* data = nullptr;
    uint32_t buffer_size = 0;
    sample->GetBufferPointer(&buffer);
    sample->GetBufferSize(&buffer_size);
    sample->GetDataPointer(&data);
    if (size > static_cast<uint64_t>(buffer + buffer_size - data)) return ZEL_E_OUTOFMEMORY;
    if (const KivResult result = sample->SetVideoFormat(&pack->format); result != ZEL_S_OK) return result;

    const KivPictureView from = KivViewPack(*pack);
    const KivPictureView to = KivViewSample(sample);
    PlaneShape shapes[4];
    GetShapes(from.video_type, from.width, from.height, shapes);
    if (shapes[0].rows == 0) return ZEL_E_NOTIMPL;
    for (int i = 0; shapes[i].rows != 0 && i < 3; ++i) {
        for (uint32_t y = 0; y < shapes[i].rows; ++y) {
            std::memcpy(to.planes[i] + size_t{y} * to.strides[i], from.planes[i] + size_t{y} * from.strides[i],
                        shapes[i].row_bytes);
        }
    }
    pack->data_length = static_cast<uint32_t>(size);
    uint32_t pitch = 0;
    sample->GetPitch(&pitch);
    return sample->SetDataLength(pitch * to.height);
}

void KivCopyRectList(IKivVideoSample* source, IKivVideoSample* destination) {
    KivRect rects[kKivMaxSampleRects];
    uint32_t count = kKivMaxSampleRects;
    uint32_t tag = 0;
    if (source->GetRectListA(rects, &count, &tag) != ZEL_S_OK) return;
    destination->SetRectListA(rects, static_cast<int32_t>(count), static_cast<int32_t>(tag));
}

}  // namespace torva
