/*
 * Describes pictures as planes with strides, whoever owns the memory, and cuts, pads and copies
 * them by that description. Views own nothing, so the pixels must outlive them. GetShapes is the
 * base of the rest: it turns a width and height into bytes and rows per plane, and serves for
 * sizes as well as for offsets. Strides are stored unsigned but may stand for negative steps, so
 * address arithmetic goes through GetStep. CopyRawDataToSample joins the parts: it checks the
 * room, sets the format, views both sides, copies and then records the lengths.
 */
#include "KivPictureView.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <span>

#include "KivPictureLayout.h"

namespace torva {
namespace {

// How much of a plane a picture takes; also how far into a plane a pixel lies.
struct PlaneShape {
    uint32_t row_bytes = 0;
    uint32_t rows = 0;
};
using PlaneShapes = std::array<PlaneShape, 3>;

// Halves are rounded down: a 5 x 5 picture in I420 has 5 x 5 bytes of luma and 2 x 2 in each
// chroma plane. Planes that the type lacks get 0 rows, which makes the loops below pass over them.
PlaneShapes GetShapes(uint32_t video_type, uint32_t width, uint32_t height) {
    PlaneShapes shapes;
    std::ranges::transform(KivGetVideoType(video_type).planes, shapes.begin(), [&](const KivPlaneType& plane) {
        return plane.bytes ? PlaneShape{(width >> plane.halved) * plane.bytes, height >> plane.halved}
                           : PlaneShape{};
    });
    return shapes;
}

// Strides are negative where rows lie upwards, as hosts and callers may have them.
ptrdiff_t GetStep(const KivPictureView& picture, int plane) {
    // The cast to a signed type must come before the widening: 0xFFFFFF00 means -256, but widened
    // as unsigned it would point almost 4 GiB ahead.
    return static_cast<int32_t>(picture.strides[plane]);
}

// The bytes from the lowest to the highest row, whichever way they lie.
std::span<uint8_t> GetExtent(const KivPictureView& picture) {
    const PlaneShapes shapes = GetShapes(picture.video_type, picture.width, picture.height);
    uint8_t* begin = picture.planes[0];
    uint8_t* end = begin;
    for (int i = 0; i < 3; ++i) {
        if (shapes[i].rows == 0) continue;
        const ptrdiff_t step = GetStep(picture, i);
        // With a negative step the last row is the lowest address: 4 rows at a step of -100 from p
        // reach from p - 300 to p + 100. The highest row counts with its full stride, padding
        // included.
        uint8_t* const last = picture.planes[i] + step * (ptrdiff_t{shapes[i].rows} - 1);
        begin = std::min({begin, picture.planes[i], last});
        end = std::max(end, std::max(picture.planes[i], last) + std::abs(step));
    }
    return {begin, end};
}

// Black may take two alternating bytes, the first at even offsets, so `begin` must be even for
// such planes. From 4 to 8, all four bytes get black[0], then 5 and 7 get black[1].
void PaintBlack(const KivPlaneType& plane, uint8_t* row, uint32_t begin, uint32_t end) {
    if (begin >= end) return;
    std::memset(row + begin, plane.black[0], end - begin);
    if (plane.black[1] == plane.black[0]) return;
    for (uint32_t i = begin + 1; i < end; i += 2) row[i] = plane.black[1];
}

}  // namespace

KivPictureView KivViewPlanes(uint32_t video_type, uint32_t width, uint32_t height,
                             const uint8_t* const planes[3], const uint32_t strides[3]) {
    const KivPlaneType& second = KivGetVideoType(video_type).planes[1];
    // True where U and V have planes of their own, whose rows are half as long as luma's.
    // Interleaved pairs have half the pixels but two bytes for each, so their rows are as long as
    // luma's.
    const bool half_rows = second.bytes == 1 && second.halved;
    KivPictureView view{video_type, width, height, {}, {}};
    for (int i = 0; i < 3; ++i) {
        view.planes[i] = const_cast<uint8_t*>(planes[i]);
        view.strides[i] = strides[i];
        if (i == 0 || strides[i] != 0) continue;
        const auto before = static_cast<int32_t>(view.strides[i - 1]);  // negative for rows that lie upwards
        // Strides of 640, 0, 0 become 640, 320, 320 in I420, as the third repeats the second, and
        // 640, 640 for NV12. Halving must be signed, or -640 would become a large positive number.
        view.strides[i] = static_cast<uint32_t>(i == 1 && half_rows ? before / 2 : before);
    }
    return view;
}

// The results of the getters aren't checked. Pointers start as null, so one that a getter doesn't
// fill in stays null, and KivHasPlanes can tell.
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
    return std::ranges::equal(
        KivGetVideoType(picture.video_type).planes, picture.planes,
        [](const KivPlaneType& plane, const uint8_t* pixels) { return plane.bytes == 0 || pixels; });
}

