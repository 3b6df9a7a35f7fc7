// How the formats of a camera are found: by a graph that is made for nothing else.

#include <algorithm>

#include "CKivProtection.h"
#include "CKivVideoCapDevice.h"
#include "CapabilityList.h"
#include "DriverGuard.h"
#include "InterfaceHookFactory.h"
#include "KivLog.h"

namespace torva {

namespace {

enum class PinList { kIrregular, kTape };

// These list their formats wrongly, but their pins tell the truth.
bool IsIrregularDevice(const std::string& display_name) {
    std::string name = display_name;
    for (char& letter : name)
        if (letter >= 'A' && letter <= 'Z') letter = static_cast<char>(letter - 'A' + 'a');
    const std::string software = "@device:sw:{860bb310-5d01-11d0-bd3b-00a0c911ce86}\\";
    for (const char* program :
         {"e2esoft vcam", "{7686f274-4d45-4a43-a5d2-f6409a2df273}", "citrix hdx web camera"}) {
        if (name != software + program) continue;
        KivLog(1, "This is irregular SW device... (", display_name, ")");
        return true;
    }
    const auto read_id = [&](std::string_view mark) {
        const size_t found = name.find(mark);
        return found == name.npos || found + mark.size() + 4 > name.size()
                   ? ""
                   : name.substr(found + mark.size(), 4);
    };
    const std::string vendor = read_id("usb#vid_"), product = read_id("pid_");
    const bool irregular = (vendor == "eb1a" && product == "2863") || (vendor == "1c88" && product == "003c");
    if (irregular) KivLog(1, "This is irregular USB device... (", display_name, ")");
    return irregular;
}

// The graph in which a camera is asked.
class CProbe {
public:
    explicit CProbe(KivPtr<IBaseFilter> filter) : m_filter(std::move(filter)) {}

