#include "CRelighting.h"

#include <algorithm>
#include <utility>

#include "KivGuarded.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {
namespace {

FenwaImagePlane DescribePlane(uint8_t* pixels, uint32_t channels, uint32_t stride, uint32_t width,
                              uint32_t height) {
    return {pixels, height * stride, channels, stride, width, height};
}

void DescribePicture(const KivPictureView& picture, FenwaImagePlane planes[3]) {
    for (uint32_t i = 0; i < 3; ++i) {
        const uint32_t halved = i > 0;
        planes[i] = DescribePlane(picture.planes[i], 1, picture.strides[i], picture.width >> halved,
                                  picture.height >> halved);
    }
}

// False: of a type that the SDK doesn't take.
bool DescribeImages(const KivFenwaModelOutput& model, const KivPictureView& output, FenwaImageSet& images) {
    const FenwaImagePlane mask =
        DescribePlane(model.mask, 1, model.maskStride, model.maskWidth, model.maskHeight);
    const KivPictureView input =
        KivViewPlanes(model.video_type, model.width, model.height, model.planes, model.strides);
    if (model.video_type == zel::ZelI420) {
        images.kind = FENWA_IMAGE_PLANAR;
        images.planar.mask = mask;
        DescribePicture(input, images.planar.input);
        DescribePicture(output, images.planar.output);
        return true;
    }
    if (model.video_type != zel::ZelBGRA32) return false;
    images.kind = FENWA_IMAGE_PACKED;
    const auto describe = [](const KivPictureView& picture) {
        return DescribePlane(picture.planes[0], 4, picture.strides[0], picture.width, picture.height);
    };
    images.packed = {describe(input), mask, describe(output)};
    return true;
}

bool IsWidthDivisible(uint32_t width, uint32_t video_type, const uint32_t (&requirements)[6]) {
    uint32_t divisor = 1;
    if (video_type == zel::ZelBGRA32) divisor = requirements[3];
    if (video_type == zel::ZelI420) divisor = requirements[4];
    if (video_type == zel::ZelNV12) divisor = requirements[5];
    return divisor != 0 && width % divisor == 0;
}

}  // namespace

KivResult CRelighting::SetRelightingMode(bool enable) {
    {
        const std::lock_guard lock(m_mutex);
        m_settings.relighting = enable;
        m_settings.switched = true;
    }
    KivLogThis(2, "CKivFenwaPostNode::SetRelightingMode, m_bRelightingEnabled=", enable);
    return enable ? Prepare(
                        "CKivFenwaPostNode::SetRelightingMode, failed to load and init FenwaSDK! "
                        "Relighting feature will not work!")
                  : ZEL_S_OK;
}

KivResult CRelighting::SetTouchupMode(const KivTouchupParam* param) {
    if (!param) KivLogThis(2, "CKivFenwaPostNode::SetTouchupMode, pParam is nullptr, disable touchup");
    const KivTouchupParam wanted = param ? *param : KivTouchupParam{};
    const float blend = wanted.blend_factor > 0 ? std::min(wanted.blend_factor, 1.0f) : 0.0f;
    if (blend != wanted.blend_factor) {
        KivLogThis(1, "CKivFenwaPostNode::SetTouchupMode, invalid blend factor: ", wanted.blend_factor,
                   ", clamping to [0.0, 1.0]");
    }
    {
        const std::lock_guard lock(m_mutex);
        m_settings.touchup_mode = m_statistics.touchup_mode = wanted.mode;
        m_settings.touchup_blend_factor = m_statistics.touchup_blend_factor = blend;
    }
    KivLogThis(2, "CKivFenwaPostNode::SetTouchupMode, m_eTouchupMode=", wanted.mode,
               ", m_fTouchupBlendFactor=", blend);
    return wanted.mode != 0 ? Prepare(
                                  "CKivFenwaPostNode::SetTouchupMode, failed to load and init FenwaSDK! "
                                  "Touchup feature will not work!")
                            : ZEL_S_OK;
}

void CRelighting::SetRelightingDetectorMode(bool enable) {
    {
        const std::lock_guard lock(m_mutex);
        if (enable && !m_settings.detector) m_settings.new_detector = true;
        m_settings.detector = enable;
    }
    KivLogThis(2, "CKivFenwaPostNode::SetRelightingDetectorMode, m_bRelightingDetectorEnabled=", enable);
}

void CRelighting::Reset() {
    {
        const std::lock_guard lock(m_mutex);
        m_settings.new_tables = true;
    }
    KivLogThis(2, "CKivFenwaPostNode::ResetRelighting");
}

