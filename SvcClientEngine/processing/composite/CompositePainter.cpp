#include "CompositePainter.h"

#include <utility>

#include "IKivVP.h"
#include "KivPictureLayout.h"
#include "KivPictureView.h"
#include "ScalePicture.h"

namespace torva {

CompositePainter::CompositePainter(KivPtr<IKivVideoSampleAllocator> pool) : m_pool(pool), m_fitter(pool) {
    if (m_converter.Init(&m_framework) == 0) return;
    uint8_t zero_phase = 1;
    m_framework->SetParam(kVpDownsample, &zero_phase);
}

bool CompositePainter::Begin(const KivVideoFormat& format) {
    KivVideoFormat i420 = format;
    i420.video_type = zel::ZelI420;
    m_pool->GetSample(&i420, m_canvas.Out(), false);
    if (!m_canvas) return false;
    const KivPictureView canvas = KivViewSample(m_canvas.Get());
    if (canvas.width == 0 || canvas.height == 0 || !KivHasPlanes(canvas)) {
        m_canvas.Reset();
        return false;
    }
    KivPaintAround(canvas, 0, 0, 0, 0);
    return true;
}

int32_t CompositePainter::Draw(IKivVideoSample* picture, const CompositeRect& place) {
    KivPictureView part;
    return Cut(place, &part) ? Scale(picture, part) : kVpInvalidArgument;
}

int32_t CompositePainter::Blend(IKivVideoSample* picture, const CompositeRect& place) {
    KivPictureView part;
    if (!Cut(place, &part)) return kVpInvalidArgument;
    // The framework blends pictures whose rows lie without a gap, and leaves the result in the upper one when
    // both have the mask's size.
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = part.width, .height = part.height};
    const uint64_t mask_size = uint64_t{part.width} * part.height;
    const uint64_t size = KivCalcVideoFrameSize(format);
    if (!m_blending.Reserve(mask_size + 2 * size)) return kVpNotSupported;
    uint8_t* const mask = m_blending.GetData();
    const auto width = static_cast<int32_t>(part.width), height = static_cast<int32_t>(part.height);
    if (picture->GetScaledMask(mask, width, height) != ZEL_S_OK) return kVpNotSupported;
    KivPictureView upper{zel::ZelI420, part.width, part.height, {}, {}}, lower = upper;
    KivGetVideoPlanes(format, mask + mask_size, upper.planes, upper.strides);
    KivGetVideoPlanes(format, mask + mask_size + size, lower.planes, lower.strides);
    if (const int32_t result = Scale(picture, upper); result != kVpOk) return result;
    KivCopyPicture(part, lower);
    AlphaBlendParam param{mask, part.width, part.height, 0, 0};
    const VpPicture from = CKivSampleConverter::Describe(upper);
    VpPicture to = CKivSampleConverter::Describe(lower);
    m_framework->SetParam(kVpAlphaBlend, &param);
    if (const int32_t result = m_framework->Process(kVpAlphaBlend, &from, &to); result != kVpOk) return result;
    KivCopyPicture(upper, part);
    return kVpOk;
}

KivPtr<IKivVideoSample> CompositePainter::Finish(uint32_t video_type) {
    return Convert(std::exchange(m_canvas, nullptr), video_type);
}

KivPtr<IKivVideoSample> CompositePainter::Convert(KivPtr<IKivVideoSample> picture, uint32_t video_type) {
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    if (format.video_type == video_type) return picture;
    KivPtr<IKivVideoSample> converted;
    m_fitter.Convert(picture.Get(), video_type, converted.Out());
    return converted;
}

// Even edges, so that chroma lies with luma.
bool CompositePainter::Cut(const CompositeRect& place, KivPictureView* part) {
    const KivPictureView canvas = KivViewSample(m_canvas.Get());
    const auto even = [](int64_t value) { return value & ~int64_t{1}; };
    const int64_t x = even(place.x), y = even(place.y);
    const int64_t width = even(place.width), height = even(place.height);
    if (x < 0 || y < 0 || width <= 0 || height <= 0 || x + width > canvas.width || y + height > canvas.height) {
        return false;
    }
    *part = KivCutPicture(canvas, static_cast<uint32_t>(x), static_cast<uint32_t>(y),
                          static_cast<uint32_t>(width), static_cast<uint32_t>(height));
    return true;
}

int32_t CompositePainter::Scale(IKivVideoSample* picture, const KivPictureView& part) {
    const KivPictureView source = KivCutToEven(KivViewSample(picture));
    if (source.width == part.width && source.height == part.height) {
        KivCopyPicture(source, part);
        return kVpOk;
    }
    VpPicture to = CKivSampleConverter::Describe(part);
    return kivvp::ScalePicture(*m_framework, CKivSampleConverter::Describe(source), to);
}

}  // namespace torva