    // The failure's text, or null.
    const char* Build(const KivWString& name, HRESULT* result);
    KivPtr<IAMStreamConfig> FindStreamConfig(HRESULT* result);
    KivResult ListByPin(PinList kind, KivCameraCapabilities* capabilities);

private:
    const KivPtr<IBaseFilter> m_filter;
    KivPtr<IGraphBuilder> m_graph;
    KivPtr<ICaptureGraphBuilder2> m_builder;
};

const char* CProbe::Build(const KivWString& name, HRESULT* result) {
    const auto com = InterfaceHookFactory<IComOperate>::Create();
    const auto make = [&](REFCLSID class_id, REFIID id, void** out) {
        return com ? com->CreateInstance(class_id, nullptr, CLSCTX_INPROC, id, out) : E_INVALIDARG;
    };
    *result = make(CLSID_FilterGraph, IID_IGraphBuilder, KivOut(m_graph));
    if (FAILED(*result)) return "Failed to create FilterGraph, hr=";
    *result = make(CLSID_CaptureGraphBuilder2, IID_ICaptureGraphBuilder2, KivOut(m_builder));
    if (FAILED(*result)) return "Failed to create CaptureGraphBuilder2, hr=";
    *result = m_builder->SetFiltergraph(m_graph.Get());
    if (FAILED(*result)) return "Failed to SetFiltergraph, hr=";
    bool broke = false;
    *result = SafeAddFilter(*m_graph, m_filter.Get(), name, &broke);
    if (broke) return "SafeAddFilter() meet an exception, hr=";
    return FAILED(*result) ? "Failed to Add Capture Filter, hr=" : nullptr;
}

KivPtr<IAMStreamConfig> CProbe::FindStreamConfig(HRESULT* result) {
    KivPtr<IAMStreamConfig> config;
    for (const GUID& type : {MEDIATYPE_Interleaved, MEDIATYPE_Video}) {
        *result = m_builder->FindInterface(&PIN_CATEGORY_CAPTURE, &type, m_filter.Get(), IID_IAMStreamConfig,
                                           KivOut(config));
        if (*result == S_OK) break;
    }
    return config;
}

KivResult CProbe::ListByPin(PinList kind, KivCameraCapabilities* capabilities) {
    const bool is_tape = kind == PinList::kTape;
    KivPtr<IPin> pin;
    HRESULT result = m_builder->FindPin(m_filter.Get(), PINDIR_OUTPUT, &PIN_CATEGORY_CAPTURE, &MEDIATYPE_Video,
                                        TRUE, 0, pin.Out());
    if (result != S_OK || !pin) {
        KivLog(0,
               is_tape
                   ? "CKivVideoCapDevice::GetDVCapCapability() Failed to FindPin Microsoft DV Camera and VCR's "
                     "pure video outputpin, hr="
                   : "Failed to FindPin capturefilter's capturepin.  hr=",
               result);
        return ZEL_E_FAIL;
    }
    KivPtr<IEnumMediaTypes> types;
    result = pin->EnumMediaTypes(types.Out());
    if (FAILED(result)) {
        KivLog(0,
               is_tape ? "CKivVideoCapDevice::GetDVCapCapability() Failed to EnumMediaTypes.   hr="
                       : "CKivVideoCapDevice::GetIrregularDeviceCapCapability() Failed to EnumMediaTypes.,hr=",
               result);
        return ZEL_E_FAIL;
    }
    AM_MEDIA_TYPE* found = nullptr;
    while (types->Next(1, &found, nullptr) == S_OK) {
        const KivMediaType type(found);
        if (is_tape || !IsIrregularMediaType(type.get()))
            AddCapabilitiesFromMediaType(type.get(), nullptr, capabilities);
    }
    return ZEL_S_OK;
}

void ListByStreamConfig(IAMStreamConfig& config, int count, KivCameraCapabilities* capabilities) {
    KivLog(2, "CKivVideoCapDevice::InitCapCapability() Get capabilities by IAMStreamConfig::GetStreamCaps()");
    for (int i = 0; i < count; ++i) {
        AM_MEDIA_TYPE* found = nullptr;
        VIDEO_STREAM_CONFIG_CAPS caps{};
        if (config.GetStreamCaps(i, &found, reinterpret_cast<BYTE*>(&caps)) != S_OK) continue;
        const KivMediaType type(found);
        if (!IsIrregularMediaType(type.get())) AddCapabilitiesFromMediaType(type.get(), &caps, capabilities);
    }
}

}  // namespace

// A driver that takes the process down leaves its mark for the next start.
KivResult CKivVideoCapDevice::ReadFormats(Formats* formats) {
    KivLogThis(2, "CKivVideoCapDevice::InitCapCapability(), get capability from dshow.");
    CKivProtection::SetValue(CKivProtection::kDShow, 1);
    const CKivProtectionGuard guard(CKivProtection::kDShow);
    const auto fail = [](const char* failure, HRESULT result) {
        KivLog(0, "CKivVideoCapDevice::InitCapCapability(), ", failure, result);
        return KivMapDShowResult(FAILED(result) ? result : E_INVALIDARG);
    };
    HRESULT result = S_OK;
    const KivPtr<IBaseFilter> filter = GetBaseFilter_i(true, &result);
    if (!filter) return fail("GetBaseFilter_i failed, hr=", result);
    CProbe probe(filter);
    if (const char* failure = probe.Build(GetFriendlyNameW(), &result)) return fail(failure, result);

    KivCameraCapabilities& capabilities = formats->capabilities;
    formats->lasting = false;
    if (KivIsTape(filter.Get())) {
        KivLog(2, "CKivVideoCapDevice::GetDVCapCapability() Device is DV!");
        const KivResult listed = probe.ListByPin(PinList::kTape, &capabilities);
        return listed == ZEL_S_OK ? listed : fail("GetDVCapCapability failed, ret=", E_INVALIDARG);
    }
    const KivPtr<IAMStreamConfig> config = probe.FindStreamConfig(&result);
    if (FAILED(result)) return fail("Failed to FindInterface, hr=", result);
    int count = 0, size = 0;
    const bool is_irregular = IsIrregularDevice(KivWStringToString(GetDisplayNameW()));
    if (!is_irregular && config) {
        result = config->GetNumberOfCapabilities(&count, &size);
        if (FAILED(result)) return fail("Failed to GetNumberOfCapabilities, hr=", result);
        if (count != 0 && size == sizeof(VIDEO_STREAM_CONFIG_CAPS)) {
            ListByStreamConfig(*config, count, &capabilities);
            formats->lasting = true;
            return ZEL_S_OK;
        }
    }
    if (!is_irregular) {
        KivLog(1, "This is not the structure we were expecting on GetNumberOfCapabilities(),iCount = ", count,
               ",iSize = ", size);
    }
    KivLog(2,
           "CKivVideoCapDevice::GetIrregularDeviceCapCapability() Get capabilities by enumerates the capture "
           "pin's media types...");
    const KivResult listed = probe.ListByPin(PinList::kIrregular, &capabilities);
    return listed == ZEL_S_OK ? listed : fail("GetIrregularDeviceCapCapability failed, ret=", E_INVALIDARG);
}

void CKivVideoCapDevice::TraceFormats(const KivCameraCapabilities& capabilities) {
    KivLog(3,
           "CKivVideoCapDevice::InitCapCapability temp fill done,fn:", KivWStringToString(GetFriendlyNameW()),
           ",dn:", KivWStringToString(GetDisplayNameW()));
    for (size_t i = 0; i < capabilities.size(); ++i) {
        const KivCameraCapability& one = capabilities[i];
        KivLogThis(2, "CKivVideoCapDevice::InitCapCapability() temp index ", i, ",width = ", one.width,
                   ",height = ", one.height, ",MaxFPS = ", one.max_frame_rate, ",type = ", one.video_type);
    }
}

}  // namespace torva
