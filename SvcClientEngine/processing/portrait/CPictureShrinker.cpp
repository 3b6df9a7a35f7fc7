#include "CPictureShrinker.h"

#include <utility>

namespace torva {

CPictureShrinker::CPictureShrinker(KivPtr<IKivVideoSampleAllocator> pool) : m_pool(std::move(pool)) {}

KivPtr<IKivVideoSample> CPictureShrinker::Shrink(IKivVideoSample* picture, KivPictureSize size) {
    KivVideoFormat format = KivGetFormat(picture);
    format.width = size.width;
    format.height = size.height;
    KivPtr<IKivVideoSample> small;
    if (m_pool->GetSample(&format, small.Out(), true) != ZEL_S_OK) return nullptr;
    const KivResult result = m_converter.DoScale(KivViewSample(picture), KivViewSample(small.Get()));
    return result == ZEL_S_OK ? small : nullptr;
}

const uint8_t* CPictureShrinker::ToBgr(const KivPictureView& picture) {
    m_bgr.resize(size_t{3} * picture.width * picture.height);
    const uint8_t* const planes[3] = {m_bgr.data()};
    const uint32_t strides[3] = {picture.width * 3};
    const KivPictureView bgr = KivViewPlanes(zel::ZelBGR24, picture.width, picture.height, planes, strides);
    return m_converter.DoConvert(picture, bgr) == ZEL_S_OK ? m_bgr.data() : nullptr;
}

}  // namespace torva
