#pragma once

#include <functional>

#include "CKivHeapMem.h"
#include "CKivVideoColorspaceConverter.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPictureView.h"
#include "KivPtr.h"
#include "KivStageSettings.h"
#include "lumvex.h"

namespace torva {

// Improves light and colours: automatically into a new picture, else in place by values that somebody chose.
// Calls must not overlap.
class CLightStage {
public:
    CLightStage(KivPtr<IKivVideoSampleAllocator> pool, const void* pipeline);

    // `cut`: nothing that was learnt from the last pictures holds any more. True: VP_METHOD_ADJUST ran.
    bool Process(IVideoProcess& library, KivPtr<IKivVideoSample>& picture, const KivStageSettings& settings,
                 bool cut, const std::function<KivPersonMask()>& find_mask);

private:
    void Boost(IVideoProcess& library, KivPtr<IKivVideoSample>& picture, const VPPictureInfo& info, bool cut);
    void Adjust(IVideoProcess& library, const VPPictureInfo& info, const KivStageSettings& settings);
    void LogFailure(uint32_t mode, int32_t result);
    // The mask in the picture's size where it can be scaled, else as it is.
    KivPersonMask FitMask(const KivPersonMask& mask, const KivPictureView& picture);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    const void* const m_pipeline;
    CKivVideoColorspaceConverter m_converter;
    kivvp::IKivVP* m_scaler = nullptr;  // the converter's, for masks
    CKivHeapMem m_scaled_mask{64};
};

}  // namespace torva
