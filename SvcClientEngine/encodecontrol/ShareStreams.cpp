#include "ShareStreams.h"

#include <algorithm>

#include "AV1Levels.h"
#include "BitrateModel.h"
#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeDecision.h"
#include "EncodeLimits.h"
#include "KivSubscribedStreams.h"
#include "ShareSize.h"

namespace torva {

namespace {

template <class... Limits>
uint32_t StrictestOf(uint32_t first, Limits... others) {
    ((first = Stricter<uint32_t>(first, others)), ...);
    return first;
}

uint32_t GetH264MaxWidthLimitForDS(const ControlInputs& inputs, const KivVideoEncCapability& subscription) {
    return StrictestOf(inputs.m_nSourceOriginWidth, inputs.share.m_nConfigWidth, subscription.uMaxWidth);
}

uint32_t GetH264MaxHeightLimitForDS(const ControlInputs& inputs, const KivVideoEncCapability& subscription) {
    return StrictestOf(inputs.m_nSourceOriginHeight, inputs.share.m_nConfigHeight, subscription.uMaxHeight,
                       inputs.share.m_nSourceDownSampleMaxHeight);
}

uint32_t GetH264MaxFSLimitForDS(uint32_t max_mbps, const UplinkLimits& uplink, const ControlInputs& inputs,
                                const KivVideoEncCapability& subscription) {
    return StrictestOf(max_mbps, uplink.frame_size, subscription.uMaxFS, inputs.share.m_nSourceDownSampleMaxFS,
                       MacroblocksOfDPB(subscription.uMaxDPB));
}

uint32_t GetAV1MaxWidthLimitForDS(const AV1Level& level, const ControlInputs& inputs,
                                  const KivVideoEncCapability& subscription) {
    return StrictestOf(std::min(inputs.m_nSourceOriginWidth, kMaxAV1Side), level.MaxHSize,
                       inputs.share.m_nConfigWidth, subscription.maxHSize);
}

uint32_t GetAV1MaxHeightLimitForDS(const AV1Level& level, const ControlInputs& inputs,
                                   const KivVideoEncCapability& subscription) {
    return StrictestOf(std::min(inputs.m_nSourceOriginHeight, kMaxAV1Side), level.MaxVSize,
                       inputs.share.m_nConfigHeight, subscription.maxVSize,
                       inputs.share.m_nSourceDownSampleMaxHeight);
}

// In pixels.
uint32_t GetAV1MaxPicSizeLimitForDS(const AV1Level& level, const UplinkLimits& uplink,
                                    const ControlInputs& inputs, const KivVideoEncCapability& subscription) {
    return StrictestOf(level.MaxPicSize, subscription.maxPicSize, PixelsOf(uplink.frame_size),
                       PixelsOf(inputs.share.m_nSourceDownSampleMaxFS));
}

// `possible` is what the receiver can decode of pictures of this size.
void DecideFrameRate(uint32_t possible, const UplinkLimits& uplink, const ShareSize& size,
                     const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                     EncodeDecision& decision) {
    const uint32_t frame_rate =
        StrictestOf(possible, subscription.uMaxFPS, static_cast<uint32_t>(inputs.m_fFrameRateMax),
                    uplink.frame_rate, inputs.FrameRateRule(KIV_RULE_SHARE, size.height));
    decision.m_nMaxOutputFps = std::max(frame_rate, 1u);
    decision.share.m_fEncodeFrameRate = static_cast<float>(decision.m_nMaxOutputFps);
}

}  // namespace

void xGenerateShareParamH264ForDS(const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                                  EncodeDecision& decision) {
    const uint32_t max_width = GetH264MaxWidthLimitForDS(inputs, subscription);
    const uint32_t max_height = GetH264MaxHeightLimitForDS(inputs, subscription);
    const UplinkLimits uplink = GetUplinkLimitsForDS(inputs);
    const uint32_t max_mbps = Stricter(inputs.m_bEnable1080p ? 244800u : 122400u, subscription.uMaxMBPS);
    const uint32_t max_frame_size = GetH264MaxFSLimitForDS(max_mbps, uplink, inputs, subscription);
    TraceH264ShareLimits(max_width, max_height, max_mbps, max_frame_size, uplink, inputs, subscription);

    const ShareSize size =
        GetEncodeWidthHeightForDS(LimitInMacroblocks(max_frame_size), max_width, max_height, inputs);
    DecideFrameRate(max_mbps / size.frame_size, uplink, size, inputs, subscription, decision);
    TraceH264ShareFrameRate(max_mbps, size, uplink, inputs, subscription, decision);
    DecideShareBitrate(size.width, size.height, inputs, subscription, decision);
    decision.share.SetSourceSize(size.width, size.height);
    WriteShareStream(size.width, size.height, inputs, subscription, decision);
}

void xGenerateShareParamAV1ForDS(const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                                 EncodeDecision& decision) {
    decision.share.m_bEnableAV1RGB = inputs.m_nUplinkBandwidth >= kBitrateForRGB;
    const uint32_t level_idx = std::min<uint32_t>(subscription.level, kAV1Level60);
    const AV1Level& level = FindAV1Level(level_idx);
    const uint32_t max_width = GetAV1MaxWidthLimitForDS(level, inputs, subscription);
    const uint32_t max_height = GetAV1MaxHeightLimitForDS(level, inputs, subscription);
    const UplinkLimits uplink = GetUplinkLimitsForDS(inputs);
    const uint32_t max_decode_rate =
        std::min(inputs.m_bEnable1080p ? 62208000u : 31104000u, level.MaxDecodeRate);
    const uint32_t max_pixels = GetAV1MaxPicSizeLimitForDS(level, uplink, inputs, subscription);
    TraceAV1ShareLimits(max_width, max_height, max_pixels, level, uplink, inputs, subscription);

    const ShareSize size = GetEncodeWidthHeightForDS({max_pixels}, max_width, max_height, inputs);
    DecideFrameRate(max_decode_rate / PixelsOf(size.frame_size), uplink, size, inputs, subscription, decision);
    TraceAV1ShareFrameRate(max_decode_rate, size, uplink, inputs, subscription, decision);
    DecideShareBitrate(size.width, size.height, inputs, subscription, decision);
    decision.share.SetSourceSize(size.width, size.height);
    WriteShareStream(size.width, size.height, inputs, subscription, decision);
    TurnIntoAV1(level_idx, inputs, subscription, decision.m_CKivEncodeParam);
}

void DecideShareBitrate(uint32_t width, uint32_t height, const ControlInputs& inputs,
                        const KivVideoEncCapability& subscription, EncodeDecision& decision) {
    constexpr ModelPicture kReference = {1920, 1080, 6};
    const uint32_t expected = xCalcModelBitrate({width, height, decision.share.m_fEncodeFrameRate}, kReference,
                                                inputs.share.m_nModelRefBitrate);
    decision.share.m_nShareMaxBitrate = Stricter(ToBitrate(expected * 1.5), subscription.uMaxBitRate);
}

void WriteShareStream(uint32_t width, uint32_t height, const ControlInputs& inputs,
                      const KivVideoEncCapability& subscription, EncodeDecision& decision) {
    const uint32_t uplink = inputs.m_nUplinkBandwidth;
    KivEncodeParam& param = decision.m_CKivEncodeParam;
    param.mode_num = param.stream_count = 1;
    param.mode_idx[0] = param.stream_index[0] = 0;
    param.codec_array[0] = KIV_CODEC_H264;
    param.encode_frame_rate[0] = decision.share.m_fEncodeFrameRate;
    decision.SetSize(0, width, height);
    decision.SetBitrate(0, std::min(uplink, decision.share.m_nShareMaxBitrate));
    param.bandwidth_to_smoothsend[0] = Stricter(uplink, subscription.uMaxBitRate);
    decision.m_iAnchorSendingRate[0] =
        static_cast<int32_t>(std::min(param.bandwidth_to_smoothsend[0], kMaxBitrate));
    param.uProfileLevelIdc[0] = subscription.uProfileLevelID;
}

void TurnIntoAV1(uint32_t level, const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                 KivEncodeParam& param) {
    param.codec_array[0] = KIV_CODEC_AV1;
    param.uTier[0] = subscription.tier;
    param.uProfile[0] = subscription.profile;
    param.uLevel[0] = level;
    const KivEncodeRule* rule = inputs.FindRule(KIV_RULE_SHARE, param.encode_height[0]);
    if (rule) param.nAV1Speed = rule->value2;
}

}  // namespace torva
