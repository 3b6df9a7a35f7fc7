#include "CLightStage.h"

#include <utility>

#include "KivLog.h"
#include "KivProcessState.h"
#include "KivSideData.h"
#include "KivVideoProcess.h"
#include "ScalePicture.h"

namespace torva {
namespace {

constexpr uint32_t kAutomatic = 1, kManual = 2;
constexpr uint32_t kFixedBrightness = 50, kFixedContrast = 65, kFixedSaturation = 50;

bool IsMediaFoundationNv12(const KivStageSettings& settings) {
    const uint32_t framework = KivGetProcessState().init_cap_framework;
    return (framework == 2 || framework == 3) &&
           (settings.source_type == zel::ZelNV12 || settings.source_type == zel::ZelNV21);
}

void SetBoostParams(IVideoProcess& library, uint32_t brightness, uint32_t contrast, uint32_t saturation) {
    library.SetOption(VP_METHOD_ADJUST, VP_OPTION_ADJUST_BRIGHTNESS, &brightness);
    library.SetOption(VP_METHOD_ADJUST, VP_OPTION_ADJUST_CONTRAST, &contrast);
    library.SetOption(VP_METHOD_ADJUST, VP_OPTION_ADJUST_SATURATION, &saturation);
}

KivPersonMask GetMask(IKivVideoSample* picture, const std::function<KivPersonMask()>& find_mask) {
    KivPersonMask mask;
    mask.bytes = picture->GetMask(&mask.width, &mask.height);
    const bool has_mask = mask.bytes && mask.width > 0 && mask.height > 0;
    if (!has_mask) mask = find_mask ? find_mask() : KivPersonMask{};
    return mask.bytes && mask.width > 0 && mask.height > 0 ? mask : KivPersonMask{};
}

VpPicture Describe(const KivPersonMask& mask) {
    return kivvp::DescribePlane(mask.bytes, mask.width, mask.height, mask.width);
}

}  // namespace

CLightStage::CLightStage(KivPtr<IKivVideoSampleAllocator> pool, const void* pipeline)
    : m_pool(std::move(pool)), m_pipeline(pipeline) {
    m_converter.Init(&m_scaler);
}

bool CLightStage::Process(IVideoProcess& library, KivPtr<IKivVideoSample>& picture,
                          const KivStageSettings& settings, bool cut,
                          const std::function<KivPersonMask()>& find_mask) {
    const uint32_t mode = settings.boosting_mode;
    if (mode != kAutomatic && mode != kManual) {
        if (!settings.adjust_contrast) return false;
        if (IsMediaFoundationNv12(settings)) {
            KivLogEvery(300, 2,
                        "CKivVideoProcessing::DoVideoBoosting(IKivVideoSample), m_videoboostingMode= ", mode,
                        ", MediaFoundation NV12/NV21 don't adjust contrast", " [this=", m_pipeline, "]");
            return false;
        }
    }
    const KivPictureView view = KivViewSample(picture.Get());
    if (view.video_type != zel::ZelI420 || !KivHasPlanes(view) || view.width == 0 || view.height == 0)
        return false;

    VPPictureInfo info = KivDescribeForVideoProcess(view);
    const KivPersonMask mask = FitMask(GetMask(picture.Get(), find_mask), view);
    info.mask = mask.bytes;
    info.mask_width = static_cast<int32_t>(mask.width);
    info.mask_height = static_cast<int32_t>(mask.height);
    if (mode == kAutomatic) {
        Boost(library, picture, info, cut);
        return false;
    }
    Adjust(library, info, settings);
    return true;
}

KivPersonMask CLightStage::FitMask(const KivPersonMask& mask, const KivPictureView& picture) {
    const bool fits = mask.width == picture.width && mask.height == picture.height;
    if (!mask.bytes || fits || !m_scaler) return mask;
    if (!m_scaled_mask.Reserve(uint64_t{picture.width} * picture.height)) return mask;
    const KivPersonMask scaled{m_scaled_mask.GetData(), picture.width, picture.height};
    VpPicture to = Describe(scaled);
    return kivvp::ScalePicture(*m_scaler, Describe(mask), to) == kVpOk ? scaled : mask;
}

void CLightStage::Boost(IVideoProcess& library, KivPtr<IKivVideoSample>& picture, const VPPictureInfo& info,
                        bool cut) {
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    KivPtr<IKivVideoSample> boosted;
    m_pool->GetSample(&format, boosted.Out(), true);
    const KivPictureView view = boosted ? KivViewSample(boosted.Get()) : KivPictureView{};
    if (view.video_type != zel::ZelI420 || !KivHasPlanes(view)) {
        KivLogEvery(30, 0,
                    "CKivVideoProcessing::DoVideoBoosting(IKivVideoSample),Failed to GetSample on "
                    "VideoSampleAllocator!",
                    " [this=", m_pipeline, "]");
        return;
    }
    if (cut) {
        const int32_t result = library.SetOption(VP_METHOD_BOOST, VP_OPTION_BOOST_RESET, nullptr);
        KivLog(2,
               "CKivVideoProcessing::DoVideoBoosting(IKivVideoSample), scene change trigger reset video "
               "boosting, ret=",
               result, " [this=", m_pipeline, "]");
    }
    VPPictureInfo to = KivDescribeForVideoProcess(view);
    const int32_t result = library.Process(VP_METHOD_BOOST, &info, &to, 0);
    if (result != VP_RET_SUCCESS) {
        LogFailure(kAutomatic, result);
        return;
    }
    KivCopySideData(picture.Get(), boosted.Get());
    picture = std::move(boosted);
}

void CLightStage::Adjust(IVideoProcess& library, const VPPictureInfo& info, const KivStageSettings& settings) {
    const uint32_t mode = settings.boosting_mode;
    if (mode != kManual) {
        SetBoostParams(library, kFixedBrightness, kFixedContrast, kFixedSaturation);
    } else {
        SetBoostParams(library, settings.brightness, settings.contrast, settings.saturation);
    }
    const int32_t result = library.Process(VP_METHOD_ADJUST, &info, nullptr, 0);
    if (mode != kManual) {
        KivLogEvery(300, 2,
                    "CKivVideoProcessing::DoVideoBoosting(IKivVideoSample), m_videoboostingMode= ", mode,
                    ", m_bEnableAdjustContrast=", settings.adjust_contrast, " [this=", m_pipeline, "]");
    }
    if (result != VP_RET_SUCCESS) LogFailure(mode, result);
}

void CLightStage::LogFailure(uint32_t mode, int32_t result) {
    KivLogEvery(30, 0, "CKivVideoProcessing::DoVideoBoosting(IKivVideoSample),m_videoboostingMode= ", mode,
                " ,DoVideoBoosting failure! ret = ", result, " [this=", m_pipeline, "]");
}

}  // namespace torva
