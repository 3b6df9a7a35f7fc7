#include "EncodeControlTrace.h"

#include <algorithm>

#include "BitrateAllocation.h"
#include "ControlInputs.h"
#include "ResolutionLadder.h"
#include "Subscriptions.h"

namespace torva {

void TraceTakenSubscription(int32_t source_type, const KivVideoEncCapability& taken) {
    KivLog(2, kLogHead, "SetOption()", ", ENCODECONTROL_SUB_MULTI_STREAM ", ", SourceType = ", source_type,
           ", uProfileLevelID = ", taken.uProfileLevelID, ", uMaxMBPS = ", taken.uMaxMBPS,
           ", uMaxFS = ", taken.uMaxFS, ", uMaxFPS = ", taken.uMaxFPS, ", uMaxBitRate = ", taken.uMaxBitRate,
           ", uMaxNalUnitSize = ", taken.uMaxNalUnitSize, ", uMaxDPB in 8/3MBs = ", taken.uMaxDPB,
           ", uNumVids = ", taken.uNumVids, ", uMaxWidth = ", taken.uMaxWidth,
           ", uMaxHeight = ", taken.uMaxHeight, ", uMaxNumRef = ", taken.uMaxNumRef);
}

void TraceValidatedSubscriptions(const Subscriptions& subscriptions) {
    for (size_t i = 0; i < subscriptions.Streams().size(); ++i) {
        const KivVideoEncCapability& stream = subscriptions.Streams()[i];
        const SubscriptionClass& served = subscriptions.Classes()[i];
        KivLog(3, kLogHead, "ValidateSubscription()", ", m_nNumberOfSubscr = ", subscriptions.Streams().size(),
               ", m_nNumberOfAV1Streams = ", subscriptions.m_nNumberOfAV1Streams, ", i = ", i,
               ", subscription = ", served.requested, ", actual subscription = ", served.actual,
               ", uNumVids = ", stream.uNumVids, ", uProfilelevleID = ", stream.uProfileLevelID,
               ", uMaxBitRate = ", stream.uMaxBitRate, ", uMaxDPB in 8/3Mbs = ", stream.uMaxDPB,
               ", uMaxFPS = ", stream.uMaxFPS, ", uMaxFS = ", stream.uMaxFS, ", uMaxMBPS = ", stream.uMaxMBPS,
               ", uMaxNalUnitSize = ", stream.uMaxNalUnitSize, ", maxPicSize = ", stream.maxPicSize);
    }
}

void TraceAllocation(bool av1, const ControlInputs& inputs, const Subscriptions& subscriptions,
                     const BitrateAllocation& allocation) {
    const ClassBitrates& boundaries = GetBoundaryForCodec(av1, inputs.m_bHigherBRforVideo);
    for (size_t k = 0; k < subscriptions.Streams().size(); ++k) {
        const KivVideoEncCapability& stream = subscriptions.Streams()[k];
        const auto [requested, actual, served_by] = subscriptions.Classes()[k];
        KivLog(2, kLogHead, "xGenerateEncodeParam", ", bUseAV1 = ", av1,
               ", m_nUplinkBandwidth = ", inputs.m_nUplinkBandwidth, ", Subscription[", k, "] = ", requested,
               ", Actual[", k, "] = ", actual,
               ", m_nSubscrpBitrates[Actual] = ", allocation.m_nSubscrpBitrates[actual],
               ", m_nDownlinkBandwidth[", requested, "] = ", subscriptions.m_nDownlinkBandwidth[requested],
               ", m_sSubscribedStreams.stStream[", k, "].uMaxBitRate = ", stream.uMaxBitRate,
               ", constraint = ", xGetConstraint(inputs, subscriptions),
               ", bitrate_underconstraint = ", boundaries[actual],
               ", uProfileLevelIdc = ", stream.uProfileLevelID,
               ", m_eCaptureVideoType = ", inputs.m_eCaptureVideoType,
               ", m_nMeetingVideoQuality = ", inputs.m_nMeetingVideoQuality,
               ", m_nPerformanceDynamic = ", inputs.m_nPerformanceDynamic,
               ", m_nCaptureSourceWidth = ", inputs.share.m_nCaptureSourceWidth,
               ", m_nCaptureSourceHeight = ", inputs.share.m_nCaptureSourceHeight);
    }
    for (const auto& [requested, actual, stream] : subscriptions.Classes()) {
        if (actual == requested) continue;
        const auto left = [c = actual](const SubscriptionClass& other) {
            return other.requested == c && other.actual != c;
        };
        KivLog(2, kLogHead, av1 ? "GenerateEncodeParamAV1VideoSimul" : "xGenerateEncodeParam",
               ", try merge subscription=", requested, " into actualSubscr=", actual,
               " (once merged by other=", std::ranges::any_of(subscriptions.Classes(), left), ")",
               ". m_bHigherBRforVideo=", inputs.m_bHigherBRforVideo,
               ", boundaryForSubscr=", boundaries[inputs.m_bHigherBRforVideo ? requested : actual]);
    }
}

void TraceModelStep(uint32_t bitrate, int32_t rung, int32_t predicted, uint32_t lowest) {
    const auto [width, height, boundary] = kResolutionLadder[rung];
    const auto [predicted_width, predicted_height, predicted_boundary] = kResolutionLadder[predicted];
    KivLog(2, kLogHead, "xCalculateResFps", ", QoS Allocate Bitrate = ", bitrate, ", QoS Resoltuon = ", width,
           "x", height, ", Model Pred Resoltion = ", predicted_width, "x", predicted_height,
           ", Model Pred low limit Bitrate = ", lowest);
}

void TraceH264Stream(int32_t stream, const KivVideoEncCapability& demand, const PictureFormat& format,
                     const KivEncodeParam& param) {
    KivLog(2, kLogHead, "xGenerateEncodeParam-debug, ", "Bandwidth = ", demand.uMaxBitRate,
           ", uMaxMBPS = ", demand.uMaxMBPS, ", uMaxFS = ", demand.uMaxFS, ", uMaxFps = ", demand.uMaxFPS,
           ", nWidth = ", format.width, ", nHeight = ", format.height, ", fFps = ", format.frame_rate,
           ", nTotalVids = ", param.vids[stream].nNumVids,
           ", m_CKivEncodeParam.vid_arrays[iNumberOfStreams].aVidArray[0] = ", param.vids[stream].aVidArray[0]);
}

void TraceAV1SimulcastStream(int32_t stream, const KivVideoEncCapability& demand, const KivEncodeParam& param) {
    KivLog(2, kLogHead, "GenerateEncodeParamAV1VideoSimul-debug", ", mode_idx = ", param.mode_idx[stream],
           ", resolution_idx = ", param.resolution_idx[stream], ", maxPicSize = ", demand.maxPicSize,
           ", uDeocdeRate = ", demand.MaxDecodeRate, ", Bandwidth = ", demand.uMaxBitRate,
           ", encode_width = ", param.encode_width[stream], ", encode_height = ", param.encode_height[stream],
           ", encode_frame_rate = ", param.encode_frame_rate[stream],
           ", max_bitrate = ", param.max_bitrate[stream],
           ", bandwidth_to_smoothsend = ", param.bandwidth_to_smoothsend[stream],
           ", uLevel = ", param.uLevel[stream], ", nNumVids = ", param.vids[stream].nNumVids);
}

void TraceAV1MainVideo(const KivVideoEncCapability& demand, const KivEncodeParam& param) {
    KivLog(2, kLogHead, "GenerateEncodeParamAV1MainVideo", ", mode_idx = ", param.mode_idx[0],
           ", resolution_idx = ", param.resolution_idx[0], ", maxPicSize = ", demand.maxPicSize,
           ", encode_width = ", param.encode_width[0], ", encode_height = ", param.encode_height[0],
           ", encode_frame_rate = ", param.encode_frame_rate[0],
           ", max_target_bitrate = ", param.max_target_bitrate[0], ", max_bitrate = ", param.max_bitrate[0],
           ", bandwidth_to_smoothsend = ", param.bandwidth_to_smoothsend[0], ", uTier = ", param.uTier[0],
           ", uProfile = ", param.uProfile[0], ", uLevel = ", param.uLevel[0],
           ", nNumVids = ", param.vids[0].nNumVids, ", aVidArray[mode_idx] = ", param.vids[0].aVidArray[0],
           ", nAV1Speed = ", param.nAV1Speed, ", lAV1AviableBitrate = ", demand.uMaxBitRate);
}

void TraceAV1HighFpsShare(int32_t stream, uint32_t pixels, bool down_sample, const KivEncodeParam& param) {
    KivLog(2, kLogHead, "GenerateEncodeParamAV1HFPS", ", mode_idx = ", param.mode_idx[stream],
           ", resolution_idx = ", param.resolution_idx[stream], ", maxPicSize = ", pixels,
           ", encode_width = ", param.encode_width[stream], ", encode_height = ", param.encode_height[stream],
           ", encode_frame_rate = ", param.encode_frame_rate[stream],
           ", max_target_bitrate = ", param.max_target_bitrate[stream],
           ", max_bitrate = ", param.max_bitrate[stream], ", uTier = ", param.uTier[stream],
           ", uProfile = ", param.uProfile[stream], ", uLevel = ", param.uLevel[stream],
           ", nNumVids = ", param.vids[stream].nNumVids,
           ", aVidArray[mode_idx] = ", param.vids[stream].aVidArray[0], ", nAV1Speed = ", param.nAV1Speed,
           ", uDownSampleForLowBandWidth = ", down_sample);
}

void xTraceStreamInformation(int32_t source_type, const KivEncodeParam& param) {
    KivLog(3, kLogHead, "xTraceStreamInformation", ", SourceType = ", source_type,
           ", mode_num = ", param.mode_num, ", rc = ", param.rc_mode,
           ", enable_periodic_intra = ", param.enable_periodic_intra,
           ", enable_long_term_reference = ", param.enable_long_term_reference, ", padding = ", param.padding);
    for (int32_t i = 0; i < param.mode_num; ++i) {
        KivLog(3, kLogHead, "xTraceStreamInformation", ", SourceType = ", source_type, ", layer = ", i,
               ", width = ", param.encode_width[i], ", height = ", param.encode_height[i],
               ", bitrate = ", param.max_target_bitrate[i], ", maxbitrate = ", param.max_bitrate[i],
               ", fps = ", param.encode_frame_rate[i],
               ", bandwidth_to_smoothsend = ", param.bandwidth_to_smoothsend[i]);
    }
}

void TraceHandedOutStream(int32_t stream, int32_t source_type, uint32_t max_payload_size,
                          uint32_t max_nal_unit_size, const KivEncodeParam& param, const void* controller) {
    KivLogEvery(
        100, 2, kLogHead, "GetEncodeConfiguration()", ", i = ", stream,
        ", encode_height = ", param.encode_height[stream], ", resolution_idx = ", param.resolution_idx[stream],
        ", max_target_bitrate = ", param.max_target_bitrate[stream],
        ", max_bitrate = ", param.max_bitrate[stream], ", nNumVids = ", param.vids[stream].nNumVids,
        ", uProfileLevelIdc = ", param.uProfileLevelIdc[stream], ", m_nMaxPayloadSize = ", max_payload_size,
        ", m_sVideoMaxEncCapability.uMaxNalUnitSize = ", max_nal_unit_size, ",", KivSourceTag(source_type),
        " [this=", controller, "]");
}

}  // namespace torva