KivFenwaStatistics CRelighting::GetStatistics() {
    const std::lock_guard lock(m_mutex);
    const KivFenwaStatistics statistics = m_statistics;
    m_statistics.relit_frames = m_statistics.other_frames = 0;
    return statistics;
}

KivResult CRelighting::Prepare(const char* failure) {
    if (const CFenwaLibrary* library = m_sdk.Load()) {
        m_preparation.Start(*library);
        return ZEL_S_OK;
    }
    KivLogThis(0, failure);
    return ZEL_E_MODULE_LOAD;
}

CRelighting::Settings CRelighting::TakeSettings() {
    Settings settings;
    {
        const std::lock_guard lock(m_mutex);
        settings = m_settings;
        m_settings.switched = m_settings.new_detector = m_settings.new_tables = false;
    }
    if (settings.switched) m_active = settings.relighting;
    if (settings.new_detector) m_detector.StartAnew();
    if (settings.new_tables) m_tables.StartAnew();
    return settings;
}

void CRelighting::OnAnswer(const KivFenwaModelOutput& output) {
    const Settings settings = TakeSettings();
    if (!settings.relighting || !settings.detector) return;
    m_detector.Add(output.relightingDetectorScore);
    const std::lock_guard lock(m_mutex);
    m_statistics.detector_score = output.relightingDetectorScore;
}

KivResult CRelighting::Process(const KivFenwaModelOutput& output, const KivPictureView& picture) {
    const Settings settings = TakeSettings();
    if (!settings.relighting && settings.touchup_mode == 0) return ZEL_S_OK;
    const CRelightingPreparation::Prepared* const prepared = m_preparation.Get();
    if (!prepared) return ZEL_E_FAIL;
    if (!IsWidthDivisible(output.width, output.video_type, prepared->requirements)) {
        KivLogEvery(300, 0, "CKivFenwaPostNode::_ProcessPAR, image width ", output.width,
                    " does not satisfy FenwaSDK's divisibility-requirement");
        return ZEL_E_FAIL;
    }
    FenwaImageSet images{};
    if (!DescribeImages(output, picture, images)) {
        KivLogEvery(300, 0, "CKivFenwaPostNode::_ProcessPAR, unsupported image format: ", output.video_type);
        return ZEL_E_FAIL;
    }

    if (settings.relighting && settings.detector) {
        m_active = m_detector.Decide(m_active, output.timestamp);
        const std::lock_guard lock(m_mutex);
        ++(m_active ? m_statistics.relit_frames : m_statistics.other_frames);
    } else {
        m_active = settings.relighting;
    }
    if (m_active) m_tables.Add(output);
    const FenwaFeatureTensor features{
        .values = output.featureTensor, .extents = {1, 9, 16, 1439}, .motionIoU = output.motionIoU};
    const FenwaTensors tensors{.tone_curves = m_active ? &m_tables.GetToneCurves() : nullptr,
                               .colour_table = m_active ? &m_tables.GetColourTable() : nullptr,
                               .touchup = settings.touchup_mode != 0 ? &features : nullptr};
    const FenwaRelightingParams params{
        .relighting = m_active,
        .touchup = settings.touchup_mode <= 3 ? static_cast<int32_t>(settings.touchup_mode) : 0,
        .touchup_blend = settings.touchup_blend_factor};
    const uint64_t start = timer_fact<tick_policy>::now();
    const int32_t result = prepared->feature->Process(2, output.timestamp, &tensors, &images, &params, nullptr);
    if (result != 0) {
        KivLogThis(0, "CKivFenwaPostNode::_ProcessPAR, failed to process: ", result);
        return ZEL_E_FAIL;
    }
    CountRun(timer_fact<tick_policy>::now() - start);
    if (settings.relighting) m_tables.OnPictureDone();
    return ZEL_S_OK;
}

void CRelighting::CountRun(uint64_t microseconds) {
    constexpr uint32_t kPeriod = 1000;
    struct Runs {
        uint32_t count = 0;
        uint64_t total_ms = 0;
    };
    static KivLasting<KivGuarded<Runs>> all;  // of all filters
    const Runs period = (*all).Use([&](Runs& runs) {
        runs.total_ms += microseconds / 1000;
        return ++runs.count < kPeriod ? Runs{} : std::exchange(runs, {});
    });
    if (period.count == 0) return;
    const auto average = static_cast<uint32_t>(period.total_ms / period.count);
    KivLog(2, "FenwaSDK Relighting Performance >> Number of processed frames: ", period.count,
           ", total post-processing time (ms): ", period.total_ms, ", average processing time (ms): ", average);
    const std::lock_guard lock(m_mutex);
    m_statistics.relighting_ms = average;
}

}  // namespace torva
