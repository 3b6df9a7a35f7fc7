#include "CPictureShrinker.h"

#include <utility>

#include "DescribeI420.h"
#include "ScalePicture.h"

namespace torva {
CPictureShrinker::CPictureShrinker(KivPtr<IKivVideoSampleAllocator> pool) : m_pool(std::move(pool)) {
    m_converter.Init(&m_framework);
}

KivPtr<IKivVideoSample> CPictureShrinker::Shrink(IKivVideoSample* picture, KivPictureSize size) {
    KivVideoFormat format = KivGetFormat(picture);
    format.width = size.width;
    format.height = size.height;
    KivPtr<IKivVideoSample> small;
    if (m_pool->GetSample(&format, small.Out(), true) != ZEL_S_OK) return nullptr;
    VpPicture to = DescribeI420(KivViewSample(small.Get()));
    if (kivvp::ScalePicture(*m_framework, DescribeI420(KivViewSample(picture)), to) != kVpOk) return nullptr;
    return small;
}

const uint8_t* CPictureShrinker::ToBgr(const KivPictureView& picture) {
    m_bgr.resize(size_t{3} * picture.width * picture.height);
    const uint8_t* const planes[3] = {m_bgr.data()};
    const uint32_t strides[3] = {picture.width * 3};
    const KivPictureView bgr = KivViewPlanes(zel::ZelBGR24, picture.width, picture.height, planes, strides);
    return m_converter.DoConvert(picture, bgr) == ZEL_S_OK ? m_bgr.data() : nullptr;
}

}  // namespace torva
