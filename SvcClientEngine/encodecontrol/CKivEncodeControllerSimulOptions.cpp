#include <utility>

#include "CKivEncodeControllerSimul.h"
#include "EncodeControlTrace.h"
#include "ResolutionClass.h"
#include "ResolutionLadder.h"

namespace torva {

namespace {

// The highest rung that the machine encodes at 30 frames per second; 0: none above the lowest.
int32_t RungForMachine(uint32_t macroblocks_per_second) {
    for (int32_t rung = kResolutionLadder.size() - 1; rung > 0; --rung) {
        const auto [width, height, boundary] = kResolutionLadder[rung];
        if (width * height * 30 <= uint64_t{macroblocks_per_second} * 256) return rung;
    }
    return 0;
}

int32_t PerformanceOfMachine(uint32_t macroblocks_per_second) {
    if (macroblocks_per_second < 1801) return 0;
    if (macroblocks_per_second < 7201) return 1;
    if (macroblocks_per_second < 27601) return 2;
    if (macroblocks_per_second < 108001) return 4;
    return macroblocks_per_second < 244801 ? 5 : 7;
}

}  // namespace

KivResult CKivEncodeControllerSimul::SetMaxEncoderCapability(const KivVideoEncCapability* capability) {
    if (!capability) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    m_subscriptions.m_sVideoMaxEncCapability = *capability;
    KivSubscribedStreams streams{.uNumStreams = 1, .stStream = {*capability}};
    return SetSubscribedStreams(&streams);
}

KivResult CKivEncodeControllerSimul::GetMaxEncoderCapability(KivVideoEncCapability* capability) {
    if (!capability) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    if (!m_subscriptions.m_bSubscriptionReady) return ZEL_E_FAIL;
    *capability = m_subscriptions.m_sSubscribedStreams.stStream[0];
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetSubscribedStreams(KivSubscribedStreams* streams) {
    if (!streams) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    const KivResult result = TakeSubscriptions(m_inputs.m_eSourceType, *streams, m_subscriptions);
    if (result == ZEL_S_OK) Regenerate();
    return result;
}

KivResult CKivEncodeControllerSimul::GetSubscribedStreams(KivSubscribedStreams* streams) {
    if (!streams) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    if (!m_subscriptions.m_bSubscriptionReady) return ZEL_E_FAIL;
    *streams = m_subscriptions.m_sSubscribedStreams;
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetMeetingVideoQuality(uint32_t quality) {
    CKoMutexGuardT guard(m_lock);
    const auto cap = static_cast<int32_t>(quality);
    if (std::exchange(m_inputs.m_nMeetingVideoQuality, cap) == cap) return ZEL_S_OK;
    KivLog(2, kLogHead, "SetOption()", ", ENCODECONTROL_MEETING_VIDEO_QUALITY",
           ", SourceType = ", m_inputs.m_eSourceType, ", m_nMeetingVideoQuality = ", cap);
    Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetDynamicPerformance(uint32_t status) {
    CKoMutexGuardT guard(m_lock);
    if (status > 7) {
        KivLog(0, kLogHead, "SetOption()", ", ENCODECONTROL_DYNAMIC_PERFORMANCE",
               ", SourceType = ", m_inputs.m_eSourceType, ", status = ", status);
        return ZEL_E_FAIL;
    }
    m_inputs.m_nPerformanceDynamic = static_cast<int32_t>(status);
    KivLog(2, kLogHead, "SetOption()", ", ENCODECONTROL_DYNAMIC_PERFORMANCE",
           ", SourceType = ", m_inputs.m_eSourceType, ", status = ", status,
           ", m_nPerformanceDynamic = ", status);
    Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::GetPerformanceStatus(uint32_t* status) {
    if (!status) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    *status = static_cast<uint32_t>(m_inputs.m_nPerformanceDynamic);
    KivLog(2, kLogHead, "GetPerformanceStatus", ", SourceType = ", m_inputs.m_eSourceType,
           ", status = ", *status, ", m_nPerformanceDynamic = ", m_inputs.m_nPerformanceDynamic);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetDPCEncoderCapability(const KivVideoEncCapability* capability) {
    if (!capability) {
        KivLog(0, "KivEncodeControl", ":", __LINE__, " Assert failed: ", "nullptr != pEncCapability");
        ko_assertion_report();
        return ZEL_E_INVALIDARG;
    }
    CKoMutexGuardT guard(m_lock);
    if (const int32_t rung = RungForMachine(capability->uMaxMBPS)) m_inputs.m_iDPCMaxResIdx = rung;
    m_inputs.m_nPerformanceDynamic = PerformanceOfMachine(capability->uMaxMBPS);
    KivLog(2, kLogHead, "SetOption()", ", ENCODECONTROL_DPC_VIDEO_QUALITY",
           ", SourceType = ", m_inputs.m_eSourceType, ", m_iDPCMaxResIdx= ", m_inputs.m_iDPCMaxResIdx);
    Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetEncodeMaxPayloadSize(uint32_t size) {
    CKoMutexGuardT guard(m_lock);
    if (std::exchange(m_nMaxPayloadSize, size) == size) return ZEL_S_OK;
    KivLog(2, kLogHead, "SetEncodeMaxPayloadSize()", ", SourceType = ", m_inputs.m_eSourceType,
           ", iMaxPayloadSize = ", size);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetOption(int32_t enablePeriodicIdr, uint32_t idrInterval) {
    CKoMutexGuardT guard(m_lock);
    KivEncodeParam& param = m_decision.m_CKivEncodeParam;
    const uint8_t enable = enablePeriodicIdr != 0;
    if (enable == param.enable_periodic_intra && idrInterval == param.idr_interval) return ZEL_S_OK;
    param.enable_periodic_intra = enable;
    param.idr_interval = idrInterval;
    RegenerateStreams();
    KivLog(2, kLogHead, "SetOption()", ", ENCODECONTROL_PERIOD_IDR", ", SourceType = ", m_inputs.m_eSourceType,
           ", enable_periodic_IDR = ", enable, ", idr_interval = ", idrInterval);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetDisable90P(bool disable) {
    CKoMutexGuardT guard(m_lock);
    if (std::exchange(m_inputs.m_bDisable90P, disable) == disable) return ZEL_S_OK;
    KivLog(2, kLogHead, "SetOption()", ", ENCODECONTROL_DISABLE_90P", disable);
    Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::Enable1080p(bool enable) {
    CKoMutexGuardT guard(m_lock);
    if (std::exchange(m_inputs.m_bEnable1080p, enable) == enable) return ZEL_S_OK;
    KivLog(2, "CKivEncodeControllerSimul::Enable1080p, m_bEnable1080p = ", enable);
    // Cameras follow with the next capture format.
    const int32_t source_type = m_inputs.m_eSourceType;
    if (source_type == KIV_SOURCE_SHARE || source_type == KIV_SOURCE_SHARE_HIGH_FPS) RegenerateStreams();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::Enable4Kp(bool enable) {
    CKoMutexGuardT guard(m_lock);
    if (std::exchange(m_inputs.m_bEnable4Kp, enable) == enable) return ZEL_S_OK;
    KivLog(2, "CKivEncodeControllerSimul::Enable4Kp, m_bEnable4Kp = ", enable);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetHigherBRforVideo(bool higher) {
    CKoMutexGuardT guard(m_lock);
    m_inputs.m_bHigherBRforVideo = higher;
    const ClassBitrates& boundaries = GetBoundaryForSubscr(higher);
    KivLog(2, "CKivEncodeControllerSimul::SetHigherBRforVideo end, m_nBoundaryForResolution180p=",
           kResolutionLadder[1].boundary, " m_nBoundaryForResolution360p=", kResolutionLadder[3].boundary,
           " m_nMaxBitRateForSubscr180p=", boundaries[1] - 1,
           " m_nMaxBitRateForSubscr360p=", boundaries[2] - 1);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::EnableHighFidelityHfps(bool enable) {
    CKoMutexGuardT guard(m_lock);
    if (std::exchange(m_inputs.m_bEnableHighFidelityHfps, enable) == enable) return ZEL_S_OK;
    KivLog(2, "CKivEncodeControllerSimul::EnableHighFidelityHfps, EnableHighFidelityHfps = ", enable);
    return ZEL_S_OK;
}

// Point-to-point calls are encoded like all others.
KivResult CKivEncodeControllerSimul::SetP2Pmode(bool on) {
    CKoMutexGuardT guard(m_lock);
    const int32_t source_type = m_inputs.m_eSourceType;
    if (source_type == KIV_SOURCE_SVS || source_type == KIV_SOURCE_SHARE) return ZEL_E_INVALIDARG;
    KivLog(2, kLogHead, "SetP2Pmode ", on);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::UpdateAV1Stat(bool bWillSendAV1) {
    CKoMutexGuardT guard(m_lock);
    if (bWillSendAV1 == m_inputs.m_bWillSendAV1 && !m_inputs.m_bAV1InsufficientBandwidth) return ZEL_S_OK;
    m_inputs.m_bWillSendAV1 = bWillSendAV1;
    RegenerateStreams();
    KivLog(2, "CKivEncodeControllerSimul::UpdateAV1Stat, m_bWillSendAV1 = ", bWillSendAV1);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::GetAV1RGBEncoding(bool* enabled) {
    if (!enabled) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    *enabled = m_decision.share.m_bEnableAV1RGB;
    KivLog(2, "CKivEncodeControllerSimul::GetAV1RGBEncoding, bEnable = ", *enabled);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetAV1InsufficientBandwidth(bool insufficient) {
    CKoMutexGuardT guard(m_lock);
    m_inputs.m_bAV1InsufficientBandwidth = insufficient;
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::GetAV1InsufficientBandwidth(bool* insufficient) {
    if (!insufficient) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    *insufficient = m_inputs.m_bAV1InsufficientBandwidth;
    return ZEL_S_OK;
}

}  // namespace torva
