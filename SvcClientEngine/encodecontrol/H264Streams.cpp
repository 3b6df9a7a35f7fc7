/*
 * Fills the encode record for H.264 streams of a camera or a high frame rate share.
 * GenerateCameraStreams receives the ceiling from MostOfH264 and ChoosePicture as the callback
 * that settles a stream's size, frame rate and bitrate. The later steps work on that record in
 * place: source aspect first, then AV1 for a share if it will be sent, then frame rate rules.
 * Their order matters because the rules are looked up by the height already stored.
 */
#include "H264Streams.h"

#include <algorithm>

#include "AV1Streams.h"
#include "CameraStreams.h"
#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeDecision.h"
#include "EncodeLimits.h"
#include "KivSubscribedStreams.h"
#include "ResolutionClass.h"
#include "ResolutionLadder.h"

namespace torva {

namespace {

KivVideoEncCapability MostOfH264(const ControlInputs& inputs) {
    KivVideoEncCapability most{};
    most.uMaxFPS = 30;
    most.uProfileLevelID = inputs.m_bEnable1080p ? 0x640C34 : 0x640C16;
    // Each rate is its frame size at 30 pictures a second: 8160 * 30 = 244800 and 3600 * 30 =
    // 108000.
    most.uMaxMBPS = inputs.m_bEnable1080p ? 244800 : 108000;
    most.uMaxFS = inputs.m_bEnable1080p ? 8160 : 3600;
    // Comes last because 4K capture overrides the 1080p choice for both limits; 3840x2160 is 32400
    // times 256 pixels.
    if (inputs.Captures4K()) {
        most.uMaxMBPS = 972000;
        most.uMaxFS = 32400;
    }
    return most;
}

void ChoosePicture(int32_t stream, const KivVideoEncCapability& demand, const ControlInputs& inputs,
                   const Subscriptions& subscriptions, EncodeDecision& decision) {
    PictureFormat format =
        xCalculateResFps(stream, demand, xGetConstraint(inputs, subscriptions), inputs, decision);
    // The ladder ends at 1920x1080, so a 4K capture gets its size by replacing that top rung.
    if (inputs.Captures4K() && format.width == 1920 && format.height == 1080) {
        format.width = 3840;
        format.height = 2160;
    }
    KivEncodeParam& param = decision.m_CKivEncodeParam;
    param.uProfileLevelIdc[stream] = demand.uProfileLevelID;
    param.encode_frame_rate[stream] = format.frame_rate;
    decision.SetBitrate(stream, demand.uMaxBitRate);
    // Each side is capped by itself, which can change the shape; the aspect fit runs afterwards.
    decision.SetSize(stream, std::min(format.width, demand.uMaxWidth),
                     std::min(format.height, demand.uMaxHeight));
    TraceH264Stream(stream, demand, format, param);
}

void ApplyFrameRateRules(const ControlInputs& inputs, EncodeDecision& decision) {
    KivEncodeParam& param = decision.m_CKivEncodeParam;
    decision.m_nMaxOutputFps = 0;
    for (int32_t i = 0; i < param.mode_num; ++i) {
        float& frame_rate = param.encode_frame_rate[i];
        const uint32_t by_rule = inputs.FrameRateRule(KIV_RULE_SHARE_HIGH_FPS, param.encode_height[i]);
        // A rule or frame rate of 0 sets no limit. With 30 chosen and a rule of 15, the stream
        // gets 15.
        frame_rate = Stricter(frame_rate, static_cast<float>(by_rule));
        decision.m_nMaxOutputFps = std::max(decision.m_nMaxOutputFps, static_cast<uint32_t>(frame_rate));
    }
}

}  // namespace

void xGenerateEncodeParam(const ControlInputs& inputs, Subscriptions& subscriptions, EncodeDecision& decision) {
    GenerateCameraStreams(KIV_CODEC_H264, MostOfH264(inputs), ChoosePicture, inputs, subscriptions, decision);
    // With no streams the last index passed to the aspect fit would be -1.
    if (decision.m_CKivEncodeParam.mode_num == 0) return;  // nobody has subscribed yet
    MeasureResolutionLimit(inputs, subscriptions, decision);

    const bool high_fps_share = inputs.m_eSourceType == KIV_SOURCE_SHARE_HIGH_FPS;
    if (high_fps_share || inputs.m_eSourceType == KIV_SOURCE_VIDEO) {
        xFitToSourceAspect(0, decision.m_CKivEncodeParam.mode_num - 1, inputs, decision);
    }
    if (high_fps_share) {
        if (inputs.m_bWillSendAV1) GenerateEncodeParamAV1HFPS(inputs, subscriptions, decision);
        ApplyFrameRateRules(inputs, decision);
    }
    xTraceStreamInformation(inputs.m_eSourceType, decision.m_CKivEncodeParam);
}

}  // namespace torva
