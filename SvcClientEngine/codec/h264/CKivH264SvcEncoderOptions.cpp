#include "CKivH264SvcEncoder.h"
#include "KivOptionValue.h"
#include "KivSetOverlapPosition.h"

namespace torva {
namespace {

template <class T>
bool Replace(T& old, T value) {
    return std::exchange(old, value) != value;
}

}  // namespace

KivResult CKivH264SvcEncoder::SetOption(uint32_t option, const void* value) {
    if (option == 7 || option == 8) return ZEL_S_OK;  // hosts still send them
    Guard guard(m_EncoderLock);
    if (!value) return ~0u;
    switch (option) {
        case ENCODER_CONFIG_REALTIME_APP:
            m_Options.m_dwAppType = As<uint32_t>(value);
            KivLog(2, "CKivH264SvcEncoder::SetOption, ENCODER_CONFIG_REALTIME_APP m_dwAppType=",
                   m_Options.m_dwAppType, ",", m_Speaker);
            break;
        case ENCODER_CONFIG_SOURCE_INFO:
            SetSourceInfo(As<KivSourceInfo>(value));
            break;
        case ENCODER_CONFIG_DELIVERY_FLAG:
            if (m_pEncoder) {
                const CodecDropNotice notice{As<uint8_t>(value) != 0, 0, 0};
                m_pEncoder->SetParam(ENCODER_OPTION_DATA_DROPPED, &notice);
            }
            break;
        case ENCODER_CONFIG_ENTROPY_MODE:
            if (!Replace(m_Options.entropy_mode, As<uint8_t>(value))) break;
            m_bReinitPending = true;
            KivLog(2, "CKivH264SvcEncoder::SetOption ENCODER_CONFIG_ENTROPY_MODE iOption=", option,
                   ",value=", m_Options.entropy_mode, ",", m_Speaker);
            break;
        case ENCDOER_CONFIG_SIMULCAST_AVC:
            if (!Replace(m_Options.m_bSimulcastAVC, As<uint8_t>(value) != 0)) break;
            m_bReinitPending = true;
            KivLog(2, "CKivH264SvcEncoder::SetOption ENCDOER_CONFIG_SIMULCAST_AVC iOption=", option,
                   ",m_bSimulcastAVC=", m_Options.m_bSimulcastAVC, ",", m_Speaker);
            break;
        case ENCODER_CONFIG_AS_STRATEGY: {
            const int32_t old = m_Options.as_strategy;
            if (!Replace(m_Options.as_strategy, As<int32_t>(value))) break;
            m_bReinitPending = true;
            KivLog(2, "CKivH264SvcEncoder::SetOption ENCODER_CONFIG_AS_STRATEGY,old=", old,
                   ",new=", m_Options.as_strategy, ",", m_Speaker);
            break;
        }
        case ENCDOER_CONFIG_TEMPORAL_LAYER_NUM:
            if (!Replace(m_Options.m_uTemporalLayerNum, As<uint32_t>(value))) break;
            m_bReinitPending = true;
            KivLog(2, "CKivH264SvcEncoder::SetOption ENCDOER_CONFIG_TEMPORAL_LAYER_NUM,m_uTemporalLayerNum=",
                   m_Options.m_uTemporalLayerNum, ",", m_Speaker);
            break;
        case ENCDOER_CONFIG_MULTI_THREAD:
            if (!Replace(m_Options.m_iMultipleThreadIdc, As<uint16_t>(value))) break;
            m_bReinitPending = true;
            KivLog(2, "CKivH264SvcEncoder::SetOption ENCDOER_CONFIG_MULTI_THREAD,m_iMultipleThreadIdc=",
                   m_Options.m_iMultipleThreadIdc, ",", m_Speaker);
            break;
        case ENCODER_CONFIG_VIDEO_STRATEGY:
            SetVideoStrategy(As<KivVideoStrategy>(value));
            break;
        case ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT:
            m_Options.adaptive_frame_rate = As<uint8_t>(value) != 0;
            m_bReinitPending = true;
            KivLog(2, "CKivH264SvcEncoder::SetOption ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT iOption=",
                   option, ",value=", m_Options.adaptive_frame_rate, ",", m_Speaker);
            break;
        case ENCODER_CONFIG_OVERLAP_POS:
            return SetOverlapPosition(As<KivOverlapPosition>(value));
        case ENCODER_CONFIG_IMMERSIVE_SWITCH:
            m_Translator.SetImmersiveSwitch(As<uint32_t>(value) != 0);  // for the codec to come
            if (!m_pEncoder) return ZEL_E_FAIL;
            m_pEncoder->SetParam(ENCODER_OPTION_IMMERSIVE_SWITCH, value);
            break;
        case ENCODER_CONFIG_SEI_RECT_INFO:
            SetRectInfo(As<CodecImmersiveRecord>(value));
            break;
        case ENCODER_CONFIG_IDENTITY:
            m_Identity.SetIdentity(As<uint64_t>(value));
            break;
        case ENCODER_CONFIG_SEI_META_INFO:
            SetRegions(As<CodecROIRecord>(value));
            break;
        case ENCODER_CONFIG_DOWNSAMPLING:
            m_Options.downsampling = As<uint8_t>(value) != 0;
            break;
        case ENCODER_CONFIG_DISABLE_QSTAR:
            m_Options.m_bDisableQStar = As<uint8_t>(value) != 0;
            m_bReinitPending = true;
            KivLog(2, "CKivH264SvcEncoder::SetOption ENCODER_CONFIG_DISABLE_QSTAR, m_bDisableQStar=",
                   m_Options.m_bDisableQStar, ",", m_Speaker);
            break;
        default:
            break;
    }
    return ZEL_S_OK;
}

// Shared screens are coded by a codec of their own kind: entering or leaving them makes a new one.
void CKivH264SvcEncoder::SetSourceInfo(const KivSourceInfo& info) {
    const int32_t old_type = std::exchange(m_Options.m_SourceInfo, info).nType;
    m_bSharing = info.nType == KIV_SOURCE_SHARE;
    if (m_bSharing) {
        m_Output.data_drop_sink = this;
        m_Translator.LeaveSvcKind();
    }
    if (old_type != info.nType && (m_bSharing || old_type == KIV_SOURCE_SHARE)) {
        m_pEncoder.reset();
        m_bReinitPending = true;
        KivLogEvery(10, 2, "CKivH264SvcEncoder::SetOption recreate encoder due to source type change. nType=",
                    info.nType, KivThis{this});
    }
    KivLogEvery(10, 2,
                "CKivH264SvcEncoder::SetOption ENCODER_CONFIG_SOURCE_INFO iOption=", ENCODER_CONFIG_SOURCE_INFO,
                ",Source nType=", info.nType, KivThis{this});
}

void CKivH264SvcEncoder::SetVideoStrategy(const KivVideoStrategy& strategy) {
    if (!SetStrategy(m_VideoStrategies, strategy)) return;
    KivLog(2, "CKivH264SvcEncoder::SetOption ENCODER_CONFIG_VIDEO_STRATEGY,id=", strategy.id,
           ",value=", strategy.value, ",", m_Speaker);
    KivLog(2, "CKivH264SvcEncoder::SetOption Adaptive Resolution Enabled = ", WantsAdaptiveResolution(), ",",
           m_Speaker);
    m_bReinitPending = true;
}

bool CKivH264SvcEncoder::WantsAdaptiveResolution() const {
    return !m_Options.m_bDisableQStar &&
           std::any_of(m_VideoStrategies.begin(), m_VideoStrategies.end(), [](const auto& pair) {
               return pair.id == KIV_STRATEGY_ADAPTIVE_RESOLUTION && pair.value != 0;
           });
}

KivResult CKivH264SvcEncoder::SetOverlapPosition(const KivOverlapPosition& value) {
    if (!m_pEncoder) return ZEL_E_FAIL;
    const int32_t result = KivSetOverlapPosition(*m_pEncoder, value);
    KivLogThis(3, "CKivH264SvcEncoder::SetOption x=", value.x, " y=", value.y, " w=", value.width,
               " h=", value.height, " shareW=", value.share_width, " shareH=", value.share_height,
               " m_pEncoder= ", static_cast<const void*>(m_pEncoder.get()), " res=", result);
    return result == 0 ? ZEL_S_OK : ZEL_E_FAIL;
}

// Waits for the next picture: the first one makes the codec.
void CKivH264SvcEncoder::SetRectInfo(const CodecImmersiveRecord& value) {
    if (value.mask && !value.mask->data && value.mask->length != 0) return;
    auto& [kind, position, mask, mask_data] = m_PendingRect;
    kind = value.kind;
    position = {};
    mask = {};
    if (!value.position || !value.mask) return;
    mask_data.assign(value.mask->data, value.mask->data + value.mask->length);
    position = *value.position;
    mask.type = value.mask->type;
    mask.data = mask_data.data();
    mask.length = value.mask->length;
    mask.width = value.mask->width;
    mask.height = value.mask->height;
}

void CKivH264SvcEncoder::SetRegions(const CodecROIRecord& value) {
    m_PendingROI.record = value;
    m_PendingROI.record.rects = m_PendingROI.rects;
    m_PendingROI.record.count = value.rects ? std::min(value.count, kCodecMaxRegions) : 0;
    std::copy_n(value.rects, m_PendingROI.record.count, m_PendingROI.rects);
    m_PendingROI.waiting = true;
    if (m_pEncoder) ApplyPendingROI();
}

// Whether the codec takes the request shows with the next picture only.
KivResult CKivH264SvcEncoder::EncodeKeyFrame(uint32_t, int32_t layer) {
    if (layer < -1 || layer >= kMaxEncodeStreams) return ZEL_E_INVALIDARG;
    m_Feedback.RequestKeyFrame(layer);
    return ZEL_S_OK;
}

KivResult CKivH264SvcEncoder::OnLTRRecoveryRequest(const uint8_t* request) {
    if (!request) return ZEL_E_INVALIDARG;
    m_Feedback.LTRRecoveryRequest(request);
    return ZEL_S_OK;
}

KivResult CKivH264SvcEncoder::OnLTRMarkFeedback(const uint8_t* feedback) {
    if (!feedback) return ZEL_E_INVALIDARG;
    m_Feedback.LTRMarkFeedback(feedback);
    return ZEL_S_OK;
}

}  // namespace torva