// The rectangle isn't checked against the picture; callers must keep it inside.
KivPictureView KivCutPicture(const KivPictureView& picture, uint32_t left, uint32_t top, uint32_t width,
                             uint32_t height) {
    const KivVideoType& type = KivGetVideoType(picture.video_type);
    KivPictureView part = picture;
    part.width = width;
    part.height = height;
    // The first stored row is the bottom of the image: of 100 rows, a cut of 20 from row 10 starts
    // at stored row 70.
    if (type.bottom_up) top = picture.height - top - height;
    // Two neighbouring pixels share their chroma, so a cut can't start between them: column 5
    // becomes 4, and the width stays.
    if (type.IsPacked422()) left &= ~1u;
    // The corner is passed as if it were a size: 10, 6 in I420 gives byte 10 of row 6 in luma, and
    // byte 5 of row 3 in chroma.
    const PlaneShapes start = GetShapes(picture.video_type, left, top);
    for (int i = 0; i < 3; ++i) {
        part.planes[i] += ptrdiff_t{start[i].rows} * GetStep(part, i) + start[i].row_bytes;
    }
    return part;
}

KivPictureView KivCutToEven(const KivPictureView& picture) {
    return KivCutPicture(picture, 0, 0, picture.width & ~1u, picture.height & ~1u);
}

void KivPaintAround(const KivPictureView& picture, uint32_t left, uint32_t top, uint32_t width,
                    uint32_t height) {
    if (width == picture.width && height == picture.height) return;
    const KivVideoType& type = KivGetVideoType(picture.video_type);
    if (type.bottom_up) top = picture.height - top - height;
    const PlaneShapes all = GetShapes(picture.video_type, picture.width, picture.height);
    const PlaneShapes begin = GetShapes(picture.video_type, left, top);
    const PlaneShapes end = GetShapes(picture.video_type, left + width, top + height);
    for (int i = 0; i < 3; ++i) {
        const KivPlaneType& plane = type.planes[i];
        for (uint32_t y = 0; y < all[i].rows; ++y) {
            uint8_t* row = picture.planes[i] + ptrdiff_t{y} * GetStep(picture, i);
            // Rows above and below the rectangle are painted whole, the others just beside it.
            // With one byte a pixel, a width of 60 at column 10 of 100 paints bytes 0 to 9 and 70
            // to 99.
            const bool covered = y >= begin[i].rows && y < end[i].rows;
            PaintBlack(plane, row, 0, covered ? begin[i].row_bytes : all[i].row_bytes);
            if (covered) PaintBlack(plane, row, end[i].row_bytes, all[i].row_bytes);
        }
    }
}

KivResult KivPlacePicture(KivPictureView& destination, uint32_t width, uint32_t height, uint32_t offset) {
    if (width == 0 || height == 0) return ZEL_E_FAIL;
    const bool moves =
        KivGetVideoType(destination.video_type).Is420() && destination.video_type != zel::ZelYV12;
    const uint32_t left = moves ? offset / 2 : 0;
    // The sum is made in 64 bits so that it can't wrap and pass. On failure the view and its
    // pixels are unchanged.
    if (uint64_t{left} + width > destination.width || height > destination.height) return ZEL_E_OUTOFMEMORY;
    // Must come before the cut, after which the view no longer knows what lies around the picture.
    KivPaintAround(destination, left, 0, width, height);
    destination = KivCutPicture(destination, left, 0, width, height);
    return ZEL_S_OK;
}

KivPictureView KivRepeatPlanes(const KivPictureView& picture) {
    KivPictureView whole = picture;
    // Goes upwards, so that a packed type's first plane reaches the third entry by way of the
    // second.
    for (int i = 1; i < 3; ++i) {
        if (KivGetVideoType(picture.video_type).planes[i].bytes != 0) continue;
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
        // Without padding on either side a plane is one block. Rows that lie upwards don't match
        // here, as their strides read as huge unsigned numbers, and are copied one by one.
        if (rows > 0 && source.strides[i] == row_bytes && destination.strides[i] == row_bytes) {
            std::memcpy(to, from, size_t{row_bytes} * rows);
            continue;
        }
        for (uint32_t y = 0; y < rows; ++y) {
            std::memcpy(to + y * GetStep(destination, i), from + y * GetStep(source, i), row_bytes);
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
    if (!data) return ZEL_E_INVALIDARG;
    const bool upwards = GetStep(KivViewSample(sample), 0) < 0;  // data is not where the buffer begins then
    // For rows that lie upwards this is a first check against the whole buffer; the exact one
    // follows once the new format has given the planes their places.
    if (size > static_cast<uint64_t>(buffer + buffer_size - (upwards ? buffer : data)))
        return ZEL_E_OUTOFMEMORY;
    // Has to precede the view of the sample below, which takes type, size and strides from it.
    if (const KivResult result = sample->SetVideoFormat(&pack->format); result != ZEL_S_OK) return result;

    const KivPictureView from = KivViewPack(*pack);
    const KivPictureView to = KivViewSample(sample);
    if (upwards) {
        const std::span<uint8_t> extent = GetExtent(to);
        if (extent.data() < buffer || extent.data() + extent.size() > buffer + buffer_size)
            return ZEL_E_OUTOFMEMORY;
    }
    KivCopyPicture(from, to);
    // The pack's length leaves out padding: 640 x 480 in I420 gives 307200 + 2 * 76800 = 460800.
    // The sample's length, set below, includes it.
    pack->data_length = 0;
    for (const PlaneShape& shape : GetShapes(from.video_type, from.width, from.height)) {
        pack->data_length += shape.row_bytes * shape.rows;
    }
    KivSetPictureLength(sample);
    return ZEL_S_OK;
}

void KivSetPictureLength(IKivVideoSample* sample) {
    sample->SetDataLength(static_cast<uint32_t>(GetExtent(KivViewSample(sample)).size()));
}

}  // namespace torva
