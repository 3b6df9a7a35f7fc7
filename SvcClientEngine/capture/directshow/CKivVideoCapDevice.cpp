#include "CKivVideoCapDevice.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "DriverGuard.h"
#include "InterfaceHookFactory.h"
#include "KivDriverCall.h"
#include "KivLog.h"
#include "KivTaskMemory.h"

namespace torva {

namespace {

constexpr std::string_view kCaptureCategory = "#{65e8773d-8f56-11d0-a3b9-00a0c9223196}";
constexpr std::string_view kVideoCategory = "#{6994ad05-93ef-11d0-a3cc-00a0c9223196}";
static_assert(kCaptureCategory.size() == kVideoCategory.size());

// A driver's name, and with it its place in the registry: letters by their case in ASCII alone.
char Lower(char letter) {
    return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;
}
bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, Lower, Lower);
}
size_t FindIgnoringCase(std::string_view text, std::string_view wanted) {
    const auto found = std::search(text.begin(), text.end(), wanted.begin(), wanted.end(),
                                   [](char a, char b) { return Lower(a) == Lower(b); });
    return found == text.end() ? text.npos : found - text.begin();
}

// The whole text or nothing, with a zero behind it where there is room, or where it must have one. Without a
// buffer only the length is asked for.
KivResult Give(std::string_view text, bool needs_end, char* buffer, uint32_t* length) {
    const uint32_t room = buffer ? *length : 0;
    if (room != 0 && text.size() + needs_end > room) text = "";
    *length = static_cast<uint32_t>(text.size());
    if (room == 0) return ZEL_S_OK;
    std::memcpy(buffer, text.data(), text.size());
    if (text.size() < room) buffer[text.size()] = 0;
    return ZEL_S_OK;
}

// What a property bag gives.
struct Value : VARIANT {
    Value() { VariantInit(this); }
    ~Value() { VariantClear(this); }
    Value(const Value&) = delete;
    Value& operator=(const Value&) = delete;
};

// A text of the registry, which may lack its final zero.
KivWString ReadRegistryText(const KivWString& path, LPCWSTR name) {
    HKEY key = nullptr;
    if (RegOpenKeyExW(HKEY_LOCAL_MACHINE, path.c_str(), 0, KEY_QUERY_VALUE, &key) != ERROR_SUCCESS) return {};
    DWORD type = 0, size = 0;
    LSTATUS result = RegQueryValueExW(key, name, nullptr, &type, nullptr, &size);
    KivWString text(size / sizeof(WCHAR), 0);
    size = static_cast<DWORD>(text.size() * sizeof(WCHAR));
    if (result == ERROR_SUCCESS)
        result = RegQueryValueExW(key, name, nullptr, &type, reinterpret_cast<LPBYTE>(text.data()), &size);
    RegCloseKey(key);
    if (result != ERROR_SUCCESS || type != REG_SZ) return {};
    text.resize(std::min(text.find(WCHAR{0}), text.size()));
    return text;
}

// The name that the system shows for a USB camera, or nothing. It may stand behind a reference to the driver's
// own texts.
KivWString GetUsbName(const KivWString& device_path) {
    const std::string path = KivWStringToString(device_path);
    const size_t usb = FindIgnoringCase(path, "usb");
    if (usb == path.npos || usb + 4 > path.size()) return {};
    const size_t middle = path.find('#', usb + 4);
    const size_t end = middle == path.npos ? middle : path.find('#', middle + 1);
    if (end == path.npos || middle == usb + 4 || end == middle + 1) return {};
    const std::string key = "System\\CurrentControlSet\\Enum\\USB\\" + path.substr(usb + 4, middle - usb - 4) +
                            "\\" + path.substr(middle + 1, end - middle - 1);
    const KivWString name = ReadRegistryText(KivStringToWString(key), KIV_W("FriendlyName"));
    return name.substr(name.rfind(KIV_W(';')) + 1);
}

