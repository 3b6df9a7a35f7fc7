#include "CameraStreams.h"

#include <algorithm>

#include "BitrateAllocation.h"
#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeDecision.h"
#include "EncodeLimits.h"
#include "Subscriptions.h"

namespace torva {

namespace {

// Why the largest stream is smaller than subscribed.
uint32_t FindLimitReason(uint32_t encoded, const ControlInputs& inputs, const Subscriptions& subscriptions) {
    constexpr uint32_t kClassMacroblocks[] = {60, 240, 920, 2040, 3600, 8160, 14400, 34560};
    const int32_t subscribed = subscriptions.Classes().back().requested;
    const auto held_by = [&](int32_t cap) {
        return subscribed > cap && encoded == kClassMacroblocks[std::clamp(cap, 0, 7)];
    };
    if (held_by(inputs.m_nPerformanceDynamic)) return 3;
    if (held_by(inputs.m_nMeetingVideoQuality)) return 1;
    if (held_by(inputs.m_eCaptureVideoType)) return 2;
    uint64_t wanted = 0;
    for (const KivVideoEncCapability& stream : subscriptions.Streams()) wanted += stream.uMaxBitRate;
    return inputs.m_nUplinkBandwidth < wanted ? 4 : 5;
}

}  // namespace

void GenerateCameraStreams(KivCodecType codec, const KivVideoEncCapability& most, PictureChoice choose_picture,
                           const ControlInputs& inputs, Subscriptions& subscriptions,
                           EncodeDecision& decision) {
    const BitrateAllocation allocation =
        xAllocateSubscriptionBitrates(codec == KIV_CODEC_AV1, inputs, subscriptions);
    KivEncodeParam& param = decision.m_CKivEncodeParam;
    int32_t n = 0;
    uint32_t total = 0;
    for (int32_t c = 0; c <= kTopClass; ++c) {
        KivVideoEncCapability demand = most;
        KivStreamVids vids{};
        bool served = false;
        for (size_t k = 0; k < subscriptions.Streams().size(); ++k) {
            SubscriptionClass& subscription = subscriptions.m_aSubscrClass[k];
            if (subscription.actual != c) continue;
            served = true;
            subscription.stream = n;
            MergeLimits(demand, subscriptions.Streams()[k]);
            subscriptions.m_mapVidToClass.AppendTo(vids, subscription.requested);
        }
        if (!served) continue;
        demand.uMaxBitRate = allocation.m_nSubscrpBitrates[c];
        param.codec_array[n] = codec;
        param.mode_idx[n] = c;
        param.stream_index[n] = n;
        param.vids[n] = vids;
        param.bandwidth_to_smoothsend[n] = allocation.m_nMaxBitrateOfClass[c];
        choose_picture(n, demand, inputs, subscriptions, decision);
        total += demand.uMaxBitRate;
        ++n;
    }
    FinishCameraStreams(n, total, inputs, decision);
}

void FinishCameraStreams(int32_t count, uint32_t total_bitrate, const ControlInputs& inputs,
                         EncodeDecision& decision) {
    KivEncodeParam& param = decision.m_CKivEncodeParam;
    param.mode_num = param.stream_count = count;
    // Encoders rely on the order of sizes, which a class does not always keep to.
    for (int32_t i = count - 1; i > 0; --i) {
        decision.SetSize(i - 1, std::min(param.encode_width[i - 1], param.encode_width[i]),
                         std::min(param.encode_height[i - 1], param.encode_height[i]));
    }
    const float part =
        static_cast<float>(inputs.m_nUplinkBandwidth) / static_cast<float>(std::max(total_bitrate, 1u));
    for (int32_t i = 0; i < count; ++i) {
        uint32_t& sending_rate = param.bandwidth_to_smoothsend[i];
        sending_rate = std::min(sending_rate, ToBitrate(part * static_cast<float>(param.max_bitrate[i])));
        decision.m_iAnchorSendingRate[i] = static_cast<int32_t>(sending_rate);
    }
    for (int32_t i = count; i < kMaxEncodeStreams; ++i) {
        param.bandwidth_to_smoothsend[i] = param.resolution_idx[i] = 0;
        decision.m_iAnchorBitrate[i] = decision.m_iAnchorSendingRate[i] = 0;
    }
}

void xFitToSourceAspect(int32_t first, int32_t last, const ControlInputs& inputs, EncodeDecision& decision) {
    const KivEncodeParam& param = decision.m_CKivEncodeParam;
    // In whole numbers, so that a stream as wide as the source is as high, too.
    const auto [shorter, longer] =
        std::minmax({uint64_t{inputs.m_nSourceOriginWidth}, uint64_t{inputs.m_nSourceOriginHeight}});
    const bool height_yields = param.encode_height[last] * longer / shorter > param.encode_width[last];
    for (int32_t i = first; i <= last; ++i) {
        const uint32_t width = param.encode_width[i];
        const uint32_t height = param.encode_height[i];
        if (height_yields) {
            decision.SetSize(i, width, EvenSide(static_cast<uint32_t>(width * shorter / longer)));
        } else {
            decision.SetSize(i, EvenSide(static_cast<uint32_t>(height * longer / shorter)), height);
        }
    }
}

void MeasureResolutionLimit(const ControlInputs& inputs, const Subscriptions& subscriptions,
                            EncodeDecision& decision) {
    const KivEncodeParam& param = decision.m_CKivEncodeParam;
    const int32_t top = param.mode_num - 1;
    const auto encoded =
        static_cast<uint32_t>(FrameSizeInMacroblocks(param.encode_width[top], param.encode_height[top]));
    const uint32_t subscribed = subscriptions.m_nMaxSubscribedFS;
    decision.limit = {.max_subscribed = subscribed,
                      .encoded = encoded,
                      .reason = encoded >= subscribed ? 0 : FindLimitReason(encoded, inputs, subscriptions)};
}

}  // namespace torva
