#pragma once

#include "IPnUnknown.h"

namespace torva {

struct KivCameraCapability;
struct KivEncodeParam;
struct KivEncodeRuleList;
struct KivEncoderStatistics;
struct KivSourceInfo;
struct KivSubscribedStreams;
struct KivUplinkStat;
struct KivVideoEncCapability;

enum KivEncodeControllerType : uint32_t {
    KIV_ENCODE_CONTROLLER_SIMULCAST = 1,
};

// Learns what the controller decides. Calls arrive on the thread whose input caused them, with the controller's
// lock held: after SetEncodeControllerSink(nullptr) none comes any more. They may call the controller, but must
// wait for nothing that another caller of the controller holds. Their results are ignored.
class IKivEncodeControllerSink {
public:
    // GetEncodeConfiguration has a new record.
    virtual KivResult OnEncodeParamModified() = 0;
    // The camera should be reopened with this format.
    virtual KivResult NotifyCaptureFormatChange(const KivCameraCapability* capability) = 0;
    // Frame sizes in macroblocks. reason: 0 nothing is held back, 1 meeting quality, 2 the camera, 3 the
    // machine, 4 the uplink, 5 anything else.
    virtual KivResult NotifyEncodeResolutionLimit(uint32_t maxSubscribedFS, uint32_t encodedFS,
                                                  uint32_t reason) = 0;

protected:
    ~IKivEncodeControllerSink() = default;
};

// Decides for one outgoing video stream what to encode: turns what the receivers subscribed to, what the
// network carries and what camera and machine can do into a KivEncodeParam. Every operation may be called on
// any thread. An input that changes the decision is followed by OnEncodeParamModified before the operation
// returns.
class IKivEncodeController : public IPnUnknown {
public:
    virtual KivResult SetCaptureCameraCapability(int32_t nCapNum, const KivCameraCapability* pCapList) = 0;
    // The format to open the camera with, out of those set before; the given list is only logged.
    virtual KivResult GetCaptureCapability(int32_t nCapNum, const KivCameraCapability* pCapList,
                                           KivCameraCapability* pCap) = 0;
    virtual KivResult SetMeetingVideoQuality(uint32_t quality) = 0;
    virtual KivResult SetPreferCapture15Fps(bool prefer) = 0;
    virtual KivResult SetP2Pmode(bool on) = 0;
    virtual KivResult SetDynamicPerformance(uint32_t status) = 0;  // 0 to 7
    virtual KivResult GetPerformanceStatus(uint32_t* status) = 0;
    virtual KivResult SetEncodeMaxPayloadSize(uint32_t size) = 0;
    virtual KivResult SetDPCEncoderCapability(const KivVideoEncCapability* capability) = 0;
    virtual KivResult SetMaxEncoderCapability(const KivVideoEncCapability* capability) = 0;
    virtual KivResult GetMaxEncoderCapability(KivVideoEncCapability* capability) = 0;
    // Marks each entry with whether it was taken.
    virtual KivResult SetSubscribedStreams(KivSubscribedStreams* streams) = 0;
    virtual KivResult GetSubscribedStreams(KivSubscribedStreams* streams) = 0;
    virtual KivResult ClearResolutionFloor() = 0;
    // iFactor 0 to 7: how far the stream's sending buffer has filled up.
    virtual KivResult SetBitrateScaleFactor(int32_t iDid, uint32_t iFactor) = 0;
    virtual KivResult GetEncoderStatistics(KivEncoderStatistics* statistics) = 0;
    virtual KivResult SetEncoderStatistics(const KivEncoderStatistics* statistics) = 0;
    virtual KivResult UpdateUpLinkStat(const KivUplinkStat* statistics, uint32_t unused) = 0;
    // The receivers `vids` get `downlinkBandwidth` bit/s; 0: not measured. Without VIDs the report is for
    // stream 0. It holds until another one, or until the subscriptions change.
    virtual KivResult UpdateLinksStat(uint32_t streamIndex, uint32_t vidCount, const uint8_t* vids,
                                      uint32_t downlinkBandwidth) = 0;
    virtual KivResult SetOption(int32_t enablePeriodicIdr, uint32_t idrInterval) = 0;
    virtual KivResult Reserved1(uint32_t value1, uint32_t value2) = 0;
    virtual KivResult Reserved2(uint32_t value1, uint32_t value2) = 0;
    virtual KivResult SetEncodeControllerSink(IKivEncodeControllerSink* sink) = 0;  // not referenced
    virtual KivResult SetSourceInfo(const KivSourceInfo* info) = 0;
    virtual KivResult GetSourceInfo(KivSourceInfo* info) = 0;
    virtual KivResult SetCaptureSourceResolution(uint32_t widthHeight) = 0;  // width << 16 | height
    virtual KivResult SetConfigMaxResolution(uint32_t widthHeight) = 0;  // width << 16 | height; 0: no limit
    virtual KivResult SetDownSampleMinHeight(uint32_t height) = 0;
    virtual KivResult SetDownSampleMaxHeight(uint32_t height) = 0;
    virtual KivResult SetDownSampleMaxFS(uint32_t macroblocks) = 0;
    virtual KivResult SetLegacyLandscape(bool on) = 0;
    virtual KivResult GetEncodeConfiguration(KivEncodeParam* param) = 0;
    // dwMaxBitrate of an avatar is also read.
    virtual KivResult GetMinMaxLevelBitrate(uint32_t* dwMinBitrate, uint32_t* dwMaxBitrate,
                                            uint32_t* dwMaxSubscribeBitrate) = 0;
    virtual KivResult OnDataDropped(uint32_t value1, uint32_t kind, uint32_t value3, uint8_t value4,
                                    uint32_t value5) = 0;
    virtual KivResult SetDisable90P(bool disable) = 0;
    virtual KivResult Enable1080p(bool enable) = 0;
    virtual KivResult Enable4Kp(bool enable) = 0;
    virtual KivResult SetSourceType(uint32_t type) = 0;  // KivVideoSourceType
    virtual KivResult SetChangeSharingResolutionForUplink(bool enable) = 0;
    virtual KivResult SetEncodeRules(const KivEncodeRuleList* rules) = 0;
    virtual KivResult GetMaxOutputFps(uint32_t* fps) = 0;
    virtual KivResult SetModelReferenceBitrate(uint32_t bitrate) = 0;
    virtual KivResult SetHigherBRforVideo(bool higher) = 0;
    virtual KivResult UpdateAV1Stat(bool bWillSendAV1) = 0;
    virtual KivResult GetAV1RGBEncoding(bool* enabled) = 0;
    virtual KivResult SetAV1InsufficientBandwidth(bool insufficient) = 0;
    virtual KivResult GetAV1InsufficientBandwidth(bool* insufficient) = 0;
    virtual KivResult EnableHighFidelityHfps(bool enable) = 0;
    virtual KivResult InitZelConfig(uint32_t callId, uint32_t sessionType, uint32_t dir) = 0;
};

// A controller with one reference for the caller; null for an unknown type.
IKivEncodeController* CreateEncodeController(KivEncodeControllerType type);

}  // namespace torva
