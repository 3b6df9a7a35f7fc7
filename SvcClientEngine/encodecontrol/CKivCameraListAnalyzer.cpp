#include "CKivCameraListAnalyzer.h"

#include <cmath>

#include "KivLog.h"
#include "KivVideoTypes.h"

namespace torva {

namespace {

struct CaptureSize {
    KivCaptureType type;
    uint32_t width;
    uint32_t height;
};
constexpr CaptureSize kCaptureSizes[] = {
    {7, 3840, 2160}, {6, 2560, 1440}, {5, 1920, 1080}, {4, 1280, 720},
    {2, 640, 360},   {1, 320, 180},   {0, 160, 90},
};

}  // namespace

bool CKivCameraListAnalyzer::SameFormat::operator()(const KivCameraCapability& a,
                                                    const KivCameraCapability& b) const {
    return a.video_type == b.video_type && a.width == b.width && a.height == b.height &&
           std::abs(a.min_frame_rate - b.min_frame_rate) <= 0.001f &&
           std::abs(a.max_frame_rate - b.max_frame_rate) <= 0.001f;
}

void CKivCameraListAnalyzer::SetCameraList(int32_t count, const KivCameraCapability* list) {
    m_pCameraCapabilityList.assign(list, list + count);
}

bool CKivCameraListAnalyzer::GetCameraCaptureParam(KivCaptureType& type, KivCameraCapability& format,
                                                   bool prefer15Fps) {
    const KivCaptureType wanted = type;
    if (!prefer15Fps || !SearchCameraParam(type, format, 15)) {
        type = wanted;
        SearchCameraParam(type, format, 1);
    }
    if (!m_format.ChangesTo(format)) return false;
    KivLog(2, "[Encode Control] CKivCameraListAnalyzer::xGetCameraCaptureParam()", ", bUpdateCapture = ", true,
           ", capture width = ", format.width, ", capture height = ", format.height,
           ", capture fps = ", format.max_frame_rate, ", type = ", format.video_type);
    return true;
}

// A camera without any fitting format gives its first one.
bool CKivCameraListAnalyzer::SearchCameraParam(KivCaptureType& type, KivCameraCapability& format,
                                               uint32_t min_frame_rate) const {
    const auto count = static_cast<int32_t>(m_pCameraCapabilityList.size());
    int32_t index = -1;
    for (const CaptureSize& size : kCaptureSizes) {
        if (size.type > type) continue;
        type = size.type;
        index = KivSelectBestCapability(count, m_pCameraCapabilityList.data(), size.width, size.height,
                                        min_frame_rate);
        if (index >= 0) break;
    }
    const bool found = index >= 0;
    if (!found) {
        KivLog(1, "[Encode Control] CKivCameraListAnalyzer::SearchCameraParam, wrong capture type, eType = ",
               type);
        index = 0;
    }
    KivLog(2, "[Encode Control] CKivCameraListAnalyzer::SearchCameraParam, idx = ", index);
    format = m_pCameraCapabilityList[index];
    return found;
}

}  // namespace torva