// What lies between the last '?' of a device path and the brace after it.
std::string_view GetInstance(std::string_view path) {
    for (size_t mark = path.rfind('?'); mark != path.npos;
         mark = mark == 0 ? path.npos : path.rfind('?', mark - 1)) {
        const std::string_view rest = path.substr(mark + 1);
        const size_t end = rest.empty() ? rest.npos : rest.find('{', 1);
        if (end == rest.npos) continue;
        const std::string_view instance = rest.substr(0, end);
        if (instance.find_first_of(" \t\r\n\f\v") == instance.npos) return instance;
    }
    return {};
}

bool ReadDriverValue(const std::string& path, const char* name, std::string* value) {
    const auto key =
        InterfaceHookFactory<IRegConfig>::Create(HKEY_LOCAL_MACHINE, path.c_str(), KEY_QUERY_VALUE);
    ConfigData data;
    if (!key || key->Read(name, IRegConfig::kText, data) != 0) return false;
    *value = data.ToString();
    return true;
}

}  // namespace

CKivVideoCapDevice::CKivVideoCapDevice(IMoniker* moniker)
    : CKivBaseVideoCapDevice(
          {.name = "CKivVideoCapDevice",
           .aged = "CKivVideoCaptureDevice::InitCapCapability(), failed or cache has aged, ret=",
           .key_prefix = "DShow_",
           .cache = &CCameraCapabilityCache::GetInstance,
           .counts_failures = false}),
      m_moniker(moniker) {}

CKivVideoCapDevice::~CKivVideoCapDevice() {
    KivLogThis(2, "KivVideoCapDevice::~CKivVideoCapDevice DShow");
    KivLogThis(2, "CKivVideoCapDevice::Uninit()");
    WaitForQuery();
    // Its driver may hang, and this thread be the timers' own.
    if (IBaseFilter* const filter = m_filter.Detach())
        KivCallDriver([filter] { filter->Release(); }, kKivLongestCallMs);
}

bool CKivVideoCapDevice::IsDenylistedDevice() {
    const std::string name = KivWStringToString(GetFriendlyNameW());
    if (name == "VDP Source" || name == "Hava Video Device" || name == "Hava Remote Video Device") {
        KivLog(0, "CKivVideoCapDevice::IsDenylistedDevice VDP Source don't support");
        return true;
    }
    constexpr std::string_view kDenied[] = {
        "@device:sw:{860BB310-5D01-11D0-BD3B-00A0C911CE86}\\{80FDF9B0-32FD-457b-8BE7-D367F3854959}",
        "@device:sw:{860BB310-5D01-11D0-BD3B-00A0C911CE86}\\{80FDF9B1-32FD-457b-8BE7-D367F3854959}",
    };
    const std::string display_name = KivWStringToString(GetDisplayNameW());
    const auto is_same = [&](std::string_view denied) { return EqualsIgnoringCase(denied, display_name); };
    if (std::ranges::none_of(kDenied, is_same)) return false;
    KivLog(1, "This is denylisted device... (", display_name, ")");
    return true;
}

KivPtr<IBaseFilter> CKivVideoCapDevice::GetBaseFilter_i(bool rebind, HRESULT* result) {
    *result = S_OK;
    if (!rebind) {
        std::lock_guard lock(m_mutex);
        if (m_filter) return m_filter;
    }
    KivPtr<IBaseFilter> filter;
    try {
        *result = m_moniker->BindToObject(nullptr, nullptr, IID_IBaseFilter, KivOut(filter));
    } catch (...) {  // of the driver's
        *result = E_UNEXPECTED;
        KivLog(0, "Exception raised in DShow getBaseFilter");
        return nullptr;
    }
    if (FAILED(*result) || !filter) {
        KivLog(0, "CCapSource::GetBaseFilter() BindToObject Failed, hr = ", *result);
        if (SUCCEEDED(*result)) *result = E_FAIL;
        return nullptr;
    }
    KivPtr<IBaseFilter> replaced = filter;
    std::lock_guard lock(m_mutex);
    std::swap(m_filter, replaced);
    return filter;
}

