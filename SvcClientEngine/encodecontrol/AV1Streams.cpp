#include "AV1Streams.h"

#include <algorithm>
#include <utility>

#include "AV1Ladder.h"
#include "AV1Levels.h"
#include "CameraStreams.h"
#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeDecision.h"
#include "EncodeLimits.h"
#include "ResolutionClass.h"
#include "ResolutionLadder.h"
#include "Subscriptions.h"

namespace torva {

namespace {

constexpr uint32_t kMaxAV1Bitrate = 12000000;
constexpr int32_t kCameraSpeed = 5;

KivVideoEncCapability MostOfAV1(const ControlInputs& inputs) {
    KivVideoEncCapability most{};
    most.uMaxFPS = 30;
    most.level = kAV1Level40;
    most.maxPicSize = inputs.m_bEnable1080p ? 2073600 : 921600;
    if (inputs.Captures4K()) {
        most.level = kAV1Level50;
        most.maxPicSize = 8294400;
    }
    most.MaxDecodeRate = most.maxPicSize * 30;
    return most;
}

// Streams are labelled with one of two levels, whatever their receivers stated.
uint32_t StreamLevel(uint32_t level, const char* generator, const char* level_name) {
    if (level == kAV1Level40 || level == kAV1Level50) return level;
    KivLog(2, kLogHead, generator, " level is less than ", level_name);
    return kAV1Level40;
}

void WriteCameraStream(int32_t stream, int32_t rung, uint32_t level, const KivVideoEncCapability& demand,
                       const ControlInputs& inputs, EncodeDecision& decision) {
    KivEncodeParam& param = decision.m_CKivEncodeParam;
    param.codec_array[stream] = KIV_CODEC_AV1;
    param.stream_index[stream] = stream;
    param.uTier[stream] = 0;
    param.uProfile[stream] = 0;
    param.uLevel[stream] = level;
    decision.SetBitrate(stream, std::min({kAV1Ladder[rung].max_bitrate, demand.uMaxBitRate, kMaxAV1Bitrate}));
    param.encode_frame_rate[stream] = AV1FrameRate(rung, param.max_bitrate[stream], demand.uMaxFPS);
    decision.SetSize(stream, std::min(kAV1Ladder[rung].width, demand.uMaxWidth),
                     std::min(kAV1Ladder[rung].height, demand.uMaxHeight));
    xFitToSourceAspect(stream, stream, inputs, decision);
}

void ChooseSimulcastPicture(int32_t stream, const KivVideoEncCapability& demand, const ControlInputs& inputs,
                            const Subscriptions& subscriptions, EncodeDecision& decision) {
    // Classes cap the rung through the table of the H.264 ladder.
    const int32_t rung =
        std::min({ChooseAV1Rung(demand), kTopRungOfClass[xGetConstraint(inputs, subscriptions)],
                  inputs.m_iDPCMaxResIdx});
    const uint32_t level = StreamLevel(demand.level, "GenerateEncodeParamAV1VideoSimul", "AV1_LEVEL_40");
    WriteCameraStream(stream, rung, level, demand, inputs, decision);
    TraceAV1SimulcastStream(stream, demand, decision.m_CKivEncodeParam);
}

// What all subscriptions that a stream serves admit.
KivVideoEncCapability LimitsOfStream(int32_t stream, const Subscriptions& subscriptions) {
    KivVideoEncCapability limits{};
    bool first = true;
    for (size_t k = 0; k < subscriptions.Streams().size(); ++k) {
        if (subscriptions.Classes()[k].stream != stream) continue;
        if (std::exchange(first, false)) {
            limits = subscriptions.Streams()[k];
        } else {
            MergeLimits(limits, subscriptions.Streams()[k]);
        }
    }
    return limits;
}

}  // namespace

void GenerateEncodeParamAV1MainVideo(const ControlInputs& inputs, Subscriptions& subscriptions,
                                     EncodeDecision& decision) {
    const KivVideoEncCapability& subscription = subscriptions.Streams().front();
    SubscriptionClass& served = subscriptions.m_aSubscrClass.front();
    const int32_t requested = served.requested;
    const uint32_t affordable =
        std::min({Stricter(inputs.m_nUplinkBandwidth, subscriptions.m_nReportedDownlink[requested]),
                  subscription.uMaxBitRate, kBoundaryForSubscrAV1[requested]});
    served.actual = std::min(xGetAV1ClassByBitrate(affordable, inputs, subscriptions), requested);
    served.stream = 0;

    KivVideoEncCapability demand = MostOfAV1(inputs);
    MergeLimits(demand, subscription);
    demand.uMaxBitRate = std::min(affordable, kBoundaryForSubscrAV1[served.actual]);
    const uint32_t level = StreamLevel(demand.level, "GenerateEncodeParamAV1MainVideo", "ZEL_AV1_LEVEL_40");

    KivEncodeParam& param = decision.m_CKivEncodeParam;
    param.mode_idx[0] = served.actual;
    param.nAV1Speed = kCameraSpeed;
    param.vids[0] = {};
    subscriptions.m_mapVidToClass.AppendTo(param.vids[0], requested);
    param.bandwidth_to_smoothsend[0] = std::min(subscription.uMaxBitRate, kMaxBitrate);
    WriteCameraStream(0, ChooseAV1Rung(demand), level, demand, inputs, decision);
    FinishCameraStreams(1, static_cast<uint32_t>(param.max_bitrate[0]), inputs, decision);
    MeasureResolutionLimit(inputs, subscriptions, decision);
    TraceAV1MainVideo(demand, param);
}

void GenerateEncodeParamAV1VideoSimul(const ControlInputs& inputs, Subscriptions& subscriptions,
                                      EncodeDecision& decision) {
    decision.m_CKivEncodeParam.nAV1Speed = kCameraSpeed;
    GenerateCameraStreams(KIV_CODEC_AV1, MostOfAV1(inputs), ChooseSimulcastPicture, inputs, subscriptions,
                          decision);
    MeasureResolutionLimit(inputs, subscriptions, decision);
    KivLog(2, kLogHead, "GenerateEncodeParamAV1VideoSimul",
           ", mode_num = ", decision.m_CKivEncodeParam.mode_num, ", nEncoderSpeed = ", kCameraSpeed);
}

void GenerateEncodeParamAV1HFPS(const ControlInputs& inputs, const Subscriptions& subscriptions,
                                EncodeDecision& decision) {
    KivEncodeParam& param = decision.m_CKivEncodeParam;
    const int32_t top = param.mode_num - 1;
    const KivVideoEncCapability limits = LimitsOfStream(top, subscriptions);
    if (limits.maxPicSize == 0) return;

    const auto bitrate = static_cast<uint32_t>(param.max_bitrate[top]);
    uint32_t pixels = kAV1LevelSizes[AV1_LEVEL_31].MaxPicSize;
    bool down_sample = false;
    if (inputs.m_bEnable1080p && bitrate > kResolutionLadder[7].boundary && limits.MaxDecodeRate >= 62208000) {
        pixels = kAV1LevelSizes[AV1_LEVEL_40].MaxPicSize;
    } else if (inputs.m_bAV1InsufficientBandwidth && bitrate < kResolutionLadder[2].boundary) {
        pixels = kAV1LevelSizes[AV1_LEVEL_30].MaxPicSize;
        down_sample = true;
    }
    pixels = std::min(pixels, limits.maxPicSize);
    const AV1LevelSize& size = FindAV1LevelSize(pixels);
    const uint32_t h264_width = param.encode_width[top];
    const uint32_t h264_height = param.encode_height[top];
    decision.SetSize(top, std::min(size.width, limits.uMaxWidth), std::min(size.height, limits.uMaxHeight));
    xFitToSourceAspect(top, top, inputs, decision);
    if (top > 0 && param.encode_width[top] < param.encode_width[top - 1]) {
        decision.SetSize(top, h264_width, h264_height);
        return;
    }

    param.codec_array[top] = KIV_CODEC_AV1;
    param.mode_idx[top] = top;
    param.uTier[top] = limits.tier;
    param.uProfile[top] = limits.profile;
    param.uLevel[top] = std::min<uint32_t>(limits.level, inputs.m_bEnable1080p ? kAV1Level40 : kAV1Level31);
    param.encode_frame_rate[top] = static_cast<float>(std::min(limits.uMaxFPS, 30u));
    const KivEncodeRule* rule = inputs.FindRule(KIV_RULE_SHARE_HIGH_FPS, param.encode_height[top]);
    if (rule) param.nAV1Speed = rule->value2;
    TraceAV1HighFpsShare(top, pixels, down_sample, param);
}

}  // namespace torva
