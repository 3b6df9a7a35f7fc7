#include <algorithm>
#include <cstring>
#include <mutex>
#include <set>

#include "Direct3D9Device.h"
#include "Direct3D9Rules.h"
#include "KivFaults.h"
#include "KivLasting.h"

namespace Direct3D9 {

namespace {

struct Rules {
    std::mutex lock;  // guards all below
    KivTesting::Direct3D9Cards cards;
    std::vector<std::string> refusals;
    std::set<const void*> in_reset;
};
Rules& GetRules() {
    static KivLasting<Rules> rules;
    return *rules;
}

// There is one adapter for each monitor.
class CDirect3D9 : public CObject<IDirect3D9Ex> {
public:
    explicit CDirect3D9(bool is_extended) : m_is_extended(is_extended) {}

    UINT GetAdapterCount() override { return static_cast<UINT>(KivGetMonitors().size()); }

    HRESULT GetAdapterIdentifier(UINT adapter, DWORD, D3DADAPTER_IDENTIFIER9* identifier) override {
        if (const uint32_t fault = KivTakeFault("IDirect3D9::GetAdapterIdentifier"))
            return static_cast<HRESULT>(fault);
        const auto monitors = KivGetMonitors();
        const auto names = KivGetAdapters();
        if (adapter >= monitors.size() || monitors[adapter].adapter >= names.size())
            return Refuse("GetAdapterIdentifier");
        *identifier = {};
        std::strncpy(identifier->Driver, "driver.dll", sizeof(identifier->Driver) - 1);
        std::strncpy(identifier->Description, names[monitors[adapter].adapter].c_str(),
                     sizeof(identifier->Description) - 1);
        std::strncpy(identifier->DeviceName, "\\\\.\\DISPLAY", sizeof(identifier->DeviceName) - 1);
        identifier->DriverVersion.QuadPart = static_cast<LONGLONG>(GetCards().driver_version);
        return S_OK;
    }

    HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) override {
        if (const uint32_t fault = KivTakeFault("IDirect3D9::GetAdapterDisplayMode"))
            return static_cast<HRESULT>(fault);
        const auto monitors = KivGetMonitors();
        if (adapter >= monitors.size()) return Refuse("GetAdapterDisplayMode");
        const RECT& place = monitors[adapter].place;
        *mode = {static_cast<UINT>(place.right - place.left), static_cast<UINT>(place.bottom - place.top), 60,
                 GetCards().display};
        return S_OK;
    }

    HRESULT GetAdapterDisplayModeEx(UINT adapter, D3DDISPLAYMODEEX* mode, D3DDISPLAYROTATION*) override {
        if (mode->Size != sizeof(*mode)) return Refuse("GetAdapterDisplayModeEx");
        D3DDISPLAYMODE plain{};
        const HRESULT result = GetAdapterDisplayMode(adapter, &plain);
        *mode = {mode->Size,        plain.Width,  plain.Height,
                 plain.RefreshRate, plain.Format, D3DSCANLINEORDERING_UNKNOWN};
        return result;
    }

    HRESULT CheckDeviceFormat(UINT, D3DDEVTYPE, D3DFORMAT, DWORD, D3DRESOURCETYPE, D3DFORMAT format) override {
        return Answer(GetCards().surfaces, format);
    }
    HRESULT CheckDeviceFormatConversion(UINT, D3DDEVTYPE, D3DFORMAT source, D3DFORMAT) override {
        return Answer(GetCards().conversions, source);
    }

    HMONITOR GetAdapterMonitor(UINT adapter) override {
        const auto monitors = KivGetMonitors();
        return adapter < monitors.size() ? monitors[adapter].handle : nullptr;
    }

    HRESULT CreateDevice(UINT adapter, D3DDEVTYPE, HWND, DWORD, D3DPRESENT_PARAMETERS* parameters,
                         IDirect3DDevice9** device) override {
        CDevice* made = nullptr;
        const HRESULT result = Create("IDirect3D9::CreateDevice", adapter, parameters, &made);
        *device = made;
        return result;
    }
    HRESULT CreateDeviceEx(UINT adapter, D3DDEVTYPE, HWND, DWORD, D3DPRESENT_PARAMETERS* parameters,
                           D3DDISPLAYMODEEX*, IDirect3DDevice9Ex** device) override {
        CDevice* made = nullptr;
        const HRESULT result = Create("IDirect3D9Ex::CreateDeviceEx", adapter, parameters, &made);
        *device = made;
        return result;
    }

private:
    void* Find(REFIID) override { return nullptr; }

    static HRESULT Answer(const std::vector<std::string>& list, D3DFORMAT format) {
        const bool found = std::any_of(list.begin(), list.end(),
                                       [&](const std::string& letters) { return ToFormat(letters) == format; });
        return found ? S_OK : D3DERR_NOTAVAILABLE;
    }

    HRESULT Create(const char* call, UINT adapter, D3DPRESENT_PARAMETERS* parameters, CDevice** device) {
        if (adapter >= GetAdapterCount() ||
            GetWindowThreadProcessId(parameters->hDeviceWindow, nullptr) != GetCurrentThreadId())
            return Refuse(call);
        if (const uint32_t fault = KivTakeFault(call)) return static_cast<HRESULT>(fault);
        auto made = KivAdopt(new CDevice(GetCards(), m_is_extended));
        const HRESULT result = made->MakeBackBuffer(parameters);
        if (SUCCEEDED(result)) *device = made.Detach();
        return result;
    }

    KivDrawingObject m_counted;
    const bool m_is_extended;
};

}  // namespace

KivTesting::Direct3D9Cards GetCards() {
    std::lock_guard lock(GetRules().lock);
    return GetRules().cards;
}

void SetResetting(const void* device, bool is_resetting) {
    std::lock_guard lock(GetRules().lock);
    if (is_resetting) {
        GetRules().in_reset.insert(device);
    } else {
        GetRules().in_reset.erase(device);
    }
}

bool IsResetting(const void* device) {
    std::lock_guard lock(GetRules().lock);
    return GetRules().in_reset.contains(device);
}

HRESULT Refuse(const char* call) {
    std::lock_guard lock(GetRules().lock);
    GetRules().refusals.emplace_back(call);
    return D3DERR_INVALIDCALL;
}

}  // namespace Direct3D9

using namespace Direct3D9;

IDirect3D9* KivCreateDirect3D9() {
    return KivTakeFault("Direct3DCreate9") == 0 ? new CDirect3D9(false) : nullptr;
}

HRESULT KivCreateDirect3D9Ex(IDirect3D9Ex** object) {
    if (const uint32_t fault = KivTakeFault("Direct3DCreate9Ex")) return static_cast<HRESULT>(fault);
    *object = new CDirect3D9(true);
    return S_OK;
}

namespace KivTesting {

void SetDirect3D9Cards(const Direct3D9Cards& cards) {
    std::lock_guard lock(GetRules().lock);
    GetRules().cards = cards;
}

std::vector<std::string> TakeDirect3D9Refusals() {
    std::lock_guard lock(GetRules().lock);
    return std::exchange(GetRules().refusals, {});
}

}  // namespace KivTesting