KivResult CKivVideoCapDevice::Keep(Name& name, KivWString text) {
    std::lock_guard lock(m_mutex);
    if (!std::exchange(name.known, true)) name.text = std::move(text);
    return ZEL_S_OK;
}
KivWString CKivVideoCapDevice::GetKept(const Name& name) const {
    std::lock_guard lock(m_mutex);
    return name.text;
}
bool CKivVideoCapDevice::IsKept(const Name& name) const {
    std::lock_guard lock(m_mutex);
    return name.known;
}

KivResult CKivVideoCapDevice::FillDisplayName() {
    if (IsKept(m_display_name)) return ZEL_S_OK;
    LPOLESTR found = nullptr;
    const HRESULT result = m_moniker->GetDisplayName(nullptr, nullptr, &found);
    const KivTaskMemory<OLECHAR> name(found);
    if (FAILED(result) || !name) {
        KivLog(0, "CKivVideoCapDevice::FillDisplayName() GetDisplayName Failed,hr=", result);
        return ZEL_E_FAIL;
    }
    return Keep(m_display_name, name.get());
}

KivResult CKivVideoCapDevice::FillProperty(Name& name, LPCWSTR property, const char* function) {
    if (IsKept(name)) return ZEL_S_OK;
    KivPtr<IPropertyBag> properties;
    HRESULT result = m_moniker->BindToStorage(nullptr, nullptr, IID_IPropertyBag, KivOut(properties));
    if (FAILED(result) || !properties) {
        KivLog(0, "CKivVideoCapDevice::", function, "() BindToStorage Failed,hr=", result);
        return ZEL_E_FAIL;
    }
    Value value;
    result = properties->Read(property, &value, nullptr);
    if (SUCCEEDED(result) && value.vt == VT_BSTR)
        return Keep(name, KivWString(value.bstrVal, SysStringLen(value.bstrVal)));
    KivLog(0, "CKivVideoCapDevice::", function, "() pProp->Read Failed,hr=", result);
    return ZEL_E_FAIL;
}

KivResult CKivVideoCapDevice::FillDevicePath() {
    return FillProperty(m_device_path, KIV_W("DevicePath"), "FillDevicePath");
}

KivResult CKivVideoCapDevice::FillFriendlyName() {
    if (IsKept(m_friendly_name)) return ZEL_S_OK;
    Name name;
    const KivResult result = FillProperty(name, KIV_W("FriendlyName"), "FillFriendlyName");
    if (result != ZEL_S_OK) return result;
    if (FillDevicePath() == ZEL_S_OK) {
        KivWString usb_name = GetUsbName(GetKept(m_device_path));
        if (!usb_name.empty()) name.text = std::move(usb_name);
    }
    return Keep(m_friendly_name, std::move(name.text));
}

KivWString CKivVideoCapDevice::GetFriendlyNameW() {
    return FillFriendlyName() == ZEL_S_OK ? GetKept(m_friendly_name) : KivWString();
}
KivWString CKivVideoCapDevice::GetDisplayNameW() {
    return FillDisplayName() == ZEL_S_OK ? GetKept(m_display_name) : KivWString();
}
KivWString CKivVideoCapDevice::GetUniqueNameString() {
    return FillDevicePath() == ZEL_S_OK ? GetKept(m_device_path) : GetDisplayNameW();
}

KivResult CKivVideoCapDevice::GetUniqueName(const char16_t** name) {
    if (!name) return ZEL_E_INVALIDARG;
    const bool has_path = FillDevicePath() == ZEL_S_OK;
    const KivResult result = has_path ? ZEL_S_OK : FillDisplayName();
    if (result != ZEL_S_OK) return result;
    std::lock_guard lock(m_mutex);
    *name = reinterpret_cast<const char16_t*>((has_path ? m_device_path : m_display_name).text.c_str());
    return ZEL_S_OK;
}

KivResult CKivVideoCapDevice::GetUniqueNameUTF8(char* name, uint32_t* length) {
    if (!length) return ZEL_E_INVALIDARG;
    const char16_t* found = nullptr;
    const KivResult result = GetUniqueName(&found);
    return result != ZEL_S_OK ? result : Give(KivWStringToString(GetUniqueNameString()), false, name, length);
}

