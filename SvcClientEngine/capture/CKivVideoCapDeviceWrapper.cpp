#include "CKivVideoCapDeviceWrapper.h"

#include <algorithm>
#include <vector>

#include "KivCatchNoMemory.h"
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

// A camera that has the size keeps it, also where it is too slow there: then it is as fast as it can be.
KivCameraCapability ChooseCapability(const std::vector<KivCameraCapability>& list, uint32_t framework,
                                     const KivVideoFormat& wanted) {
    std::vector<KivCameraCapability> fitting;
    float fastest = 0;
    for (const KivCameraCapability& one : list) {
        const bool has_size = one.width == wanted.width && one.height == wanted.height;
        if (!has_size || one.video_type == zel::ZelVideoTypeNone) continue;
        fitting.push_back(one);
        fastest = std::max(fastest, one.max_frame_rate);
    }
    const auto& choice = fitting.empty() ? list : fitting;
    const float rate = std::min(std::max(0.0f, wanted.frame_rate), fitting.empty() ? 1000.0f : fastest);
    const int32_t best = KivSelectBestCapability(static_cast<int32_t>(choice.size()), choice.data(),
                                                 wanted.width, wanted.height, static_cast<uint32_t>(rate));
    if (best >= 0) return choice[best];
    KivLog(1, "CKivVideoCapDeviceWrapper::SelectCaptureFormat failed eCapFramework ", framework);
    return list[0];
}

}  // namespace

// Without memory hosts get an answer, too.
template <class Question>
KivResult CKivVideoCapDeviceWrapper::Ask(Way& way, Question question) {
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return question(*way.device); });
}

// The first that knows the answer, whatever the framework.
template <class Question>
KivResult CKivVideoCapDeviceWrapper::AskAll(Question question) {
    for (Way& way : m_ways) {
        if (way.device && Ask(way, question) == ZEL_S_OK) return ZEL_S_OK;
    }
    return ZEL_E_PLATFORM;
}

template <class Question>
KivResult CKivVideoCapDeviceWrapper::AskOpen(Question question) {
    for (Way& way : m_ways) {
        if (IsOpen(way) && Ask(way, question) == ZEL_S_OK) return ZEL_S_OK;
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
        if (!IsOpen(way)) continue;
        result = Ask(way, [&](auto& device) { return device.GetCapCapabilities(index, capability); });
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
        const KivResult result = Ask(way, [&](IKivVideoCapDevice& device) {
            const auto capabilities = ReadCapabilities(device);
            if (capabilities.empty()) return ZEL_E_PLATFORM;
            const KivCameraCapability found = ChooseCapability(capabilities, framework, *wanted);
            chosen->video_type = found.video_type;
            chosen->width = found.width;
            chosen->height = found.height;
            // Some cameras tell no rate.
            if (found.max_frame_rate > 0 && found.max_frame_rate < wanted->frame_rate)
                chosen->frame_rate = found.max_frame_rate;
            return ZEL_S_OK;
        });
        if (result != ZEL_S_OK) return result;
    }
    KivLog(2, "CKivVideoCapDeviceWrapper::SelectCaptureFormat type = ", chosen->video_type,
           ", width = ", chosen->width, ", height = ", chosen->height, ", fps = ", chosen->frame_rate);
    return ZEL_S_OK;
}

KivResult CKivVideoCapDeviceWrapper::SetDeviceSink(IKivVideoCapDeviceSink* sink) {
    KivResult result = ZEL_S_OK;
    for (Way& way : m_ways) {
        if (!way.device) continue;
        const KivResult set = Ask(way, [&](auto& device) { return device.SetDeviceSink(sink); });
        if (set != ZEL_S_OK) result = set;
    }
    return result;
}

}  // namespace torva
