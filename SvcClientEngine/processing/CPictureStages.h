#pragma once

#include <atomic>
#include <functional>
#include <optional>

#include "CLightStage.h"
#include "CSceneWatch.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPtr.h"
#include "KivStageSettings.h"
#include "lumvex.h"

namespace torva {

// What happens to an I420 picture before it is shaped: it is compared with the one before, its noise is taken
// out and its light is improved. Other types pass unchanged.
//
// Process calls must not overlap; all others may come from any thread at any time.
class CPictureStages {
public:
    // The library's instance outlives this object; null: all pictures pass unchanged. Its owner initialises and
    // steers VP_METHOD_DENOISE, _SCENE_CHANGE, _BOOST and _ADJUST. Log lines name the pipeline.
    CPictureStages(KivPtr<IKivVideoSampleAllocator> pool, IVideoProcess* library, const void* pipeline);

    // Writes into the picture, or puts a new one in its place. Pictures without a mask get the one that
    // `find_mask` gives, if any; it is asked only when one is of use, and the mask is read until this returns.
    // The answer is what the host is to hear by OnSceneChangeState, once no lock is held any more.
    std::optional<int32_t> Process(KivPtr<IKivVideoSample>& picture, const KivStageSettings& settings,
                                   const std::function<KivPersonMask()>& find_mask);

    // For the host's statistics. The last three forget what they told; -1: nothing since the last time.
    int32_t GetSceneChanges() const { return m_scene.GetChanges(); }
    int32_t TakeNoiseLevel() { return m_noise_level.exchange(-1, std::memory_order_relaxed); }
    int32_t TakeDenoiseMilliseconds() { return TakeTime(VP_METHOD_DENOISE, m_denoised); }
    int32_t TakeBoostingMilliseconds() { return TakeTime(VP_METHOD_ADJUST, m_adjusted); }

private:
    void DenoiseFrame(IKivVideoSample* picture);
    int32_t TakeTime(VPMethod method, std::atomic<bool>& ran);

    IVideoProcess* const m_library;
    const void* const m_pipeline;
    CSceneWatch m_scene;
    CLightStage m_light;
    std::atomic<int32_t> m_noise_level{-1};  // the highest
    std::atomic<bool> m_denoised{false};
    std::atomic<bool> m_adjusted{false};
};

}  // namespace torva