KivResult CKivVideoCapDevice::GetFriendlyName(char* name, uint32_t* length) {
    if (!length) return ZEL_E_INVALIDARG;
    const KivResult result = FillFriendlyName();
    return result != ZEL_S_OK ? result : Give(KivWStringToString(GetFriendlyNameW()), true, name, length);
}

// A camera is also known by the name that notices of plugged devices give it.
KivResult CKivVideoCapDevice::IsSameDevice(const char* name, uint32_t length) {
    if (!name || length == 0) return ZEL_E_INVALIDARG;
    const std::string_view wanted(name, length);
    std::string own = KivWStringToString(GetUniqueNameString());
    if (own.empty()) return ZEL_E_FAIL;
    if (EqualsIgnoringCase(own, wanted)) return ZEL_S_OK;
    const size_t category = FindIgnoringCase(own, kCaptureCategory);
    if (category == own.npos) return ZEL_E_PLATFORM;
    own.replace(category, kVideoCategory.size(), kVideoCategory);
    return EqualsIgnoringCase(own, wanted) ? ZEL_S_OK : ZEL_E_PLATFORM;
}

KivResult CKivVideoCapDevice::IsSameDeviceW(const char16_t* name) {
    if (!name) return ZEL_E_INVALIDARG;
    const std::string narrow = KivWStringToString(reinterpret_cast<LPCWSTR>(name));
    return narrow.empty() ? ZEL_E_PLATFORM : IsSameDevice(narrow.data(), static_cast<uint32_t>(narrow.size()));
}

KivResult CKivVideoCapDevice::HasPropertyPage() {
    HRESULT result = S_OK;
    const auto filter = GetBaseFilter_i(false, &result);
    return filter ? KivHasPropertyPage(filter.Get()) : KivMapDShowResult(result);
}

KivResult CKivVideoCapDevice::ShowPropertyPage(const char* title, uint32_t title_length, void* parent_window) {
    HRESULT result = S_OK;
    const auto filter = GetBaseFilter_i(false, &result);
    if (!filter) return KivMapDShowResult(result);
    return KivShowPropertyPage(filter.Get(), title, title_length, parent_window);
}

int32_t CKivVideoCapDevice::ReadShutter() {
    constexpr LONG kPrivacy = 8;
    HRESULT result = S_OK;
    const auto control =
        KivQueryObject<IAMCameraControl>(GetBaseFilter_i(false, &result).Get(), IID_IAMCameraControl);
    LONG state = -1, flags = 0;
    if (control) control->Get(kPrivacy, &state, &flags);
    return state;
}

KivResult CKivVideoCapDevice::GetDriverVersion(char* instance, uint32_t* instance_length, char* version,
                                               uint32_t* version_length) {
    if (!instance_length || !version_length) return ZEL_E_INVALIDARG;
    // The length that is needed is told if the room doesn't do.
    const auto give = [](std::string_view text, char* buffer, uint32_t* length) {
        const uint32_t room = std::exchange(*length, static_cast<uint32_t>(text.size()));
        if (room < text.size()) return false;
        if (buffer) std::memcpy(buffer, text.data(), text.size());
        return true;
    };
    const std::string name = KivWStringToString(GetUniqueNameString());
    const std::string_view found = GetInstance(name);
    if (found.empty() || !give(found, instance, instance_length)) return ZEL_E_FAIL;
    std::string path = "SYSTEM\\CURRENTCONTROLSET\\ENUM" + std::string(found);
    std::ranges::replace(path, '#', '\\');
    std::string driver, text;
    if (!ReadDriverValue(path, "Driver", &driver) ||
        !ReadDriverValue("SYSTEM\\CurrentControlSet\\Control\\Class\\" + driver, "DriverVersion", &text))
        return ZEL_E_FAIL;
    return give(text, version, version_length) ? ZEL_S_OK : ZEL_E_FAIL;
}

}  // namespace torva
