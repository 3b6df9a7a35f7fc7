#pragma once

#include "CKivCameraListAnalyzer.h"
#include "CPnUnknown.h"
#include "ControlInputs.h"
#include "EncodeDecision.h"
#include "IKivEncodeController.h"
#include "KoMutex.h"
#include "Subscriptions.h"
#include "ZelConfigHelper.h"

namespace torva {

// The encode controller. Here stand its lock, its sink and its store; what is decided stands in functions that
// turn ControlInputs and Subscriptions into an EncodeDecision.
//
// A setter stores its value and regenerates. Cameras, and screens at a high frame rate, go through
// ValidateSubscription, which sorts the subscriptions into classes, and xUpdateEncoderParam, which makes a
// stream of each class. Other shared screens go through xGenerateEncodeParamForDS.
class CKivEncodeControllerSimul final : public CPnUnknown<IKivEncodeController> {
public:
    CKivEncodeControllerSimul();

    // CKivEncodeControllerSimul.cpp
    KivResult SetEncodeControllerSink(IKivEncodeControllerSink* sink) override;
    KivResult GetEncodeConfiguration(KivEncodeParam* param) override;
    KivResult GetEncoderStatistics(KivEncoderStatistics* statistics) override;
    KivResult SetEncoderStatistics(const KivEncoderStatistics* statistics) override;
    KivResult InitZelConfig(uint32_t callId, uint32_t sessionType, uint32_t dir) override;

    // CKivEncodeControllerSimulCapture.cpp
    KivResult SetCaptureCameraCapability(int32_t nCapNum, const KivCameraCapability* pCapList) override;
    KivResult GetCaptureCapability(int32_t nCapNum, const KivCameraCapability* pCapList,
                                   KivCameraCapability* pCap) override;
    KivResult SetPreferCapture15Fps(bool prefer) override;

    // CKivEncodeControllerSimulLinks.cpp
    KivResult UpdateUpLinkStat(const KivUplinkStat* statistics, uint32_t unused) override;
    KivResult UpdateLinksStat(uint32_t streamIndex, uint32_t vidCount, const uint8_t* vids,
                              uint32_t downlinkBandwidth) override;
    KivResult GetMinMaxLevelBitrate(uint32_t* dwMinBitrate, uint32_t* dwMaxBitrate,
                                    uint32_t* dwMaxSubscribeBitrate) override;
    KivResult SetBitrateScaleFactor(int32_t iDid, uint32_t iFactor) override;

    // CKivEncodeControllerSimulOptions.cpp: what receivers, host and machine set
    KivResult SetMaxEncoderCapability(const KivVideoEncCapability* capability) override;
    KivResult GetMaxEncoderCapability(KivVideoEncCapability* capability) override;
    KivResult SetSubscribedStreams(KivSubscribedStreams* streams) override;
    KivResult GetSubscribedStreams(KivSubscribedStreams* streams) override;
    KivResult SetMeetingVideoQuality(uint32_t quality) override;
    KivResult SetDynamicPerformance(uint32_t status) override;
    KivResult GetPerformanceStatus(uint32_t* status) override;
    KivResult SetDPCEncoderCapability(const KivVideoEncCapability* capability) override;
    KivResult SetEncodeMaxPayloadSize(uint32_t size) override;
    KivResult SetOption(int32_t enablePeriodicIdr, uint32_t idrInterval) override;
    KivResult SetDisable90P(bool disable) override;
    KivResult Enable1080p(bool enable) override;
    KivResult Enable4Kp(bool enable) override;
    KivResult SetHigherBRforVideo(bool higher) override;
    KivResult EnableHighFidelityHfps(bool enable) override;
    KivResult SetP2Pmode(bool on) override;
    KivResult UpdateAV1Stat(bool bWillSendAV1) override;
    KivResult GetAV1RGBEncoding(bool* enabled) override;
    KivResult SetAV1InsufficientBandwidth(bool insufficient) override;
    KivResult GetAV1InsufficientBandwidth(bool* insufficient) override;

    // CKivEncodeControllerSimulSource.cpp: what the stream is made from, and the settings of shared screens
    KivResult SetSourceType(uint32_t type) override;
    KivResult SetSourceInfo(const KivSourceInfo* info) override;
    KivResult GetSourceInfo(KivSourceInfo* info) override;
    KivResult SetCaptureSourceResolution(uint32_t widthHeight) override;
    KivResult SetConfigMaxResolution(uint32_t widthHeight) override;
    KivResult SetDownSampleMinHeight(uint32_t height) override;
    KivResult SetDownSampleMaxHeight(uint32_t height) override;
    KivResult SetDownSampleMaxFS(uint32_t macroblocks) override;
    KivResult SetLegacyLandscape(bool on) override;
    KivResult SetChangeSharingResolutionForUplink(bool enable) override;
    KivResult SetModelReferenceBitrate(uint32_t bitrate) override;
    KivResult SetEncodeRules(const KivEncodeRuleList* rules) override;
    KivResult GetMaxOutputFps(uint32_t* fps) override;

    // Without effect
    KivResult ClearResolutionFloor() override { return ZEL_S_OK; }
    KivResult Reserved1(uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult Reserved2(uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult OnDataDropped(uint32_t, uint32_t, uint32_t, uint8_t, uint32_t) override { return ZEL_S_OK; }

private:
    // Everything below is called with the lock held.

    // After a change that concerns how subscriptions are sorted into classes.
    void Regenerate();
    // After one that does not.
    void RegenerateStreams();
    void Generate();
    void xUpdateEncoderParam();
    void xGenerateEncodeParamForDS();
    void HandOutRecord();
    FeatureToggles ReadToggles() const;

    void SetDownSampleLimit(uint32_t& limit, uint32_t value, const char* option, const char* name);

    void xNotifyPerformanceStatus();
    void xNotifyCaptureFormatChange();
    KivCaptureType xQueryCaptureRequirement() const;

    void VIDEO_CONFIG_Enable3DCaptureMode(const zelStore::ZelConfigEvent& event);

    CKoMutexThreadRecursive m_lock;  // guards everything below; the sink is called with it held
    IKivEncodeControllerSink* m_pEncodeControllerSink = nullptr;
    ControlInputs m_inputs;
    Subscriptions m_subscriptions;
    EncodeDecision m_decision;
    uint32_t m_nMaxPayloadSize = 0;
    std::array<uint32_t, kMaxEncodeStreams> m_aScaleFactors{};  // of the streams whose sending buffer fills up

    CKivCameraListAnalyzer m_cameraListAnalyzer;
    bool m_bPreferCapture15Fps = true;
    int32_t m_nLastCaptureClass = 5;  // for which the camera's format was last looked up

    // The last member, so that its callbacks end before anything they use goes.
    zelStore::ZelConfigHelper m_config;
};

}  // namespace torva
