#include <algorithm>
#include <span>

#include "CKivEncodeControllerSimul.h"
#include "EncodeControlTrace.h"
#include "EncodeLimits.h"
#include "KivUplinkStat.h"
#include "ResolutionClass.h"

namespace torva {

namespace {

// Small changes are left out, but not the one by which the uplink grows past what is being sent.
bool IsWorthRegenerating(uint32_t old_bandwidth, const KivUplinkStat& statistics, uint32_t step) {
    const uint32_t bandwidth = statistics.bandwidth;
    const uint64_t sent = uint64_t{statistics.byte_rate} * 8;
    const uint32_t change = std::max(bandwidth, old_bandwidth) - std::min(bandwidth, old_bandwidth);
    return change >= step || (old_bandwidth < sent && sent <= bandwidth);
}

struct SubscribedBitrates {
    uint32_t max_bitrate;  // what is sent at most
    uint32_t subscribed;   // what would be, if bandwidth did not matter
};

// Of the subscriptions that reach the constraint, one stream serves all.
SubscribedBitrates SumSubscribedBitrates(const ControlInputs& inputs, const Subscriptions& subscriptions) {
    const int32_t constraint = xGetConstraint(inputs, subscriptions);
    const int32_t lowest = xGetMinAllowedConstraint(inputs);
    const ClassBitrates& boundaries = GetBoundaryForSubscr(inputs.m_bHigherBRforVideo);
    const uint32_t of_constraint = std::max(boundaries[constraint], boundaries[lowest]);
    uint64_t max_bitrate = 0;
    uint64_t subscribed = 0;
    for (size_t i = 0; i < subscriptions.Streams().size(); ++i) {
        const uint32_t uMaxBitRate = subscriptions.Streams()[i].uMaxBitRate;
        const auto [requested, actual, stream] = subscriptions.Classes()[i];
        const bool reaches = requested >= constraint;
        max_bitrate += std::min(boundaries[actual], uMaxBitRate);
        subscribed += reaches ? std::min(of_constraint, uMaxBitRate) : uMaxBitRate;
        if (reaches) {
            KivLog(4, kLogHead, "GetMinMaxLevelBitrate() eConstraint NOT added, i=", i,
                   ", m_nBoundaryForSubscr[eConstraint]=", boundaries[constraint],
                   ", m_sSubscribedStreams.stStream[i].uMaxBitRate=", uMaxBitRate,
                   ", eConstraint = ", constraint, ", minAllowedConstraint = ", lowest,
                   ", subscription = ", requested);
            break;
        }
        KivLog(4, kLogHead, "GetMinMaxLevelBitrate() eConstraint added, i=", i,
               ", m_sSubscribedStreams.stStream[i].uMaxBitRate=", uMaxBitRate, ", eConstraint = ", constraint,
               ", subscription = ", requested);
    }
    return {static_cast<uint32_t>(std::min<uint64_t>(max_bitrate, UINT32_MAX)),
            static_cast<uint32_t>(std::min<uint64_t>(subscribed, UINT32_MAX))};
}

}  // namespace

KivResult CKivEncodeControllerSimul::UpdateUpLinkStat(const KivUplinkStat* statistics, uint32_t) {
    if (!statistics) return ZEL_E_INVALIDARG;
    if (statistics->bandwidth == 0) return ZEL_S_OK;
    CKoMutexGuardT guard(m_lock);
    uint32_t& bandwidth = m_inputs.m_nUplinkBandwidth;
    const uint32_t step = std::clamp(bandwidth / 8, 20000u, 150000u);
    if (!IsWorthRegenerating(bandwidth, *statistics, step)) return ZEL_S_OK;
    m_inputs.m_bUplinkFell = statistics->bandwidth < bandwidth;
    bandwidth = statistics->bandwidth;
    KivLog(2, kLogHead, "UpdateUpLinkStat", ", m_nUplinkbandwidth = ", bandwidth, ", uBwMinStepsize = ", step,
           ",", KivSourceTag(m_inputs.m_eSourceType));
    RegenerateStreams();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::UpdateLinksStat(uint32_t streamIndex, uint32_t vidCount,
                                                     const uint8_t* vids, uint32_t downlinkBandwidth) {
    if (streamIndex >= kMaxSubscribedStreams || !vids || (vidCount == 0 && streamIndex != 0))
        return ZEL_E_INVALIDARG;
    if (downlinkBandwidth == 0) return ZEL_S_OK;
    CKoMutexGuardT guard(m_lock);
    if (vidCount == 0) {
        const auto classes = m_subscriptions.Classes();
        const auto served = std::ranges::find(classes, 0, &SubscriptionClass::stream);
        if (served != classes.end()) {
            m_subscriptions.ReportDownlink(served->requested, downlinkBandwidth);
            KivLog(2, kLogHead, "UpdateLinksStat", ", No vid info, subscription = ", served->requested,
                   ", m_nDownlinkBandwidth = ", downlinkBandwidth);
        }
        RegenerateStreams();
        return ZEL_S_OK;
    }
    bool changed = false;
    for (const uint8_t vid : std::span(vids, vidCount)) {
        const int32_t c = m_subscriptions.m_mapVidToClass.ClassOf(vid);
        if (!m_subscriptions.ReportDownlink(c, downlinkBandwidth)) continue;
        changed = true;
        KivLog(2, kLogHead, "UpdateLinksStat", ", Reported subscription = ", c, ", m_nDownlinkBandwidth[", c,
               "]", downlinkBandwidth);
    }
    if (changed) RegenerateStreams();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::GetMinMaxLevelBitrate(uint32_t* dwMinBitrate, uint32_t* dwMaxBitrate,
                                                           uint32_t* dwMaxSubscribeBitrate) {
    if (!dwMinBitrate || !dwMaxBitrate || !dwMaxSubscribeBitrate) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    const int32_t source_type = m_inputs.m_eSourceType;
    const auto trace = [&](const char* kind) {
        KivLog(2, kLogHead, "GetMinMaxLevelBitrate()", kind, ", dwMinBitrate = ", *dwMinBitrate,
               ", dwMaxBitrate = ", *dwMaxBitrate, ", dwMaxSubscribeBitrate = ", *dwMaxSubscribeBitrate);
    };
    *dwMinBitrate = source_type == KIV_SOURCE_VIDEO || source_type == KIV_SOURCE_AVATAR ? 40000 : 64000;
    if (source_type == KIV_SOURCE_SHARE) {
        *dwMaxBitrate = *dwMaxSubscribeBitrate = m_decision.share.m_nShareMaxBitrate;
        trace(" for DS");
        return ZEL_S_OK;
    }
    if (source_type == KIV_SOURCE_AVATAR) {
        if (*dwMaxBitrate <= *dwMinBitrate) *dwMaxBitrate = 128000;
        *dwMaxSubscribeBitrate = *dwMaxBitrate;
        trace(" for Avatar Video");
        return ZEL_S_OK;
    }
    const auto [max_bitrate, subscribed] = SumSubscribedBitrates(m_inputs, m_subscriptions);
    *dwMaxBitrate = max_bitrate;
    *dwMaxSubscribeBitrate = subscribed;
    if (std::min(max_bitrate, subscribed) < *dwMinBitrate) {
        trace(" dwMaxBitrate or dwMaxSubscribeBitrate is too small");
        *dwMaxBitrate = *dwMaxSubscribeBitrate = *dwMinBitrate;
    }
    KivLog(2, kLogHead, "GetMinMaxLevelBitrate()", ", dwMinBitrate = ", *dwMinBitrate,
           ", dwMaxBitrate = ", *dwMaxBitrate, ", dwMaxSubscribeBitrate = ", *dwMaxSubscribeBitrate,
           ", eConstraint = ", xGetConstraint(m_inputs, m_subscriptions),
           ", minAllowedConstraint = ", xGetMinAllowedConstraint(m_inputs),
           ", uNumStreams = ", m_subscriptions.Streams().size());
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetBitrateScaleFactor(int32_t iDid, uint32_t iFactor) {
    if (iDid < 0 || iDid >= kMaxEncodeStreams || iFactor > 7) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    m_aScaleFactors[iDid] = iFactor;
    const float scale = m_decision.ScaleBitrate(iDid, iFactor);
    const KivEncodeParam& param = m_decision.m_CKivEncodeParam;
    KivLog(2, "CKivEncodeControllerSimul::SetBitrateScaleFactor, iDid=", iDid, ", iFactor=", iFactor,
           ", m_fScaleDownFactor=", scale, ", max_target_bitrate=", param.max_target_bitrate[iDid],
           ", m_iAnchorBitrate=", m_decision.m_iAnchorBitrate[iDid],
           ", bandwidth_to_smoothsend=", param.bandwidth_to_smoothsend[iDid],
           ", m_iAnchorSendingRate=", m_decision.m_iAnchorSendingRate[iDid]);
    HandOutRecord();
    return ZEL_S_OK;
}

}  // namespace torva
