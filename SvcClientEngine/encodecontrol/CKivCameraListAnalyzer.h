#pragma once

#include <cstdint>
#include <vector>

#include "CKivReportedValue.h"
#include "KivVideoFormat.h"

namespace torva {

// Capture types: 0 160x90, 1 320x180, 2 640x360, 4 1280x720, 5 1920x1080, 6 2560x1440, 7 3840x2160.
using KivCaptureType = int32_t;

// Keeps what the camera offers and picks the format for a capture type.
class CKivCameraListAnalyzer {
public:
    void SetCameraList(int32_t count, const KivCameraCapability* list);
    bool IsEmpty() const { return m_pCameraCapabilityList.empty(); }

    // Lowers the type to the one that the camera has a format for. Answers whether the format is another one
    // than last time.
    bool GetCameraCaptureParam(KivCaptureType& type, KivCameraCapability& format, bool prefer15Fps);

private:
    bool SearchCameraParam(KivCaptureType& type, KivCameraCapability& format, uint32_t min_frame_rate) const;

    struct SameFormat {
        bool operator()(const KivCameraCapability& a, const KivCameraCapability& b) const;
    };

    std::vector<KivCameraCapability> m_pCameraCapabilityList;
    CKivReportedValue<KivCameraCapability, SameFormat> m_format;
};

}  // namespace torva
