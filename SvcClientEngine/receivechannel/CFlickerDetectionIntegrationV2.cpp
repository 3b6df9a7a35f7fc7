#include "CFlickerDetectionIntegrationV2.h"

#include "KivLog.h"
#include "KivVideoProcess.h"

namespace torva {

KivResult CFlickerDetectionIntegrationV2::Init(uint32_t width, uint32_t height) {
    if (m_initialized) return ZEL_S_OK;
    m_parameters = {width, height, {7, 3, 1000, 160, 90, 1431, 53, 30, 4000}, {34, 34, 34}, 1, 0.9f, {3, 3, 3},
                    0.99f, 23};
    const int32_t result = m_library.Init(VP_METHOD_FLICKER_V2, &m_parameters, 0);
    m_initialized = result == VP_RET_SUCCESS;
    KivLogThis(2, "CFlickerDetectionIntegrationV2::Init(), Create flicker detection module in VideoProcess");
    return VP_EResultToZEL(result);
}

KivResult CFlickerDetectionIntegrationV2::Uninit() {
    if (!m_initialized) return ZEL_S_OK;
    m_previous.Reset();
    m_initialized = false;
    return VP_EResultToZEL(m_library.Uninit(VP_METHOD_FLICKER_V2));
}

KivResult CFlickerDetectionIntegrationV2::Reset() {
    IFlickerDetectionIntegration::Reset();
    m_previous.Reset();
    return VP_EResultToZEL(
        m_library.SetOption(VP_METHOD_FLICKER_V2, VP_OPTION_FLICKER_PARAMETERS, &m_parameters));
}

KivResult CFlickerDetectionIntegrationV2::Process(IKivVideoSample* picture, uint8_t* bIsFlickering,
                                                  uint8_t* bShouldNotify, uint64_t tickNowMs) {
    const uint64_t elapsed = BeginPicture(tickNowMs, bIsFlickering, bShouldNotify);
    VPPictureInfo record = KivDescribeForVideoProcess(KivViewSample(picture));
    record.elapsed = static_cast<uint32_t>(elapsed);
    VPPictureInfo before{};
    if (m_previous) before = KivDescribeForVideoProcess(KivViewSample(m_previous.Get()));
    bool flickers = false;
    const KivResult result = Analyse(VP_METHOD_FLICKER_V2, record, m_previous ? &before : nullptr, &flickers);
    m_previous = KivPtr(picture);
    if (result != ZEL_S_OK) return result;
    if (flickers != m_flickering) *bShouldNotify = 1;
    m_flickering = flickers;
    *bIsFlickering = flickers;
    return ZEL_S_OK;
}

}  // namespace torva
