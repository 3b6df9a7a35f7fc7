#include "CFlickerDetectionIntegrationV1.h"

#include "KivLog.h"
#include "KivVideoProcess.h"

namespace torva {
namespace {

constexpr size_t kMajority = 11;
constexpr uint64_t kHoldMs = 4000;

}  // namespace

KivResult CFlickerDetectionIntegrationV1::Init(uint32_t width, uint32_t height) {
    if (m_initialized) return ZEL_S_OK;
    m_parameters = {width, height, {5, 3, 3, 1}, {1000, 1000, 1000}, 23};
    const int32_t result = m_library.Init(VP_METHOD_FLICKER_V1, &m_parameters, 0);
    m_initialized = result == VP_RET_SUCCESS;
    KivLogThis(2, "CFlickerDetectionIntegrationV1::Init(), Create flicker detection module in VideoProcess");
    return VP_EResultToZEL(result);
}

KivResult CFlickerDetectionIntegrationV1::Uninit() {
    if (!m_initialized) return ZEL_S_OK;
    m_initialized = false;
    return VP_EResultToZEL(m_library.Uninit(VP_METHOD_FLICKER_V1));
}

KivResult CFlickerDetectionIntegrationV1::Reset() {
    IFlickerDetectionIntegration::Reset();
    m_votes.reset();
    m_pictures = 0;
    m_last_flicker = 0;
    return VP_EResultToZEL(
        m_library.SetOption(VP_METHOD_FLICKER_V1, VP_OPTION_FLICKER_PARAMETERS, &m_parameters));
}

KivResult CFlickerDetectionIntegrationV1::Process(IKivVideoSample* picture, uint8_t* bIsFlickering,
                                                  uint8_t* bShouldNotify, uint64_t tickNowMs) {
    BeginPicture(tickNowMs, bIsFlickering, bShouldNotify);
    const VPPictureInfo record = KivDescribeForVideoProcess(KivViewSample(picture));
    bool flickers = false;
    const KivResult result = Analyse(VP_METHOD_FLICKER_V1, record, nullptr, &flickers);
    if (result != ZEL_S_OK) return result;

    m_votes[m_pictures++ % kVoters] = flickers;
    if (m_pictures < kVoters) return ZEL_S_OK;
    const bool majority = m_votes.count() >= kMajority;
    if (majority) m_last_flicker = tickNowMs;
    const bool held = m_flickering && m_last_flicker + kHoldMs >= tickNowMs;
    const bool flickering = majority || held;
    if (flickering != m_flickering) *bShouldNotify = 1;
    m_flickering = flickering;
    *bIsFlickering = flickering;
    return ZEL_S_OK;
}

}  // namespace torva
