#include "CKivMFVideoCaptureDevice.h"

#include <algorithm>

#include "KivDriverCall.h"
#include "KivLog.h"
#include "KivMediaUtil.h"

namespace torva {

namespace {

using WideView = std::basic_string_view<WCHAR>;

constexpr WideView kCaptureCategory = KIV_W("#{65e8773d-8f56-11d0-a3b9-00a0c9223196}");
constexpr WideView kVideoCategory = KIV_W("#{6994ad05-93ef-11d0-a3cc-00a0c9223196}");
constexpr size_t kLongestName = 1024;

KivWString ToLower(WideView text) {
    KivWString lower(text);
    for (WCHAR& letter : lower) {
        if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
    }
    return lower;
}

}  // namespace

CKivMFVideoCaptureDevice::CKivMFVideoCaptureDevice(KivPtr<IMFActivate> activate)
    : CKivBaseVideoCapDevice({.name = "CKivMFVideoCaptureDevice",
                              .aged =
                                  "CKivMFVideoCaptureDevice::InitCapCapability(), failed or cache has aged, "
                                  "retValue=",
                              .key_prefix = "MF_",
                              .cache = &CCameraCapabilityCache::GetMediaFoundationInstance,
                              .counts_failures = true}),
      m_reader_sink(std::make_shared<CKivMFSourceReaderSink>(std::move(activate))) {}

CKivMFVideoCaptureDevice::~CKivMFVideoCaptureDevice() {
    KivLogThis(2, "~CKivMFVideoCaptureDevice()");
    WaitForQuery();
    // Who has read its formats has left it open. Its driver may hang, and this thread be the timers' own.
    KivCallDriver([camera = m_reader_sink, platform = m_platform] { camera->Close(); }, kKivLongestCallMs);
}

HRESULT CKivMFVideoCaptureDevice::Init(int32_t index) {
    KivLogThis(2, "CKivMFVideoCaptureDevice::Init()");
    m_index = index;
    const HRESULT result = m_reader_sink->Initialize(&m_names);
    KivLogThis(2, "CKivMFVideoCaptureDevice::Init() ", SUCCEEDED(result) ? "Succeed!" : "Failed!");
    return result;
}

KivResult CKivMFVideoCaptureDevice::GetUniqueName(const char16_t** name) {
    if (!name) return ZEL_E_INVALIDARG;
    *name = reinterpret_cast<const char16_t*>(m_names.symbolic_link.c_str());
    return ZEL_S_OK;
}

KivResult CKivMFVideoCaptureDevice::GetUniqueNameUTF8(char* name, uint32_t* length) {
    if (!name || !length || *length == 0) return ZEL_E_INVALIDARG;
    if (*length < m_names.symbolic_link.size() * 2) return UINT32_MAX;
    const std::string text = KivWStringToString(m_names.symbolic_link);
    KivCopyText(text, name, *length);
    *length = static_cast<uint32_t>(std::min<size_t>(text.size(), *length - 1));
    return ZEL_S_OK;
}

// A name that doesn't fit counts as none.
KivResult CKivMFVideoCaptureDevice::GetFriendlyName(char* name, uint32_t* length) {
    if (!name || !length || *length == 0) return ZEL_E_INVALIDARG;
    const std::string text = KivWStringToString(WideView(m_names.friendly_name).substr(0, kLongestName));
    const bool fits = text.size() < *length;
    KivCopyText(fits ? text : "", name, *length);
    *length = fits ? static_cast<uint32_t>(text.size()) : 0;
    return ZEL_S_OK;
}

KivResult CKivMFVideoCaptureDevice::ReadName(const char* name, uint32_t length, KivWString* wide) const {
    if (!name || length == 0) return ZEL_E_INVALIDARG;
    if (m_names.symbolic_link.empty()) return ZEL_E_POINTER;
    *wide = KivStringToWString({name, length});
    return wide->empty() ? ZEL_E_OUTOFMEMORY : ZEL_S_OK;
}

// The same place in the machine may be named by another category of devices, and in other letters.
KivResult CKivMFVideoCaptureDevice::IsSameDeviceEx(const char* name, uint32_t length, uint8_t any_category) {
    KivWString other;
    if (const KivResult result = ReadName(name, length, &other); result != ZEL_S_OK) return result;
    const KivWString& own = m_names.symbolic_link;
    bool same = false;
    if (any_category == 0) {
        same = ToLower(own) == ToLower(other);
    } else {
        const size_t place = own.find(KIV_W("#{"));
        const size_t rest = place + kVideoCategory.size() + 1;
        same = place != KivWString::npos && place != 0 && own.compare(0, place, other, 0, place) == 0 &&
               (own.size() <= rest || other.size() <= rest ||
                ToLower(WideView(own).substr(rest)) == ToLower(WideView(other).substr(rest)));
        KivLogThis(2, "CKivMFVideoCaptureDevice::IsSameDevice iSubPos ", place, " nRet ", other.size(),
                   " wszLen ", own.size());
    }
    KivLogThis(2, "CKivMFVideoCaptureDevice::IsSameDevice(char *) ", same ? "Same..." : "Different...");
    return same ? ZEL_S_OK : ZEL_E_PLATFORM;
}

KivResult CKivMFVideoCaptureDevice::IsSameDevice(const char* name, uint32_t length) {
    KivWString other;
    const KivResult result = ReadName(name, length, &other);
    return result == ZEL_S_OK
               ? Compare(other, "CKivMFVideoCaptureDevice::IsSameDevice(char *) ", "Same, replace guid")
               : result;
}

KivResult CKivMFVideoCaptureDevice::IsSameDeviceW(const char16_t* name) {
    if (!name) return ZEL_E_INVALIDARG;
    if (m_names.symbolic_link.empty()) return ZEL_E_POINTER;
    return Compare(reinterpret_cast<const WCHAR*>(name), "CKivMFVideoCaptureDevice::IsSameDevice(void *) ",
                   "Same, replace GUID");
}

KivResult CKivMFVideoCaptureDevice::Compare(const KivWString& name, const char* caller,
                                            const char* replaced) const {
    const KivWString own = ToLower(m_names.symbolic_link);
    KivWString other = ToLower(WideView(name).substr(0, kLongestName));
    const char* answer = "Same...";
    if (own != other) {
        const size_t category = other.find(kCaptureCategory);
        if (category != KivWString::npos) other.replace(category, kCaptureCategory.size(), kVideoCategory);
        answer = own == other ? replaced : "Different...";
    }
    KivLogThis(2, caller, answer);
    return own == other ? ZEL_S_OK : ZEL_E_PLATFORM;
}

KivResult CKivMFVideoCaptureDevice::ReadFormats(Formats* formats) {
    return KivMFResultToCode(m_reader_sink->LoadDeviceCapabilities(&formats->capabilities));
}

int32_t CKivMFVideoCaptureDevice::ReadShutter() {
    LONG state = -1;
    return m_reader_sink->GetPrivacyState(&state) == S_OK ? static_cast<int32_t>(state) : -1;
}

}  // namespace torva
