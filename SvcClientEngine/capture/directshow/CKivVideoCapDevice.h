#pragma once

#include "CKivBaseVideoCapDevice.h"
#include "DShowTypes.h"
#include "KoInterface.h"

namespace torva {

// A camera as DirectShow lists it. What is read from its driver lies ready from the first question on.
class CKivVideoCapDevice final : public CKivBaseVideoCapDevice {
public:
    explicit CKivVideoCapDevice(IMoniker* moniker);

    // Some programs pose as cameras and can't be used as such.
    bool IsDenylistedDevice();
    // The camera's own part of a graph. Binding anew gives the filter that this call bound; without it, one
    // that an earlier call did, if there is any. Null: it couldn't be bound; *result tells why.
    KivPtr<IBaseFilter> GetBaseFilter_i(bool rebind, HRESULT* result);
    KivWString GetFriendlyNameW();  // empty: it can't be read
    KivWString GetDisplayNameW();
    KivWString GetUniqueNameString() override;

    KivResult GetUniqueName(const char16_t** name) override;
    KivResult GetUniqueNameUTF8(char* name, uint32_t* length) override;
    KivResult GetFriendlyName(char* name, uint32_t* length) override;
    KivResult IsSameDeviceEx(const char*, uint32_t, uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult IsSameDevice(const char* name, uint32_t length) override;
    KivResult IsSameDeviceW(const char16_t* name) override;
    KivResult HasPropertyPage() override;
    KivResult ShowPropertyPage(const char* title, uint32_t title_length, void* parent_window) override;
    KivResult GetDriverVersion(char* instance, uint32_t* instance_length, char* version,
                               uint32_t* version_length) override;

private:
    // Read once and then kept: callers hold pointers to it.
    struct Name {
        KivWString text;
        bool known = false;
    };

    ~CKivVideoCapDevice() override;
    KivResult ReadFormats(Formats* formats) override;
    void TraceFormats(const KivCameraCapabilities& capabilities) override;
    int32_t ReadShutter() override;

    KivResult FillDisplayName();
    KivResult FillDevicePath();
    KivResult FillFriendlyName();
    KivResult FillProperty(Name& name, LPCWSTR property, const char* function);
    KivResult Keep(Name& name, KivWString text);
    KivWString GetKept(const Name& name) const;
    bool IsKept(const Name& name) const;

    const KivPtr<IMoniker> m_moniker;
    mutable std::mutex m_mutex;  // guards what follows
    Name m_display_name;
    Name m_device_path;
    Name m_friendly_name;
    KivPtr<IBaseFilter> m_filter;
};

}  // namespace torva
