#include "CBackground.h"

#include <cmath>
#include <utility>

#include "FramePlan.h"
#include "IKivVP.h"
#include "KivLog.h"
#include "KivPictureLayout.h"

namespace torva {
namespace {

// All of the picture where the part would be nothing.
KivPictureView Cut(const KivPictureView& picture, const KivRect& part) {
    if (part.width == 0) return picture;
    return KivCutPicture(picture, static_cast<uint32_t>(part.x), static_cast<uint32_t>(part.y),
                         static_cast<uint32_t>(part.width), static_cast<uint32_t>(part.height));
}

}  // namespace

CBackground::CBackground(KivPtr<IKivVideoSampleAllocator> pool) : m_pool(std::move(pool)) {
    m_converter.Init(&m_framework);
}

void CBackground::Use(const BackgroundSourcePtr& source) {
    if (source == m_source) return;
    m_source = source;
    m_film_picture.Reset();
    m_view = {};
    // Until a film begins, the picture before it stays.
    if (!source || source->picture) m_picture = source ? source->picture : nullptr;
}

void CBackground::MoveOn() {
    KivPtr<IKivVideoSample> next = KivAdopt(m_source->decoder->GetSample(m_pool.Get()));
    if (!next || next.Get() == m_film_picture.Get()) return;
    KivPtr<IKivVideoSample> picture = next;
    if (const KivVideoFormat format = KivGetFormat(next.Get());
        format.video_type != zel::ZelI420 || format.rotation != 0) {
        picture.Reset();
        MakeUpright(*m_pool, m_converter, next.Get(), picture.Out());
        if (!picture) return;
    }
    m_film_picture = std::move(next);
    m_picture = std::move(picture);
    m_view = {};
}

KivResult CBackground::Fit(KivPictureSize frame) {
    if (!m_source || frame.width == 0 || frame.height == 0) return ZEL_E_INVALIDARG;
    if (m_source->decoder) MoveOn();
    if (!m_picture) return ZEL_E_PLATFORM;
    if (m_view.width == frame.width && m_view.height == frame.height) return ZEL_S_OK;
    KivPictureView picture = KivViewSample(m_picture.Get());
    if (picture.width < 2 || picture.height < 2 || !KivHasPlanes(picture)) return ZEL_E_PLATFORM;
    if (!m_source->whole) {
        picture = Cut(picture, CutBackground({picture.width, picture.height}, frame.width >= frame.height));
    }
    KivLog(3, "ProcessWINML, resample background, bPortrait = ", frame.width < frame.height,
           ", background = ", m_picture.Get(), ", width = ", picture.width, ", height = ", picture.height,
           ", frame width = ", frame.width, ", frame height = ", frame.height);
    const KivResult result = Show(Cut(picture, CutToAspect({picture.width, picture.height}, frame)), frame);
    if (result == ZEL_S_OK) {
        KivLog(3, "CWinKivVideoPortraitFilter::ProcessWINML m_pBgImgSample finished");
    } else {
        KivLogEvery(30, 0, "downsample bg image to source video size failed = ", result);
    }
    return result;
}

KivResult CBackground::Blur(const KivPictureView& small, uint32_t level, KivPictureSize frame) {
    m_view = {};  // it may lie in the memory that is written now
    if (small.width < 2 || small.height < 2 || frame.width == 0 || frame.height == 0) return ZEL_E_INVALIDARG;
    // The filter reads rows that lie without a gap, and whole blocks of them.
    const uint32_t height = small.height >= 8 ? small.height & ~7u : small.height;
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = small.width, .height = height};
    if (!m_framework || !m_blurred.Reserve(KivCalcVideoFrameSize(format))) return ZEL_E_OUTOFMEMORY;
    KivPictureView blurred{zel::ZelI420, small.width, height, {}, {}};
    KivGetVideoPlanes(format, m_blurred.GetData(), blurred.planes, blurred.strides);
    KivCopyPicture(KivCutPicture(small, 0, 0, small.width, height), blurred);
    // Models take pictures of several sizes, and the blur looks the same in all.
    auto sigma = static_cast<float>(level) * static_cast<float>(small.width) / 256;
    m_framework->SetParam(kVpGaussBlur, &sigma);
    VpPicture picture = CKivSampleConverter::Describe(blurred);
    if (m_framework->Process(kVpGaussBlur, &picture, &picture) != kVpOk) return ZEL_E_PLATFORM;
    return Show(blurred, frame);
}

bool CBackground::NeedsBlur(KivPictureSize frame) const {
    return m_view.width != frame.width || m_view.height != frame.height;
}

KivResult CBackground::Show(const KivPictureView& picture, KivPictureSize frame) {
    m_view = {};
    if (picture.width == frame.width && picture.height == frame.height) {
        m_view = picture;
        return ZEL_S_OK;
    }
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = frame.width, .height = frame.height};
    if (!m_framework || !m_fitted.Reserve(KivCalcVideoFrameSize(format))) return ZEL_E_OUTOFMEMORY;
    KivPictureView fitted{zel::ZelI420, frame.width, frame.height, {}, {}};
    KivGetVideoPlanes(format, m_fitted.GetData(), fitted.planes, fitted.strides);
    if (const KivResult result = m_converter.DoScale(picture, fitted); result != ZEL_S_OK) {
        KivLogEvery(30, 0, "process down/up sample failed = ", result);
        return ZEL_E_PLATFORM;
    }
    m_view = fitted;
    return ZEL_S_OK;
}

uint32_t GetBlurLevel(float image_sigma) {
    const float level = std::round(image_sigma / 5);
    if (level >= 1 && level <= 10) return static_cast<uint32_t>(level);
    KivLog(1, "CKivVideoPortraitFilter::SetBlurSigma, the blur effect value ", level,
           " is zero or exceed maximum, reset to default 3!");
    return 3;
}

}  // namespace torva
