#include "CKivHWPicture.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace torva {
namespace {

uint32_t RoundUp(uint32_t value, uint32_t step) {
    return (value + step - 1) / step * step;
}

KivPictureSize GetSize(const KivPictureView& picture) {
    return {picture.width, picture.height};
}

// Drivers know one stride, and rows that lie downwards.
bool IsNv12ForDrivers(const KivPictureView& picture) {
    return picture.video_type == zel::ZelNV12 && picture.strides[0] == picture.strides[1] &&
           static_cast<int32_t>(picture.strides[0]) > 0;
}

// Fills what is right of a picture and below it with its last column and row.
void RepeatEdge(const KivPictureView& whole, KivPictureSize picture) {
    for (uint32_t plane = 0; plane < 2; ++plane) {
        const uint32_t pixel = 1 + plane;  // bytes
        const uint32_t row_bytes = picture.width;
        const uint32_t rows = picture.height >> plane;
        const auto row = [&](uint32_t y) { return whole.planes[plane] + size_t{y} * whole.strides[plane]; };
        for (uint32_t y = 0; y < rows; ++y) {
            for (uint32_t x = row_bytes; x < whole.width; ++x) row(y)[x] = row(y)[x - pixel];
        }
        for (uint32_t y = rows; y < whole.height >> plane; ++y) std::memcpy(row(y), row(rows - 1), whole.width);
    }
}

}  // namespace

CKivHWPicture::CKivHWPicture(KivPtr<IKivVideoSampleAllocator> pool, KivPictureSize block)
    : m_pool(std::move(pool)), m_block(block) {
    m_converter.Init(nullptr);
}

KivPictureSize CKivHWPicture::GetCodedSize(KivPictureSize stream, KivPictureSize picture) {
    const bool stands = picture.height > picture.width;
    const bool lies = picture.width > picture.height;
    if ((stands && stream.width > stream.height) || (lies && stream.width < stream.height))
        std::swap(stream.width, stream.height);
    return {std::min(stream.width, picture.width) & ~1u, std::min(stream.height, picture.height) & ~1u};
}

KivResult CKivHWPicture::Prepare(IKivVideoSample* source, KivPictureSize size, KivPtr<IKivVideoSample>& out) {
    const KivPictureView given = KivViewSample(source);
    if (!KivHasPlanes(given)) return ZEL_E_FAIL;
    const KivPictureSize whole{RoundUp(size.width, m_block.width), RoundUp(size.height, m_block.height)};
    if (GetSize(given) == size && size == whole && IsNv12ForDrivers(given)) {
        out = KivPtr(source);
        return ZEL_S_OK;
    }

    const KivVideoFormat format = KivGetFormat(source);
    KivPictureView picture = KivCutToEven(given);
    KivPtr<IKivVideoSample> i420;
    if (picture.video_type != zel::ZelI420 && picture.video_type != zel::ZelNV12) {
        i420 = GetSample(format, zel::ZelI420, GetSize(picture));
        if (!i420) return ZEL_E_OUTOFMEMORY;
        const KivPictureView to = KivViewSample(i420.Get());
        if (m_converter.DoConvert(picture, to) != ZEL_S_OK) return ZEL_E_FAIL;
        picture = to;
    }
    KivPtr<IKivVideoSample> scaled;
    if (picture.video_type == zel::ZelI420 && GetSize(picture) != size) {
        scaled = GetSample(format, zel::ZelI420, size);
        if (!scaled) return ZEL_E_OUTOFMEMORY;
        const KivPictureView to = KivViewSample(scaled.Get());
        if (m_converter.DoScale(picture, to) != ZEL_S_OK) return ZEL_E_FAIL;
        picture = to;
    }
    KivPtr<IKivVideoSample> nv12 = GetSample(format, zel::ZelNV12, whole);
    if (!nv12) return ZEL_E_OUTOFMEMORY;
    const KivPictureView target = KivViewSample(nv12.Get());
    const KivPictureView place = KivCutPicture(target, 0, 0, size.width, size.height);
    const KivResult result = picture.video_type == zel::ZelNV12 ? m_converter.DoScale(picture, place)
                                                                : m_converter.DoConvert(picture, place);
    if (result != ZEL_S_OK) return ZEL_E_FAIL;
    RepeatEdge(target, size);
    out = std::move(nv12);
    return ZEL_S_OK;
}

KivPtr<IKivVideoSample> CKivHWPicture::GetSample(KivVideoFormat format, uint32_t video_type,
                                                 KivPictureSize size) {
    format.video_type = video_type;
    format.width = size.width;
    format.height = size.height;
    KivPtr<IKivVideoSample> sample;
    m_pool->GetSample(&format, sample.Out(), true);
    return sample;
}

}  // namespace torva
