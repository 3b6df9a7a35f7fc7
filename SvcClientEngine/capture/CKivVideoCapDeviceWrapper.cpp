#include "CKivVideoCapDeviceWrapper.h"

#include <algorithm>
#include <vector>

#include "KivLog.h"
#include "KivVideoTypes.h"

namespace torva {

namespace {

std::vector<KivCameraCapability> ReadCapabilities(IKivVideoCapDevice& device) {
    std::vector<KivCameraCapability> list;
    KivCameraCapability one{};
    while (device.GetCapCapabilities(static_cast<int32_t>(list.size()), &one) == ZEL_S_OK) list.push_back(one);
    return list;
}

// A camera that has the size keeps it, also where it is too slow there: then as fast as it can.
const KivCameraCapability& ChooseCapability(const std::vector<KivCameraCapability>& list, uint32_t framework,
                                            const KivVideoFormat& wanted) {
    const auto select = [&](uint32_t min_frame_rate) {
        return KivSelectBestCapability(static_cast<int32_t>(list.size()), list.data(), wanted.width,
                                       wanted.height, min_frame_rate);
    };
    int32_t best = select(static_cast<uint32_t>(wanted.frame_rate));
    if (best >= 0) return list[best];
    KivLog(1, "CKivVideoCapDeviceWrapper::SelectCaptureFormat failed eCapFramework ", framework);
    float fastest = 0;
    for (const KivCameraCapability& one : list) {
        const bool fits = one.width == wanted.width && one.height == wanted.height;
        if (fits && one.video_type != zel::ZelVideoTypeNone) fastest = std::max(fastest, one.max_frame_rate);
    }
    best = select(static_cast<uint32_t>(fastest));
    const bool has_size = best >= 0 && list[best].width == wanted.width && list[best].height == wanted.height;
    return list[has_size ? best : 0];
}

}  // namespace

// The first that knows the answer, whatever the framework.
template <class Question>
KivResult CKivVideoCapDeviceWrapper::AskAll(Question question) {
    for (Way& way : m_ways) {
        if (way.device && question(*way.device) == ZEL_S_OK) return ZEL_S_OK;
    }
    return ZEL_E_PLATFORM;
}

template <class Question>
KivResult CKivVideoCapDeviceWrapper::AskOpen(Question question) {
    for (Way& way : m_ways) {
        if (IsOpen(way) && question(*way.device) == ZEL_S_OK) return ZEL_S_OK;
    }
    return ZEL_E_PLATFORM;
}

KivResult CKivVideoCapDeviceWrapper::GetUniqueName(const char16_t** name) {
    return AskAll([&](auto& device) { return device.GetUniqueName(name); });
}
KivResult CKivVideoCapDeviceWrapper::GetUniqueNameUTF8(char* name, uint32_t* length) {
    return AskAll([&](auto& device) { return device.GetUniqueNameUTF8(name, length); });
}
KivResult CKivVideoCapDeviceWrapper::GetFriendlyName(char* name, uint32_t* length) {
    return AskAll([&](auto& device) { return device.GetFriendlyName(name, length); });
}
KivResult CKivVideoCapDeviceWrapper::IsSameDevice(const char* name, uint32_t length) {
    return AskAll([&](auto& device) { return device.IsSameDevice(name, length); });
}
KivResult CKivVideoCapDeviceWrapper::IsSameDeviceW(const char16_t* name) {
    return AskAll([&](auto& device) { return device.IsSameDeviceW(name); });
}
KivResult CKivVideoCapDeviceWrapper::HasPropertyPage() {
    return AskOpen([](auto& device) { return device.HasPropertyPage(); });
}
KivResult CKivVideoCapDeviceWrapper::ShowPropertyPage(const char* title, uint32_t title_length,
                                                      void* parent_window) {
    return AskOpen([&](auto& device) { return device.ShowPropertyPage(title, title_length, parent_window); });
}
KivResult CKivVideoCapDeviceWrapper::GetDriverVersion(char* first, uint32_t* first_length, char* second,
                                                      uint32_t* second_length) {
    return AskOpen(
        [&](auto& device) { return device.GetDriverVersion(first, first_length, second, second_length); });
}

uint32_t CKivVideoCapDeviceWrapper::GetCapQueryTime() {
    for (const Way& way : m_ways) {
        if (IsOpen(way)) return way.device->GetCapQueryTime();
    }
    return UINT32_MAX;
}

// The last one that is asked has the word.
KivResult CKivVideoCapDeviceWrapper::GetCapCapabilities(int32_t index, KivCameraCapability* capability) {
    KivResult result = ZEL_E_PLATFORM;
    for (Way& way : m_ways) {
        if (IsOpen(way)) result = way.device->GetCapCapabilities(index, capability);
    }
    return result;
}

KivResult CKivVideoCapDeviceWrapper::QueryCapDevice(uint32_t framework, IKivVideoCapDevice** device) {
    if (!device) return ZEL_E_INVALIDARG;
    for (const Way& way : m_ways) {
        if (!way.device || (framework != KIV_CAP_FRAMEWORK_AUTO && framework != way.framework)) continue;
        *device = way.device.Get();
        return ZEL_S_OK;
    }
    KivLog(0, "CKivVideoCapDeviceWrapper::QueryCapDevice failed eCapFramework ", framework);
    return ZEL_E_PLATFORM;
}

void CKivVideoCapDeviceWrapper::AddCapDevice(uint32_t framework, IKivVideoCapDevice* device) {
    KivLog(2, "CKivVideoCapDeviceWrapper::AddCapDevice pVideoCapDevice ", static_cast<const void*>(device),
           " eCapFramework ", framework);
    for (Way& way : m_ways) {
        if (way.framework == framework) way.device = KivAdopt(device);
    }
}

void CKivVideoCapDeviceWrapper::SetVideoCapFramework(uint32_t framework) {
    m_framework = framework;
    KivLogThis(2, "CKivVideoCapDeviceWrapper::SetVideoCapFramework m_eCapFramework: ", framework);
}

KivResult CKivVideoCapDeviceWrapper::SelectCaptureFormat(uint32_t framework, const KivVideoFormat* wanted,
                                                         KivVideoFormat* chosen) {
    if (!wanted || !chosen) return ZEL_E_INVALIDARG;
    *chosen = *wanted;
    for (Way& way : m_ways) {
        if (way.framework != framework) continue;
        if (!way.device) return ZEL_E_PLATFORM;
        const auto capabilities = ReadCapabilities(*way.device);
        if (capabilities.empty()) return ZEL_E_PLATFORM;
        const KivCameraCapability& found = ChooseCapability(capabilities, framework, *wanted);
        chosen->video_type = found.video_type;
        chosen->width = found.width;
        chosen->height = found.height;
        if (found.max_frame_rate > 0 && found.max_frame_rate < wanted->frame_rate)
            chosen->frame_rate = found.max_frame_rate;
    }
    KivLog(2, "CKivVideoCapDeviceWrapper::SelectCaptureFormat type = ", chosen->video_type,
           ", width = ", chosen->width, ", height = ", chosen->height, ", fps = ", chosen->frame_rate);
    return ZEL_S_OK;
}

KivResult CKivVideoCapDeviceWrapper::SetDeviceSink(IKivVideoCapDeviceSink* sink) {
    for (const Way& way : m_ways) {
        if (way.device) way.device->SetDeviceSink(sink);
    }
    return ZEL_S_OK;
}

}  // namespace torva
