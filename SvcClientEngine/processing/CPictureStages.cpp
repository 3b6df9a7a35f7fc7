#include "CPictureStages.h"

#include <utility>

#include "KivLog.h"
#include "KivVideoProcess.h"

namespace torva {

CPictureStages::CPictureStages(KivPtr<IKivVideoSampleAllocator> pool, IVideoProcess* library,
                               const void* pipeline)
    : m_library(library), m_pipeline(pipeline), m_scene(pool, pipeline), m_light(std::move(pool), pipeline) {}

std::optional<int32_t> CPictureStages::Process(KivPtr<IKivVideoSample>& picture,
                                               const KivStageSettings& settings,
                                               const std::function<KivPersonMask()>& find_mask) {
    if (!m_library || !picture) return std::nullopt;
    const bool watch = settings.detect_scene_change && (settings.denoise || settings.boosting_mode == 1);
    const std::optional<int32_t> told = watch ? m_scene.Compare(*m_library, picture.Get()) : m_scene.Reset();
    if (settings.denoise) DenoiseFrame(picture.Get());
    if (m_light.Process(*m_library, picture, settings, m_scene.HasCut(), find_mask)) m_adjusted = true;
    return told;
}

void CPictureStages::DenoiseFrame(IKivVideoSample* picture) {
    const KivPictureView view = KivViewSample(picture);
    if (view.video_type != zel::ZelI420 || !KivHasPlanes(view)) return;
    if (m_scene.HasCut()) {
        const int32_t result = m_library->SetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_RESET, nullptr);
        KivLog(2,
               "CKivVideoProcessing::DenoiseFrame(IKivVideoSample), scene change trigger reset denoise, ret=",
               result, " [this=", m_pipeline, "]");
    }
    const VPPictureInfo info = KivDescribeForVideoProcess(view);
    int32_t result = m_library->Process(VP_METHOD_DENOISE, &info, nullptr, 0);
    m_denoised = true;
    if (result != VP_RET_SUCCESS) {
        KivLogEvery(30, 0, "CKivVideoProcessing::DenoiseFrame(IKivVideoSample), denosie failure!", ", ", "ret",
                    "=", result, " [this=", m_pipeline, "]");
    }
    int32_t level = -1;
    result = m_library->GetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_NOISE_LEVEL, &level);
    if (result != VP_RET_SUCCESS) {
        KivLogEvery(30, 0, "CKivVideoProcessing::DenoiseFrame(IKivVideoSample), getnoiselevel failure!", ", ",
                    "ret", "=", result, " [this=", m_pipeline, "]");
        return;
    }
    int32_t highest = m_noise_level;
    while (highest < level && !m_noise_level.compare_exchange_weak(highest, level)) {
    }
}

int32_t CPictureStages::TakeTime(VPMethod method, std::atomic<bool>& ran) {
    if (!m_library || !ran.exchange(false)) return -1;
    double microseconds = 0;
    const int32_t result = m_library->GetOption(method, VP_OPTION_PROCESS_TIME, &microseconds);
    return result == VP_RET_SUCCESS ? static_cast<int32_t>(microseconds / 1000) : -1;
}

}  // namespace torva
