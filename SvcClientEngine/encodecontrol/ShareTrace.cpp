#include "AV1Levels.h"
#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeDecision.h"
#include "EncodeLimits.h"
#include "KivSubscribedStreams.h"
#include "ShareSize.h"
#include "ShareStreams.h"

namespace torva {

void TraceShareSize(const ShareSize& size, const AreaLimit& area, uint32_t max_width, uint32_t max_height,
                    const ControlInputs& inputs) {
    KivLog(2, kLogHead, "_GetEncodeWidthHeightForDS ", ",m_nEncodeWidth = ", size.width,
           ",m_nEncodeHeight = ", size.height, ",m_nSourceOriginWidth = ", inputs.m_nSourceOriginWidth,
           ",m_nSourceOriginHeight = ", inputs.m_nSourceOriginHeight,
           ",m_bLegacyLandscape = ", inputs.share.m_bLegacyLandscape, ",uMaxFSlimit = ", area.pixels / 256,
           ",uMaxFS = ", size.frame_size, ", uMaxWidth = ", max_width, ", uMaxHeight = ", max_height);
}

void TraceH264ShareLimits(uint32_t max_width, uint32_t max_height, uint32_t max_mbps, uint32_t max_frame_size,
                          const UplinkLimits& uplink, const ControlInputs& inputs,
                          const KivVideoEncCapability& subscription) {
    const ShareSettings& share = inputs.share;
    KivLog(2, kLogHead, "_GetH264MaxWidthLimitForDS WidthLimit = ", max_width,
           " [ m_nSourceOriginWidth = ", inputs.m_nSourceOriginWidth, ",ConfigHeight = ", share.m_nConfigWidth,
           ",SavedScrForDS.uMaxWidth = ", subscription.uMaxWidth, " ]");
    KivLog(2, kLogHead, "_GetH264MaxHeightLimitForDS HeightLimit = ", max_height,
           " [ m_nSourceOriginHeight = ", inputs.m_nSourceOriginHeight,
           ",ConfigHeight = ", share.m_nConfigHeight, ", SavedScrForDS.uMaxHeight = ", subscription.uMaxHeight,
           ", SourceDownSampleMaxHeight = ", share.m_nSourceDownSampleMaxHeight);
    KivLog(2, kLogHead, "_GetH264MaxFSLimitForDS FSLimit = ", max_frame_size, " [ MaxMBPS = ", max_mbps,
           ", MaxUplinkFS = ", uplink.frame_size, ", SavedScrForDS.uMaxFS = ", subscription.uMaxFS,
           ",SavedScrForDS.uMaxDPB = ", subscription.uMaxDPB,
           ", MaxFSByMaxDPB = ", MacroblocksOfDPB(subscription.uMaxDPB),
           ", m_nSourceDownSampleMaxFS = ", share.m_nSourceDownSampleMaxFS);
}

void TraceAV1ShareLimits(uint32_t max_width, uint32_t max_height, uint32_t max_pixels, const AV1Level& level,
                         const UplinkLimits& uplink, const ControlInputs& inputs,
                         const KivVideoEncCapability& subscription) {
    const ShareSettings& share = inputs.share;
    KivLog(2, kLogHead, "_GetAV1MaxWidthLimitForDS WidthLimit = ", max_width,
           " [ m_nSourceOriginWidth = ", inputs.m_nSourceOriginWidth, ", AV1_MAX_WIDTH = ", kMaxAV1Side,
           ", ConfigHeight = ", share.m_nConfigWidth, ",SavedScrForDS.maxHSize = ", subscription.maxHSize);
    KivLog(2, kLogHead, "_GetAV1MaxHeightLimitForDS HeightLimit = ", max_height,
           " [ m_nSourceOriginHeight = ", inputs.m_nSourceOriginHeight, ",AV1_MAX_HEIGHT = ", kMaxAV1Side,
           ", ConfigHeight = ", share.m_nConfigHeight, ", SavedScrForDS.maxVSize = ", subscription.maxVSize,
           ", SourceDownSampleMinHeight = ", share.m_nSourceDownSampleMinHeight,
           ", SourceDownSampleMaxHeight = ", share.m_nSourceDownSampleMaxHeight);
    KivLog(2, kLogHead, "_GetAV1MaxPicSizeLimitForDS FicSizeLimit = ", max_pixels,
           " [ LevelMaxPicSize = ", level.MaxPicSize, ", MaxUplinkFS-PicSize = ", PixelsOf(uplink.frame_size),
           ", SavedScrForDS.maxPicSize = ", subscription.maxPicSize,
           ", m_nSourceDownSampleMaxFS-PicSize = ", PixelsOf(share.m_nSourceDownSampleMaxFS));
}

void TraceH264ShareFrameRate(uint32_t max_mbps, const ShareSize& size, const UplinkLimits& uplink,
                             const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                             const EncodeDecision& decision) {
    KivLog(2, kLogHead, "_GetH264MaxFPSForDS fps = ", decision.m_nMaxOutputFps,
           " [ bEnable1080p = ", inputs.m_bEnable1080p, ", maxMbps = ", max_mbps,
           ",SCR maxFPS = ", subscription.uMaxFPS, ", maxFS = ", size.frame_size,
           ",maxMbps/FS = ", max_mbps / size.frame_size, ",m_fFrameRateMax = ", inputs.m_fFrameRateMax,
           ", SPCFpsLimit = ", inputs.FrameRateRule(KIV_RULE_SHARE, size.height),
           ", uUplinkFPSLimited = ", uplink.frame_rate);
}

void TraceAV1ShareFrameRate(uint32_t max_decode_rate, const ShareSize& size, const UplinkLimits& uplink,
                            const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                            const EncodeDecision& decision) {
    const uint32_t pixels = PixelsOf(size.frame_size);
    KivLog(2, kLogHead, "_GetAV1MaxFPSForDS fps = ", decision.m_nMaxOutputFps,
           " [ bEnable1080p = ", inputs.m_bEnable1080p, ", MaxDecodeRate = ", max_decode_rate,
           ", MaxPicSizeLimit = ", pixels, ",MaxDecodeRate / MaxPicSize = ", max_decode_rate / pixels,
           ",SCR maxFPS = ", subscription.uMaxFPS, ",m_fFrameRateMax = ", inputs.m_fFrameRateMax,
           ", SPCFpsLimit = ", inputs.FrameRateRule(KIV_RULE_SHARE, size.height),
           ", UplinkFPSLimited = ", uplink.frame_rate);
}

void TraceLegacyAV1Share(const EncodeDecision& decision) {
    const KivEncodeParam& param = decision.m_CKivEncodeParam;
    KivLog(2, kLogHead, "GenerateEncodeParamAV1ForDS", ", encode_frame_rate = ", param.encode_frame_rate[0],
           ", uTier = ", param.uTier[0], ", uProfile = ", param.uProfile[0], ", uLevel = ", param.uLevel[0],
           ",sourceW=", decision.share.m_nSourceWidth, ",sourceH=", decision.share.m_nSourceHeight,
           ",encodeW=", param.encode_width[0], ",encodeH=", param.encode_height[0],
           ",encodeParam.width[0]=", param.encode_width[0], ",encodeParam.height[0]=", param.encode_height[0],
           ", nNumVids = ", param.vids[0].nNumVids, ", aVidArray[mode_idx] = ", param.vids[0].aVidArray[0],
           ", nAV1Speed = ", param.nAV1Speed);
}

void TraceShareDecision(const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                        const EncodeDecision& decision) {
    const KivEncodeParam& param = decision.m_CKivEncodeParam;
    const ShareSettings& settings = inputs.share;
    const ShareDecision& share = decision.share;
    KivLog(2, "[CheckPoint]", "[ScreenShare]", kLogHead, "xGenerateEncodeParamForDS ",
           ",bNewEncodeControl=", settings.m_bEnableNewEncodeControlForNormalSharing,
           ",sourceW=", share.m_nSourceWidth, ",sourceH=", share.m_nSourceHeight,
           ",encodeW=", param.encode_width[0], ",encodeH=", param.encode_height[0],
           ",fps=", share.m_fEncodeFrameRate, ",sourceOriginW=", inputs.m_nSourceOriginWidth,
           ",sourceOriginH=", inputs.m_nSourceOriginHeight, ",captureSourceW=", settings.m_nCaptureSourceWidth,
           ",captureSourceH=", settings.m_nCaptureSourceHeight,
           ",profileLevelID=", subscription.uProfileLevelID, ",encCap->maxMBPS=", subscription.uMaxMBPS,
           ",encCap->maxFS=", subscription.uMaxFS,
           ",actual_maxFS= ", FrameSizeInMacroblocks(param.encode_width[0], param.encode_height[0]),
           ",encCap->maxFPS=", subscription.uMaxFPS, ",encCap->maxDPB in 8/3MBs=", subscription.uMaxDPB,
           ",encCap->maxW=", subscription.uMaxWidth, ",encCap->maxH=", subscription.uMaxHeight,
           ",bLegacyLandscape=", settings.m_bLegacyLandscape, ",fps_max=", inputs.m_fFrameRateMax,
           ",minBitRate=", share.m_nShareMaxBitrate / 2, ",maxBitRate=", share.m_nShareMaxBitrate,
           ",cfgMaxH=", xGetMaxSourceHeightForDS(inputs), ",cfgMinH=", xGetMinSourceHeightForDS(inputs),
           ",encodeParam.width[0]=", param.encode_width[0], ",encodeParam.height[0]=", param.encode_height[0],
           ",encodeParam.max_br[0]=", param.max_bitrate[0], ",encodeParam.fps[0]=", param.encode_frame_rate[0],
           ",encodeParam.vid[0].nNumVids=", param.vids[0].nNumVids,
           ",encodeParam.vid[0].aVidArray[0]=", param.vids[0].aVidArray[0],
           ",bEnable1080p=", inputs.m_bEnable1080p, ",uplinkbw=", inputs.m_nUplinkBandwidth,
           ",m_bEnableAV1RGB = ", share.m_bEnableAV1RGB);
}

}  // namespace torva
