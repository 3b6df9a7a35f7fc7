#include "CPersonMask.h"

#include <algorithm>

#include "KivPictureLayout.h"
#include "ScalePicture.h"

namespace torva {
namespace {

VpPicture DescribeMask(const uint8_t* mask, KivPictureSize size) {
    return kivvp::DescribePlane(mask, size.width, size.height, size.width);
}

// The framework takes rows to lie without a gap. A picture whose rows don't is copied. No size: no memory.
KivPictureView Pack(const KivPictureView& i420, CKivHeapMem& copy) {
    const uint32_t half = i420.width / 2;
    if (i420.strides[0] == i420.width && i420.strides[1] == half && i420.strides[2] == half) return i420;
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = i420.width, .height = i420.height};
    if (!copy.Reserve(KivCalcVideoFrameSize(format))) return {};
    KivPictureView packed{zel::ZelI420, i420.width, i420.height, {}, {}};
    KivGetVideoPlanes(format, copy.GetData(), packed.planes, packed.strides);
    KivCopyPicture(i420, packed);
    return packed;
}

}  // namespace

CPersonMask::CPersonMask() {
    m_converter.Init(&m_framework);
}

KivResult CPersonMask::Fit(const uint8_t* mask, KivPictureSize mask_size, KivPictureSize frame) {
    m_size = {};
    if (mask && (mask_size.width == 0 || mask_size.height == 0)) return ZEL_E_INVALIDARG;
    const uint64_t bytes = uint64_t{frame.width} * frame.height;
    if (!m_framework || bytes == 0 || !m_opacity.Reserve(bytes)) return ZEL_E_OUTOFMEMORY;
    if (!mask) {
        std::fill_n(m_opacity.GetData(), bytes, uint8_t{0});
    } else if (mask_size == frame) {
        std::copy_n(mask, bytes, m_opacity.GetData());
    } else {
        VpPicture to = DescribeMask(m_opacity.GetData(), frame);
        if (kivvp::ScalePicture(*m_framework, DescribeMask(mask, mask_size), to) != kVpOk)
            return ZEL_E_PLATFORM;
    }
    m_size = frame;
    return ZEL_S_OK;
}

KivResult CPersonMask::Blend(const KivPictureView& frame, const KivPictureView& background) {
    if (m_size.width == 0 || KivPictureSize{frame.width, frame.height} != m_size ||
        KivPictureSize{background.width, background.height} != m_size) {
        return ZEL_E_INVALIDARG;
    }
    const KivPictureView person = Pack(frame, m_frame), behind = Pack(background, m_background);
    if (person.width == 0 || behind.width == 0) return ZEL_E_OUTOFMEMORY;
    AlphaBlendParam opacity{m_opacity.GetData(), m_size.width, m_size.height, 0, 0};
    const VpPicture upper = CKivSampleConverter::Describe(person);
    VpPicture lower = CKivSampleConverter::Describe(behind);
    m_framework->SetParam(kVpAlphaBlend, &opacity);
    if (m_framework->Process(kVpAlphaBlend, &upper, &lower) != kVpOk) return ZEL_E_PLATFORM;
    if (person.planes[0] != frame.planes[0]) KivCopyPicture(person, frame);
    return ZEL_S_OK;
}

}  // namespace torva
