#include "IFlickerDetectionIntegration.h"

#include "KivLog.h"

namespace torva {
namespace {

constexpr uint64_t kLongPauseMs = 5000;

}  // namespace

KivResult VP_EResultToZEL(int32_t result) {
    switch (result) {
        case VP_RET_SUCCESS:
            return ZEL_S_OK;
        case VP_RET_FAILED:
            return ZEL_E_FAIL;
        case VP_RET_INVALID_PARAM:
            return ZEL_E_INVALIDARG;
        case VP_RET_OUT_OF_MEMORY:
            return ZEL_E_OUTOFMEMORY;
        case VP_RET_NOT_SUPPORTED:
            return ZEL_E_NOTIMPL;
        case VP_RET_NOT_INITIALIZED:
        case -6:
        case -7:
            return ZEL_E_NO_ANALYSIS;
        default:
            KivLog(2, "FlickerDetection::_VP_EResultToZEL(), Unexpected VP_EResult value: ", result);
            return result == VP_RET_INVALID_FORMAT ? ZEL_E_INVALIDARG : ZEL_E_FAIL;
    }
}

KivResult IFlickerDetectionIntegration::Reset() {
    m_flickering = false;
    m_last_picture = 0;
    return ZEL_S_OK;
}

uint64_t IFlickerDetectionIntegration::BeginPicture(uint64_t now, uint8_t* bIsFlickering,
                                                    uint8_t* bShouldNotify) {
    const uint64_t last = m_last_picture;
    const uint64_t elapsed = last != 0 && now > last ? now - last : 0;
    if (elapsed > kLongPauseMs) {
        Reset();
        *bShouldNotify = 1;
        *bIsFlickering = 0;
        KivLogThis(2, "CFlickerDetectionIntegrationV", GetVersion(),
                   "::Process, Reset flicker detection parameters caused by timeout, tickDiffMs = ", elapsed);
    } else if (now < last) {
        KivLogEvery(30, 1, "CFlickerDetectionIntegrationV", GetVersion(), "::Process, tickNowMs (", now,
                    ") < m_lastDoFlickerDetectTickMs (", last, ")!");
    }
    m_last_picture = now;
    return elapsed;
}

KivResult IFlickerDetectionIntegration::Analyse(VPMethod method, const VPPictureInfo& picture,
                                                VPPictureInfo* previous, bool* flickering) {
    uint8_t verdict = 0;
    int32_t result = m_library.Process(method, &picture, previous, 0);
    if (result == VP_RET_SUCCESS) result = m_library.GetOption(method, VP_OPTION_FLICKER_VERDICT, &verdict);
    if (result != VP_RET_SUCCESS) {
        KivLogEvery(30, 0, "CFlickerDetectionIntegrationV", GetVersion(),
                    "::Process, flicker detection failure!, ret=", result);
    }
    *flickering = verdict == 1;
    return VP_EResultToZEL(result);
}

}  // namespace torva
