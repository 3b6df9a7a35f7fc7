#include <algorithm>
#include <cstdlib>
#include <utility>

#include "CKivEncodeControllerSimul.h"
#include "EncodeControlTrace.h"
#include "EncodeLimits.h"

namespace torva {

KivResult CKivEncodeControllerSimul::SetSourceType(uint32_t type) {
    CKoMutexGuardT guard(m_lock);
    const auto source_type = static_cast<int32_t>(type);
    if (std::exchange(m_inputs.m_eSourceType, source_type) == source_type) return ZEL_S_OK;
    KivLog(2, "CKivEncodeControllerSimul::SetSourceType, m_eSourceType=", source_type);
    m_aScaleFactors = {};  // buffers that the last source filled
    Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetSourceInfo(const KivSourceInfo* info) {
    if (!info) return ZEL_E_INVALIDARG;
    const bool valid = info->nWidth > 0 && info->nHeight > 0 && info->nFrameRate > 0;
    if (!valid) return ZEL_S_OK;  // callers don't expect a refusal here
    CKoMutexGuardT guard(m_lock);
    m_inputs.m_eSourceType = info->nType;
    // Pictures lose an odd last column and row before they are coded.
    m_inputs.m_nSourceOriginWidth = EvenSide(static_cast<uint32_t>(info->nWidth));
    m_inputs.m_nSourceOriginHeight = EvenSide(static_cast<uint32_t>(info->nHeight));
    m_inputs.m_fFrameRateMax = std::min(info->nFrameRate, 30.f);
    // What was told of the last surface's pictures would squeeze those of one in another shape.
    ShareSettings& share = m_inputs.share;
    const int64_t height = int64_t{share.m_nCaptureSourceWidth} * info->nHeight / info->nWidth;
    if (std::abs(height - share.m_nCaptureSourceHeight) > 2)
        share.m_nCaptureSourceWidth = share.m_nCaptureSourceHeight = 0;
    m_decision.share.m_nSourceWidth = m_inputs.m_nSourceOriginWidth;
    m_decision.share.m_nSourceHeight = m_inputs.m_nSourceOriginHeight;
    KivLog(2, "[CheckPoint]", KivSourceTag(info->nType), kLogHead, "ENCODECONTROL_SOURCE_INFO ",
           ", pSourceInfo->nWidth = ", info->nWidth, ", pSourceInfo->nHeight = ", info->nHeight,
           ", pSourceInfo->nFrameRate = ", info->nFrameRate,
           ", m_nSourceWidth = ", m_decision.share.m_nSourceWidth,
           ", m_nSourceHeight = ", m_decision.share.m_nSourceHeight,
           ", m_fFrameRateMax = ", m_inputs.m_fFrameRateMax);
    Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::GetSourceInfo(KivSourceInfo* info) {
    if (!info) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    const ShareDecision& share = m_decision.share;
    *info = {.nType = m_inputs.m_eSourceType,
             .nWidth = static_cast<int32_t>(share.m_nSourceWidth),
             .nHeight = static_cast<int32_t>(share.m_nSourceHeight),
             .nFrameRate = share.m_fEncodeFrameRate};
    KivLog(2, kLogHead, "GetSourceInfo, nType=", info->nType, ", nWidth=", info->nWidth,
           ", nHeight=", info->nHeight, ", nFrameRate=", info->nFrameRate);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetCaptureSourceResolution(uint32_t widthHeight) {
    CKoMutexGuardT guard(m_lock);
    const int32_t source_type = m_inputs.m_eSourceType;
    std::pair size(widthHeight >> 16, widthHeight & 0xFFFF);
    if (size.first == 0 || size.second == 0) return ZEL_S_OK;
    if (source_type == KIV_SOURCE_SHARE_HIGH_FPS) {
        size = {std::max(size.first, size.second), std::min(size.first, size.second)};
    } else if (source_type != KIV_SOURCE_SHARE) {
        return ZEL_S_OK;
    }
    ShareSettings& share = m_inputs.share;
    if (size == std::pair(share.m_nCaptureSourceWidth, share.m_nCaptureSourceHeight)) return ZEL_S_OK;
    std::tie(share.m_nCaptureSourceWidth, share.m_nCaptureSourceHeight) = size;
    KivLog(2, kLogHead, "ENCODECONTROL_CAPTURESOLUTION", ", m_nCaptureSourceWidth = ", size.first,
           ", m_nCaptureSourceHeight = ", size.second, ",", KivSourceTag(source_type), ",[CheckPoint]");
    Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetConfigMaxResolution(uint32_t widthHeight) {
    CKoMutexGuardT guard(m_lock);
    ShareSettings& share = m_inputs.share;
    const std::pair size(widthHeight >> 16, widthHeight & 0xFFFF);
    if (size == std::pair(share.m_nConfigWidth, share.m_nConfigHeight)) return ZEL_S_OK;
    std::tie(share.m_nConfigWidth, share.m_nConfigHeight) = size;
    KivLog(2, kLogHead, "ENCODECONTROL_CONFIG_MAX_RESOLUTION", ", m_nConfigWidth = ", size.first,
           ", m_nConfigHeight = ", size.second, ",", KivSourceTag(m_inputs.m_eSourceType), ",[CheckPoint]");
    Regenerate();
    return ZEL_S_OK;
}

void CKivEncodeControllerSimul::SetDownSampleLimit(uint32_t& limit, uint32_t value, const char* option,
                                                   const char* name) {
    if (value == 0) return;
    const bool changed = std::exchange(limit, value) != value;
    KivLog(2, kLogHead, option, ", ", name, " = ", value, ",", KivSourceTag(m_inputs.m_eSourceType),
           ",[CheckPoint]");
    if (changed) Regenerate();
}

KivResult CKivEncodeControllerSimul::SetDownSampleMinHeight(uint32_t height) {
    CKoMutexGuardT guard(m_lock);
    SetDownSampleLimit(m_inputs.share.m_nSourceDownSampleMinHeight, height,
                       "ENCODECONTROL_MINHEIGHT_DOWNSAMPLE", "m_nSourceDownSampleMinHeight");
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetDownSampleMaxHeight(uint32_t height) {
    CKoMutexGuardT guard(m_lock);
    SetDownSampleLimit(m_inputs.share.m_nSourceDownSampleMaxHeight, height,
                       "ENCODECONTROL_MAXHEIGHT_DOWNSAMPLE", "m_nSourceDownSampleMaxHeight");
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetDownSampleMaxFS(uint32_t macroblocks) {
    CKoMutexGuardT guard(m_lock);
    SetDownSampleLimit(m_inputs.share.m_nSourceDownSampleMaxFS, macroblocks, "ENCODECONTROL_DOWNSAMPLE_MAXFS",
                       "m_nSourceDownSampleMaxFS");
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetLegacyLandscape(bool on) {
    CKoMutexGuardT guard(m_lock);
    const bool changed = std::exchange(m_inputs.share.m_bLegacyLandscape, on) != on;
    KivLog(2, "[CheckPoint]", KivSourceTag(m_inputs.m_eSourceType), kLogHead, "ENCODECONTROL_LEGACY_LANDSCAP ",
           ", ", "m_bLegacyLandscape", "=", on);
    if (changed) Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetChangeSharingResolutionForUplink(bool enable) {
    CKoMutexGuardT guard(m_lock);
    if (std::exchange(m_inputs.share.m_bEnableChangeSharingResolutionForUplink, enable) == enable)
        return ZEL_S_OK;
    KivLog(2, "[CheckPoint]", KivSourceTag(m_inputs.m_eSourceType), kLogHead,
           "ENCODECONTROL_CHANGE_SHARING_RESOLUTION_FOR_UPLINK ", ", ",
           "m_bEnableChangeSharingResolutionForUplink", "=", enable);
    Regenerate();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetModelReferenceBitrate(uint32_t bitrate) {
    CKoMutexGuardT guard(m_lock);
    const bool changed = std::exchange(m_inputs.share.m_nModelRefBitrate, bitrate) != bitrate;
    if (changed && m_inputs.m_eSourceType == KIV_SOURCE_SHARE) RegenerateStreams();
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetEncodeRules(const KivEncodeRuleList* rules) {
    if (!rules || rules->count < 1 || !rules->rules) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    m_inputs.m_vecEncodeRules.assign(rules->rules, rules->rules + rules->count);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::GetMaxOutputFps(uint32_t* fps) {
    if (!fps) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    *fps = m_decision.m_nMaxOutputFps;
    return ZEL_S_OK;
}

}  // namespace torva
