#include "CKivAV1Encoder.h"
#include "KivOptionValue.h"
#include "KivSpeaker.h"
#include "MetadataPayload.h"

namespace torva {

KivResult CKivAV1Encoder::SetOption(uint32_t option, const void* value) {
    if (!value) return ~0u;
    Guard guard(m_ApiLock);
    switch (option) {
        case ENCODER_CONFIG_SOURCE_INFO:
            SetSourceInfo(As<KivSourceInfo>(value));
            break;
        case ENCODER_CONFIG_AV1_ENCODER_SPEED:
            m_Options.m_nAv1EncoderSpeed = As<int32_t>(value);
            KivLogThis(2, "CKivAV1Encoder::SetOption, ENCODER_CONFIG_AV1_ENCODER_SPEED m_nAv1EncoderSpeed=",
                       m_Options.m_nAv1EncoderSpeed, ", *value = ", As<int32_t>(value));
            break;
        case ENCODER_CONFIG_VIDEO_STRATEGY: {
            const auto& strategy = As<KivVideoStrategy>(value);
            if (!SetStrategy(m_VideoStrategies, strategy)) break;
            KivLog(2, "CKivAV1Encoder::SetOption ENCODER_CONFIG_VIDEO_STRATEGY", ",id = ", strategy.id,
                   ",value = ", strategy.value);
            m_bParamChanged = true;
            break;
        }
        case ENCODER_CONFIG_SEI_RECT_INFO:
            PackImmersiveMetadataPayload(m_ImmersiveCodec, As<CodecImmersiveRecord>(value), m_Immersive);
            break;
        case ENCODER_CONFIG_AV1_RGB_ENCODING:
            m_Options.m_bEnableAV1RGBEncoding = As<uint8_t>(value) != 0;
            KivLogThis(2, "CKivAV1Encoder::SetOption, ENCODER_CONFIG_AV1_RGB_ENCODING m_bEnableAV1RGBEncoding=",
                       m_Options.m_bEnableAV1RGBEncoding, ", *value = ", As<uint8_t>(value));
            break;
        case ENCODER_CONFIG_SEI_META_INFO:
            PackRoiMetadataPayload(As<CodecROIRecord>(value), m_uPeopleFocusSequence, m_PeopleFocus);
            break;
        case ENCODER_CONFIG_RECREATE_ENCODER:
            if (As<uint8_t>(value) == 0 || !m_Library.HasEncoder()) break;
            RecreateEncoder();
            KivLog(2, "CKivAV1Encoder::SetOption recreate encoder due to encode fail.");
            break;
        case ENCODER_CONFIG_VIDEO_SIMULCAST_AV1: {
            const bool on = As<uint8_t>(value) != 0;
            if (std::exchange(m_Options.m_bAV1VideoSimulcast, on) == on) break;
            KivLog(2, "CKivAV1Encoder::SetOption ENCODER_CONFIG_VIDEO_SIMULCAST_AV1 iOption=", option,
                   ",m_bAV1VideoSimulcast=", on);
            break;
        }
        default:
            break;
    }
    return ZEL_S_OK;
}

// Shared screens are coded by an encoder of their own.
void CKivAV1Encoder::SetSourceInfo(const KivSourceInfo& info) {
    const int32_t old_type = m_Options.m_SourceInfo.nType;
    if (info.nType != old_type && (info.nType == KIV_SOURCE_SHARE || old_type == KIV_SOURCE_SHARE)) {
        RecreateEncoder();
        KivLog(2, "CKivAV1Encoder::SetOption recreate encoder due to source type change. nType=", info.nType);
    }
    m_Options.m_SourceInfo = info;
    KivLogThis(2, "CKivAV1Encoder::SetOption ENCODER_CONFIG_SOURCE_INFO iOption=", ENCODER_CONFIG_SOURCE_INFO,
               ",Source nType=", info.nType);
}

KivResult CKivAV1Encoder::GetOption(uint32_t option, void* value) {
    if (!value) return ZEL_E_INVALIDARG;
    Guard guard(m_ApiLock);
    if (option == ENCODER_CONFIG_AV1_ENCODER_SPEED) {
        *static_cast<int32_t*>(value) = m_Options.m_nAv1EncoderSpeed;
    } else if (option == ENCODER_CONFIG_AV1_RGB_ENCODING) {
        *static_cast<uint8_t*>(value) = m_Options.m_bEnableAV1RGBEncoding;
    }
    return ZEL_S_OK;
}

}  // namespace torva
