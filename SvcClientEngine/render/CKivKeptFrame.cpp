#include "CKivKeptFrame.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "KivLog.h"
#include "KivPictureLayout.h"

namespace torva {

namespace {

constexpr uint32_t kQuiet = 30;

bool IsTight(const KivPictureView& picture) {
    uint8_t* planes[3]{};
    uint32_t strides[3]{};
    const KivVideoFormat format{
        .video_type = picture.video_type, .width = picture.width, .height = picture.height};
    if (KivGetVideoPlanes(format, picture.planes[0], planes, strides) != ZEL_S_OK) return false;
    for (int i = 0; i < 3; ++i) {
        if (planes[i] && (planes[i] != picture.planes[i] || strides[i] != picture.strides[i])) return false;
    }
    return true;
}

bool IsYuv(uint32_t video_type) {
    return KivGetVideoType(video_type).Is420() || KivGetVideoType(video_type).IsPacked422();
}

// Four bytes go at once, of which the next pixel overwrites one.
void CopyWithoutAlpha(const uint8_t* from, uint8_t* to, uint32_t width) {
    for (uint32_t x = 1; x < width; ++x, from += 4, to += 3) std::memcpy(to, from, 4);
    std::memcpy(to, from, 3);
}

}  // namespace

KivResult CKivKeptFrame::Keep(IKivVideoSample* sample, const DeliveredPicture& picture) {
    Drop();
    m_is_empty = false;
    m_result = Take(sample, picture);
    return m_result;
}

void CKivKeptFrame::Clear() {
    Drop();
    m_pool.Reset();
}

void CKivKeptFrame::Drop() {
    m_memory.Reset();
    m_picture = {};
    m_shown_width = m_reported_type = 0;
    m_result = ZEL_S_OK;
    m_is_empty = true;
}

KivResult CKivKeptFrame::Take(IKivVideoSample* sample, const DeliveredPicture& picture) {
    if (picture.format.rotation != 0) {
        if (const KivResult result = Turn(picture); result != ZEL_S_OK) return result;
    } else if (IsTight(picture.view)) {
        Use(KivPtr(sample), picture.view);
    } else {
        KivPtr<IKivVideoSample> copy =
            GetSample(picture.view.video_type, picture.view.width, picture.view.height);
        if (!copy) return ZEL_E_OUTOFMEMORY;
        const KivPictureView place = KivViewSample(copy.Get());
        KivCopyPicture(picture.view, place);
        Use(std::move(copy), place);
    }
    m_shown_width = m_picture.width;
    if (IsYuv(m_picture.video_type) && m_shown_width >= 16) m_shown_width -= m_shown_width % 16;
    m_reported_type = m_picture.video_type;
    return ZEL_S_OK;
}

KivResult CKivKeptFrame::Turn(const DeliveredPicture& picture) {
    VideoRawDataPack pack{.format = picture.format, .rotation = picture.format.rotation};
    std::copy_n(picture.view.planes, 3, pack.planes);
    std::copy_n(picture.view.strides, 3, pack.strides);
    uint32_t width = picture.view.width & ~1u, height = picture.view.height & ~1u;
    if (pack.rotation % 180 != 0) std::swap(width, height);
    KivPtr<IKivVideoSample> turned = GetSample(zel::ZelI420, width, height);
    if (!turned) return ZEL_E_OUTOFMEMORY;
    if (const KivResult result = m_converter.ConvertPack(turned.Get(), &pack, 0); result != ZEL_S_OK) {
        KivLogEvery(kQuiet, 0, "CKivVideoRenderer::DoImageRotate() , Image Rotate failed!", ", ret=", result);
        return ZEL_E_FAIL;
    }
    const KivPictureView view = KivViewSample(turned.Get());
    Use(std::move(turned), view);
    return ZEL_S_OK;
}

KivResult CKivKeptFrame::ConvertToBGR24() {
    const uint32_t type = m_picture.video_type;
    if (!IsYuv(type)) return DropAlpha();
    const char* const name = KivGetVideoType(type).name;
    if (type != zel::ZelI420 && type != zel::ZelYV12) {
        if (const KivResult result = ConvertTo(zel::ZelI420, name); result != ZEL_S_OK) return result;
    }
    return ConvertTo(zel::ZelBGR24Flip, name);
}

KivResult CKivKeptFrame::ConvertTo(uint32_t video_type, const char* first_type) {
    KivPtr<IKivVideoSample> converted = GetSample(video_type, m_picture.width, m_picture.height);
    if (!converted) return ZEL_E_OUTOFMEMORY;
    const KivPictureView place = KivViewSample(converted.Get());
    if (const KivResult result = m_converter.DoConvert(m_picture, place); result != ZEL_S_OK) {
        KivLogEvery(kQuiet, 0, "CKivVideoRenderer::DoColorspaceConvertToBGR24VFlip() , colorspace process(",
                    first_type, ") failed(", KivGetVideoType(m_picture.video_type).name, " -> ",
                    video_type == zel::ZelI420 ? "I420" : "BGR24", ")! ret = ", result);
        return ZEL_E_FAIL;
    }
    Use(std::move(converted), place);
    m_reported_type = video_type;
    return ZEL_S_OK;
}

KivResult CKivKeptFrame::DropAlpha() {
    if (!HasAlpha()) return ZEL_E_FAIL;
    const uint32_t type = m_picture.video_type == zel::ZelBGRA32 ? zel::ZelBGR24 : zel::ZelBGR24Flip;
    KivPtr<IKivVideoSample> packed = GetSample(type, m_picture.width, m_picture.height);
    if (!packed) return ZEL_E_OUTOFMEMORY;
    const KivPictureView place = KivViewSample(packed.Get());
    for (uint32_t y = 0; y < place.height; ++y) {
        CopyWithoutAlpha(m_picture.planes[0] + size_t{y} * m_picture.strides[0],
                         place.planes[0] + size_t{y} * place.strides[0], place.width);
    }
    Use(std::move(packed), place);
    return ZEL_S_OK;
}

KivPtr<IKivVideoSample> CKivKeptFrame::GetSample(uint32_t video_type, uint32_t width, uint32_t height) {
    const KivVideoFormat format{.video_type = video_type, .width = width, .height = height};
    KivPtr<IKivVideoSample> sample;
    if (!m_pool && CreateVideoSampleAllocator(64, m_pool.Out()) != ZEL_S_OK) return sample;
    m_pool->GetSample(&format, sample.Out(), true);
    return sample;
}

void CKivKeptFrame::Use(KivPtr<IKivVideoSample> memory, const KivPictureView& picture) {
    m_memory = std::move(memory);
    m_picture = picture;
}

}  // namespace torva
