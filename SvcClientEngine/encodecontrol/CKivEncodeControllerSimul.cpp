#include "CKivEncodeControllerSimul.h"

#include <cstring>
#include <utility>

#include "AV1Streams.h"
#include "EncodeControlTrace.h"
#include "EncodeLimits.h"
#include "H264Streams.h"
#include "KivCatchNoMemory.h"
#include "KivEncodedOutput.h"
#include "ShareStreams.h"

namespace torva {

namespace {

// Receivers must not lose size by the change of codec.
bool WillSendAV1ForVideo(const KivVideoEncCapability& subscription) {
    if (subscription.uMaxWidth * subscription.uMaxHeight > subscription.maxPicSize) {
        KivLog(2, kLogHead, "WillSendAV1ForVideo H264 capability is larger than AV1");
        return false;
    }
    return subscription.maxPicSize != 0;
}

}  // namespace

IKivEncodeController* CreateEncodeController(KivEncodeControllerType type) {
    KivLog(2, "[Encode Control] CreateEncodeController, type = ", type);
    if (type != KIV_ENCODE_CONTROLLER_SIMULCAST) return nullptr;
    return KivCatchNoMemory<IKivEncodeController*>(
        nullptr, [] { return KivPtr(new CKivEncodeControllerSimul).Detach(); });
}

CKivEncodeControllerSimul::CKivEncodeControllerSimul() {
    KivLogThis(2, kLogHead, "Init(), Init success! m_eSourceType=", m_inputs.m_eSourceType);
}

void CKivEncodeControllerSimul::Regenerate() {
    m_inputs.toggles = ReadToggles();
    if (m_inputs.m_eSourceType != KIV_SOURCE_SHARE) ValidateSubscription(m_inputs, m_subscriptions);
    Generate();
}

void CKivEncodeControllerSimul::RegenerateStreams() {
    m_inputs.toggles = ReadToggles();
    Generate();
}

void CKivEncodeControllerSimul::Generate() {
    if (m_inputs.m_eSourceType == KIV_SOURCE_SHARE) {
        xGenerateEncodeParamForDS();
    } else {
        xUpdateEncoderParam();
    }
}

FeatureToggles CKivEncodeControllerSimul::ReadToggles() const {
    const auto is_on = [&](zelStore::ZelFeatureToggleID id) { return bool(m_config.GetFeatureToggle(id)); };
    return {
        .av1_main_video = is_on(zelStore::EnableAV1MainVideo),
        .av1_video_simulcast = is_on(zelStore::EnableAV1VideoSimul),
        .capture_4k_30fps = is_on(zelStore::Enable4K30FPS),
        .stream_540p = is_on(zelStore::Simul5th) || is_on(zelStore::Simul6th),
    };
}

void CKivEncodeControllerSimul::xUpdateEncoderParam() {
    const FeatureToggles& toggles = m_inputs.toggles;
    const size_t subscribed = m_subscriptions.Streams().size();
    const bool all_take_av1 = toggles.av1_main_video && m_inputs.m_eSourceType == KIV_SOURCE_VIDEO &&
                              subscribed != 0 && subscribed == m_subscriptions.m_nNumberOfAV1Streams;
    const bool bEnableAV1MainVideo = all_take_av1 && subscribed == 1;
    const bool bEnableAV1VideoSimul = all_take_av1 && toggles.av1_video_simulcast;

    auto generate = xGenerateEncodeParam;
    if (m_inputs.m_bWillSendAV1 && (bEnableAV1MainVideo || bEnableAV1VideoSimul)) {
        const bool bWillSendAV1ForVideo = WillSendAV1ForVideo(m_subscriptions.Streams().front());
        KivLog(2, kLogHead, "xUpdateEncoderParam bEnableAV1MainVideo=", bEnableAV1MainVideo,
               "m_bWillSendAV1=", m_inputs.m_bWillSendAV1, "bWillSendAV1ForVideo=", bWillSendAV1ForVideo,
               "bEnableAV1VideoSimul=", bEnableAV1VideoSimul);
        if (bWillSendAV1ForVideo) {
            generate =
                bEnableAV1VideoSimul ? GenerateEncodeParamAV1VideoSimul : GenerateEncodeParamAV1MainVideo;
        }
    }
    generate(m_inputs, m_subscriptions, m_decision);

    xNotifyPerformanceStatus();
    HandOutRecord();
    xNotifyCaptureFormatChange();
}

void CKivEncodeControllerSimul::xGenerateEncodeParamForDS() {
    const KivVideoEncCapability& subscription = m_subscriptions.SavedScrForDS;
    auto generate = xGenerateEncodeParamForDSLegacy;
    if (m_inputs.share.m_bEnableNewEncodeControlForNormalSharing) {
        const bool av1 = m_inputs.m_bWillSendAV1 && subscription.maxPicSize != 0;
        generate = av1 ? xGenerateShareParamAV1ForDS : xGenerateShareParamH264ForDS;
    }
    KivStreamVids& vids = m_decision.m_CKivEncodeParam.vids[0] = {};
    const KivSubscribedStreams& taken = m_subscriptions.taken;
    for (const KivVideoEncCapability& stream : std::span(taken.stStream, taken.uNumStreams))
        AddReceivers(vids, {stream.aVids, stream.uNumVids});
    generate(m_inputs, subscription, m_decision);
    TraceShareDecision(m_inputs, subscription, m_decision);
    HandOutRecord();
}

void CKivEncodeControllerSimul::HandOutRecord() {
    for (int32_t i = 0; i < m_decision.m_CKivEncodeParam.mode_num; ++i) {
        if (m_aScaleFactors[i] != 0) m_decision.ScaleBitrate(i, m_aScaleFactors[i]);
    }
    if (m_pEncodeControllerSink) m_pEncodeControllerSink->OnEncodeParamModified();
}

void CKivEncodeControllerSimul::xNotifyPerformanceStatus() {
    if (!m_pEncodeControllerSink || m_decision.m_CKivEncodeParam.mode_num == 0) return;
    const ResolutionLimit limit = m_decision.limit;
    m_pEncodeControllerSink->NotifyEncodeResolutionLimit(limit.max_subscribed, limit.encoded, limit.reason);
}

KivResult CKivEncodeControllerSimul::SetEncodeControllerSink(IKivEncodeControllerSink* sink) {
    CKoMutexGuardT guard(m_lock);
    m_pEncodeControllerSink = sink;
    KivLog(2, kLogHead, "SetEncodeControllerSink()", ", SourceType = ", m_inputs.m_eSourceType,
           ", m_pEncodeControllerSink = ", static_cast<const void*>(sink));
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::GetEncodeConfiguration(KivEncodeParam* param) {
    if (!param) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    const uint32_t max_nal_unit_size = m_subscriptions.m_sVideoMaxEncCapability.uMaxNalUnitSize;
    *param = m_decision.m_CKivEncodeParam;
    param->max_nalu_size = Stricter(m_nMaxPayloadSize, max_nal_unit_size);
    for (int32_t i = 0; i < param->mode_num; ++i) {
        TraceHandedOutStream(i, m_inputs.m_eSourceType, m_nMaxPayloadSize, max_nal_unit_size, *param, this);
    }
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::GetEncoderStatistics(KivEncoderStatistics* statistics) {
    if (!statistics) return ZEL_E_INVALIDARG;
    static_assert(sizeof(m_decision.m_aStreamRungs) == sizeof(statistics->owner));
    static_assert(sizeof(m_inputs.m_aModelLowLimitBitrate) == sizeof(statistics->layers));
    CKoMutexGuardT guard(m_lock);
    std::memcpy(statistics->owner, &m_decision.m_aStreamRungs, sizeof(statistics->owner));
    std::memcpy(statistics->layers, &m_inputs.m_aModelLowLimitBitrate, sizeof(statistics->layers));
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetEncoderStatistics(const KivEncoderStatistics* statistics) {
    if (!statistics) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    std::memcpy(&m_inputs.m_aModelLowLimitBitrate, statistics->layers, sizeof(statistics->layers));
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::InitZelConfig(uint32_t callId, uint32_t sessionType, uint32_t dir) {
    KivLogThis(2, "torva::CKivEncodeControllerSimul::InitZelConfig", ", ", "callId", "=", callId, ", ",
               "sessionType", "=", sessionType, ", ", "dir", "=", dir);
    const auto session = static_cast<zel::ZelSessionType>(sessionType);
    if (m_config.InitZelConfig(callId, session) != 0) return ZEL_E_FAIL;
    if (session == zel::ZelSessionVS) {
        CKoMutexGuardT guard(m_lock);
        const bool enable = m_config.GetFeatureToggle(zelStore::EnableNewEncodeControlForNormalSharing) ||
                            m_config.GetFeatureToggle(zelStore::Sharing5KOnDesktop);
        bool& enabled = m_inputs.share.m_bEnableNewEncodeControlForNormalSharing;
        if (std::exchange(enabled, enable) != enable) RegenerateStreams();
        KivLog(2, "CKivEncodeControllerSimul , EnableNewEncodeControlForNormalSharing = ", enable);
    } else if (session == zel::ZelSessionV) {
        // Without the lock: a value that is already set is called back from here.
        m_config.SubscribeConfig(
            "Enable3DCaptureMode",
            [this](const zelStore::ZelConfigEvent& event) { VIDEO_CONFIG_Enable3DCaptureMode(event); },
            zelStore::ZelConfigHelper::kOwnGroup, nullptr, true);
    }
    return ZEL_S_OK;
}

void CKivEncodeControllerSimul::VIDEO_CONFIG_Enable3DCaptureMode(const zelStore::ZelConfigEvent& event) {
    const bool enable = event.value.ToUint64() != 0;
    CKoMutexGuardT guard(m_lock);
    if (enable != m_inputs.m_bEnable3DCapture) {
        m_inputs.m_bEnable3DCapture = enable;
        Regenerate();
    }
    KivLog(2, "CKivEncodeControllerSimul::VIDEO_CONFIG_Enable3DCaptureMode , m_bEnable3DCapture = ", enable);
}

}  // namespace torva
