#include <algorithm>
#include <utility>

#include "CKivEncodeControllerSimul.h"
#include "EncodeControlTrace.h"
#include "ResolutionClass.h"

namespace torva {

KivResult CKivEncodeControllerSimul::SetCaptureCameraCapability(int32_t nCapNum,
                                                                const KivCameraCapability* pCapList) {
    if (nCapNum < 1 || !pCapList) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    KivLog(2, kLogHead, "SetCaptureCameraCapability()", ", SourceType = ", m_inputs.m_eSourceType,
           ", nCapNum = ", nCapNum);
    for (int32_t i = 0; i < nCapNum; ++i) {
        KivLog(3, kLogHead, "SetCaptureCameraCapability()", ", index = ", i, ", width = ", pCapList[i].width,
               ", height = ", pCapList[i].height, ", nMaxFps = ", pCapList[i].max_frame_rate,
               ", type = ", pCapList[i].video_type);
    }
    m_cameraListAnalyzer.SetCameraList(nCapNum, pCapList);
    return ZEL_S_OK;
}

KivResult CKivEncodeControllerSimul::SetPreferCapture15Fps(bool prefer) {
    CKoMutexGuardT guard(m_lock);
    m_bPreferCapture15Fps = prefer;
    return ZEL_S_OK;
}

KivCaptureType CKivEncodeControllerSimul::xQueryCaptureRequirement() const {
    const int32_t quality = m_inputs.m_nMeetingVideoQuality;
    const int32_t performance = m_inputs.m_nPerformanceDynamic;
    KivCaptureType type = 2;
    if (quality == 0 || quality == 1) {
        type = quality;
    } else if (quality == 4) {
        type = performance > 2 ? 4 : 2;
    } else if (quality >= 5 && performance >= 4) {
        type = m_inputs.m_bEnable1080p ? 5 : 4;
        if (quality >= 6 && m_inputs.m_bEnable4Kp) type = quality == 7 ? 7 : 6;
    }
    KivLog(2, kLogHead, "xQueryCaptureRequirement()", ", SourceType = ", m_inputs.m_eSourceType,
           ", m_nMeetingVideoQuality = ", quality, ", Required capture type = ", type,
           ", m_bEnable1080p = ", m_inputs.m_bEnable1080p, ", m_bEnable4Kp = ", m_inputs.m_bEnable4Kp);
    return type;
}

KivResult CKivEncodeControllerSimul::GetCaptureCapability(int32_t nCapNum, const KivCameraCapability* pCapList,
                                                          KivCameraCapability* pCap) {
    if (nCapNum < 1 || !pCap) return ZEL_E_INVALIDARG;
    CKoMutexGuardT guard(m_lock);
    const int32_t source_type = m_inputs.m_eSourceType;
    if (source_type == KIV_SOURCE_SVS || source_type == KIV_SOURCE_SHARE) return ZEL_E_INVALIDARG;
    if (m_cameraListAnalyzer.IsEmpty()) {
        KivLog(1, kLogHead, "GetCaptureCapability(), ", "m_pCameraListAnalyzer is NULL which means ",
               "YOU NEVER SET capture capability before");
        return ZEL_E_FAIL;
    }
    KivLog(2, kLogHead, "GetCaptureCapability()", ", SourceType = ", source_type, ", nCapNum = ", nCapNum);
    for (int32_t i = 0; pCapList && i < nCapNum; ++i) {
        KivLog(2, kLogHead, "GetCaptureCapability()", ", SourceType = ", source_type, ", index = ", i,
               ", width = ", pCapList[i].width, " height = ", pCapList[i].height,
               " nMaxFps = ", pCapList[i].max_frame_rate, " nMinFPS = ", pCapList[i].min_frame_rate,
               " type = ", pCapList[i].video_type);
    }

    KivCaptureType type = xQueryCaptureRequirement();
    const bool changed = m_cameraListAnalyzer.GetCameraCaptureParam(type, *pCap, m_bPreferCapture15Fps);
    m_inputs.m_eCaptureVideoType = type;
    if (changed) RegenerateStreams();
    KivLog(2, kLogHead, "GetCaptureCapability()", ", SourceType = ", source_type, ", eType = ", type,
           ", width = ", pCap->width, ", height = ", pCap->height, ", nMaxFps = ", pCap->max_frame_rate,
           " nMinFPS = ", pCap->min_frame_rate, ", Format = ", pCap->video_type,
           ", m_eCaptureVideoType = ", m_inputs.m_eCaptureVideoType);
    return ZEL_S_OK;
}

// A camera need not deliver more than the largest stream shows.
void CKivEncodeControllerSimul::xNotifyCaptureFormatChange() {
    const KivEncodeParam& param = m_decision.m_CKivEncodeParam;
    if (!m_pEncodeControllerSink || m_cameraListAnalyzer.IsEmpty() || param.mode_num == 0) return;
    const uint32_t width = param.encode_width[param.mode_num - 1];
    const uint32_t height = param.encode_height[param.mode_num - 1];
    // The 16:9 picture around the stream counts, which every camera gives alike: by the stream's own shape, two
    // formats of different shapes may take turns for ever.
    const auto [shorter, longer] = std::minmax({m_inputs.m_bEnable3DCapture ? width / 2 : width, height});
    const int32_t wanted =
        xGetResolutionClass(std::max(longer, shorter * 16 / 9), std::max(shorter, longer * 9 / 16));
    if (wanted == m_nLastCaptureClass) return;

    const int32_t last = std::exchange(m_nLastCaptureClass, wanted);
    KivCaptureType type = wanted;
    KivCameraCapability format;
    if (!m_cameraListAnalyzer.GetCameraCaptureParam(type, format, m_bPreferCapture15Fps)) return;
    KivLog(2, "[ENCODE CONTROL] Capture Format Change Notify: from ", last, " To ", wanted,
           ", encode res=", width, "x", height);
    m_pEncodeControllerSink->NotifyCaptureFormatChange(&format);
}

}  // namespace torva
