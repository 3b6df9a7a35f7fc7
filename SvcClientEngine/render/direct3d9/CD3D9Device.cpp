/*
 * Keeps a window's Direct3D 9 device together with a state that tells what has become of it.
 * Before drawing, FindObstacle compares the target with the device at hand; afterwards Present
 * shows the back buffer and notes what the system reports. Both only record in m_state that a
 * device must be reset or made anew. The work itself is done by Reset, or by Release and then
 * Create, when the caller gets to it. Init has to succeed before a device can be made, and
 * StateCode_Invalid is not left without another Init or Create.
 */
#include "CD3D9Device.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string_view>

#include "DrawerLog.h"

namespace torva {

namespace {

constexpr int32_t kFirstGoodVmwareVersion = 0x8000F;  // 8.15

// The length is bounded by the array, so a description without a terminator isn't read past its
// end.
std::string_view GetDescription(const D3DADAPTER_IDENTIFIER9& identifier) {
    return {identifier.Description, strnlen(identifier.Description, sizeof(identifier.Description))};
}

bool IsNvidiaAdapter(const D3DADAPTER_IDENTIFIER9& identifier) {
    constexpr std::string_view kName = "NVIDIA";
    const std::string_view text = GetDescription(identifier);
    // Only the adapter's text is raised to upper case, so kName must be in capitals. The unsigned
    // parameter matters: toupper is undefined for negative values, which a plain char above 127
    // may have.
    return std::search(text.begin(), text.end(), kName.begin(), kName.end(),
                       [](unsigned char a, char b) { return std::toupper(a) == b; }) != text.end();
}

}  // namespace

// Where this returns false on a new object, m_state keeps its first value, StateCode_Invalid, and
// FindObstacle answers kBroken.
bool CD3D9Device::Init(HWND window, HMONITOR monitor) {
    if (!m_factory.IsAvailable()) return false;
    m_direct3d = m_factory.CreateDirect3D9Wrapper();
    if (!m_direct3d || !LookAtAdapters()) return false;
    m_window = window;
    m_monitor = monitor;
    m_state = StateCode_Uncreated;
    return true;
}

void CD3D9Device::UnInit() {
    // The device goes before the object that made it, the same order in which the members are
    // destroyed.
    Release();
    m_direct3d.reset();
    m_state = StateCode_Invalid;
    m_window = nullptr;
    m_monitor = nullptr;
}

// False only if an adapter's driver is too old to be used at all. An adapter that can't be
// identified is logged and passed over.
bool CD3D9Device::LookAtAdapters() {
    const UINT count = GetDirect3D()->GetAdapterCount();
    for (UINT adapter = 0; adapter < count; adapter++) {
        D3DADAPTER_IDENTIFIER9 identifier{};
        if (FAILED(GetDirect3D()->GetAdapterIdentifier(adapter, 0, &identifier))) {
            KivLogDrawer(1, "CDirect3D9ExDraw::InitD3D9Ex get adapter info, cannot get right adapter info");
            continue;
        }
        const std::string_view description = GetDescription(identifier);
        KivLogDrawer(2, "CDirect3D9ExDraw::InitD3D9Ex adapter info, adapter index = ", adapter,
                     ", adapter driver = ", identifier.Driver, ", adapter description = ", description,
                     ",adapter device = ", identifier.DeviceName);
        if (description == "Intel(R) Q35 Express Chipset Family") {
            // The restriction counts only if this is the first adapter. Either way the search ends
            // here, and later adapters are neither logged nor tested.
            m_takes_only_rgb = adapter == 0;
            break;
        }
        if (description.find("VMware") != std::string_view::npos &&
            identifier.DriverVersion.QuadPart >> 32 < kFirstGoodVmwareVersion) {
            KivLogDrawer(1, "CDirect3D9ExDraw::InitD3D9Ex find a VMware device which driver version is low");
            return false;
        }
    }
    return true;
}

// Leaves m_state and m_monitor as they are. If nothing is created afterwards, FindObstacle sees
// the missing device and sets StateCode_Uncreated, unless the state is StateCode_Invalid.
void CD3D9Device::Release() {
    m_device.reset();
    m_parameters = {};
    m_caps = {};
    m_needs_check = false;
}

bool CD3D9Device::CanShareResources() const {
    // Without a device m_caps is all zero and would deny sharing, so until there is one the answer
    // rests on the wrapper alone.
    return m_direct3d && m_direct3d->CanShareResources() &&
           (!m_device || (m_caps.Caps2 & D3DCAPS2_CANSHARERESOURCE) != 0);
}

HRESULT CD3D9Device::GetDisplay(const char* trace, HMONITOR monitor, UINT* adapter, D3DFORMAT* format) const {
    const UINT count = GetDirect3D()->GetAdapterCount();
    *adapter = 0;
    while (*adapter < count && GetDirect3D()->GetAdapterMonitor(*adapter) != monitor) ++*adapter;
    // A monitor that no adapter reports, such as one just unplugged, falls back to the first
    // adapter.
    if (*adapter == count) *adapter = 0;
    D3DDISPLAYMODEEX mode{};
    mode.Size = sizeof(mode);
    const HRESULT result = m_direct3d->GetAdapterDisplayModeEx(*adapter, &mode);
    *format = mode.Format;
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::", trace,
                     "(), GetAdapterDisplayModeEx failed! errorcode = ", result);
    }
    return result;
}

// The order of the tests matters: what needs a new device is looked for before what a reset can
// cure, and the device itself is asked last, when nothing else stands in the way.
CD3D9Device::Obstacle CD3D9Device::FindObstacle(HMONITOR monitor, UINT width, UINT height) {
    if (m_state == StateCode_Invalid) return Obstacle::kBroken;
    if (!m_device) {
        m_state = StateCode_Uncreated;
        KivLogDrawerEvery(30, 2, "CDirect3D9ExDraw::CheckAndRecoverD3D9ExObjects(), NULL == m_lpD3D9ExDevice.");
        return Obstacle::kNotReady;
    }
    if (monitor != m_monitor) {
        m_state = StateCode_NeedRecreate;
        KivLogDrawer(2, "CDirect3D9ExDraw::CheckAndRecoverD3D9ExObjects(), monitor change! ", m_monitor, " -> ",
                     monitor);
        return Obstacle::kNotReady;
    }
    // Must come before the size test. Otherwise a lost device whose window was also resized could
    // be turned from StateCode_NeedRecreate to StateCode_NeedReset.
    if (m_state == StateCode_NeedRecreate) return Obstacle::kNotReady;
    if (width != m_parameters.BackBufferWidth || height != m_parameters.BackBufferHeight) {
        m_state = m_direct3d->CanResetOnResize() ? StateCode_NeedReset : StateCode_NeedRecreate;
        KivLogDrawer(2, "CDirect3D9ExDraw::CheckAndRecoverD3D9ExObjects(), window size change! (",
                     m_parameters.BackBufferWidth, ",", m_parameters.BackBufferHeight, ")->(", width, ",",
                     height, ")");
        return Obstacle::kNotReady;
    }
    if (m_state == StateCode_NeedReset) return Obstacle::kNotReady;
    // Normally the device is asked only after Present has reported a change, unless the wrapper
    // wants it for every frame.
    if (!m_needs_check && !m_direct3d->NeedsDeviceCheckEachFrame()) return Obstacle::kNone;
    const Obstacle found = CheckDevice();
    // While the window is hidden the check stays on, so that a later call notices when it shows
    // again. Any other answer ends it.
    m_needs_check = found == Obstacle::kOccluded;
    return found;
}

// Turns the device's answer into a state and an obstacle. Success and unlisted errors leave
// m_state alone; such an error is still reported as kBroken. IsLost uses this too, so asking there
// can change the state.
CD3D9Device::Obstacle CD3D9Device::CheckDevice() {
    const HRESULT result = m_device->CheckDeviceState(m_window);
    switch (result) {
        case S_PRESENT_MODE_CHANGED:
            m_state = StateCode_NeedReset;
            KivLogDrawer(2,
                         "CDirect3D9ExDraw::CheckDevice(), CheckDeviceState S_PRESENT_MODE_CHANGED. m_hwnd = ",
                         m_window, " m_hmon = ", m_monitor);
            return Obstacle::kNotReady;
        case S_PRESENT_OCCLUDED:
            m_state = StateCode_Occluded;
            KivLogDrawerEvery(60, 2,
                              "CDirect3D9ExDraw::CheckDevice(), CheckDeviceState S_PRESENT_OCCLUDED. m_hWnd = ",
                              m_window, " m_hmon = ", m_monitor);
            return Obstacle::kOccluded;
        case D3DERR_DEVICELOST:
        case D3DERR_DEVICENOTRESET:  // plain Direct3D 9, once a lost device could be had again
            m_state = StateCode_NeedRecreate;
            KivLogDrawer(1, "CDirect3D9ExDraw::CheckDevice(), CheckDeviceState D3DERR_DEVICELOST.");
            return Obstacle::kNotReady;
        case D3DERR_DEVICEHUNG:
            m_state = StateCode_NeedRecreate;
            KivLogDrawer(1, "CDirect3D9ExDraw::CheckDevice(), CheckDeviceState D3DERR_DEVICEHUNG.");
            return Obstacle::kNotReady;
        case D3DERR_DEVICEREMOVED:
            m_state = StateCode_Invalid;
            KivLogDrawer(1, "CDirect3D9ExDraw::CheckDevice(), CheckDeviceState D3DERR_DEVICEREMOVED!");
            return Obstacle::kBroken;
        default:
            if (SUCCEEDED(result)) return Obstacle::kNone;
            KivLogDrawer(0, "CDirect3D9ExDraw::CheckDevice(), CheckDeviceState failed! errorcode = ", result);
            return Obstacle::kBroken;
    }
}

// Keeps the device and changes only its back buffer, to the new size and the desktop's present
// format. On failure the state stays StateCode_NeedReset and m_parameters still describes the old
// buffer.
bool CD3D9Device::Reset(UINT width, UINT height) {
    if (m_state != StateCode_NeedReset) return false;
    KivLogDrawer(2, "CDirect3D9ExDraw::PrepareD3D9ExObjects(), m_stateCode = StateCode_NeedReset");
    D3DPRESENT_PARAMETERS wanted = m_parameters;
    UINT adapter;
    if (FAILED(GetDisplay("Reset", m_monitor, &adapter, &wanted.BackBufferFormat))) return false;
    wanted.BackBufferWidth = width;
    wanted.BackBufferHeight = height;
    D3DPRESENT_PARAMETERS given = wanted;  // the sizes come back as 0
    const HRESULT result = m_device->ResetEx(&given);
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::Reset(), ResetEx failed! errorcode = ", result);
        return false;
    }
    // The copy that was passed in may have come back with sizes of 0. Stored here, they would
    // differ from the target at the next FindObstacle and ask for a reset again and again.
    m_parameters = wanted;
    m_state = StateCode_Ready;
    return true;
}

// Ends in StateCode_Ready or StateCode_Invalid, with nothing between: a device that can't be
// created is not tried again by way of FindObstacle.
void CD3D9Device::Create(HMONITOR monitor, UINT width, UINT height) {
    KivLogDrawer(2, "CDirect3D9ExDraw::PrepareD3D9ExObjects(), m_stateCode = ",
                 m_state == StateCode_Uncreated ? "StateCode_Uncreated" : "StateCode_NeedRecreate");
    const HRESULT result = CreateDevice(monitor, width, height);
    m_state = SUCCEEDED(result) ? StateCode_Ready : StateCode_Invalid;
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::PrepareD3D9ExObjects(), CreateDevice failed! errorcode = ", result);
    }
}

HRESULT CD3D9Device::CreateDevice(HMONITOR monitor, UINT width, UINT height) {
    D3DPRESENT_PARAMETERS wanted{};
    UINT adapter;
    HRESULT result = GetDisplay("CreateDevice", monitor, &adapter, &wanted.BackBufferFormat);
    if (FAILED(result)) return result;
    wanted.BackBufferWidth = width;
    wanted.BackBufferHeight = height;
    wanted.SwapEffect = D3DSWAPEFFECT_COPY;  // with any other the rectangles of PresentEx don't count
    wanted.hDeviceWindow = m_window;
    wanted.Windowed = TRUE;
    wanted.Flags = D3DPRESENTFLAG_VIDEO;
    // Presenting doesn't wait for the vertical retrace, so it doesn't hold up the calling thread
    // for a refresh.
    wanted.PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE;
    D3DPRESENT_PARAMETERS given = wanted;
    result = m_direct3d->CreateDeviceEx(
        adapter, D3DCREATE_FPU_PRESERVE | D3DCREATE_SOFTWARE_VERTEXPROCESSING | D3DCREATE_NOWINDOWCHANGES,
        &given, &m_device);
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::CreateDevice(), CreateDeviceEx failed! errorcode = ", result);
        return result;
    }
    result = GetDevice()->GetDeviceCaps(&m_caps);
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::CreateDevice(), GetDeviceCaps failed! errorcode = ", result);
        return result;
    }
    // Recorded only now that the device and its caps are there. From here on FindObstacle measures
    // targets against this size and this monitor.
    m_parameters = wanted;
    m_monitor = monitor;
    D3DADAPTER_IDENTIFIER9 identifier{};
    // Only a hint about the adapter: if it can't be identified the answer is false, and the
    // creation still succeeds.
    m_is_nvidia =
        SUCCEEDED(GetDirect3D()->GetAdapterIdentifier(adapter, 0, &identifier)) && IsNvidiaAdapter(identifier);
    return result;
}

// Null on failure. The caller holds a reference to the surface and must give it up before a reset,
// which plain Direct3D 9 refuses while the back buffer is in use.
KivPtr<IDirect3DSurface9> CD3D9Device::GetBackBuffer() const {
    KivPtr<IDirect3DSurface9> surface;
    const HRESULT result = GetDevice()->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, surface.Out());
    if (SUCCEEDED(result)) return surface;
    KivLogDrawer(0, "CDirect3D9ExDraw::GetBackBuffer(), GetBackBuffer failed! errorcode = ", result);
    return {};
}

// True also for a lost or hung device, a hidden window and a changed mode, though the picture may
// not have been shown: those can be mended, and m_state says how. False is left for a removed
// device and for unlisted errors.
bool CD3D9Device::Present(const RECT* source, const RECT* target) {
    const HRESULT result = m_device->PresentEx(source, target);
    switch (result) {
        case S_PRESENT_MODE_CHANGED:
            m_state = StateCode_NeedReset;
            KivLogDrawer(2,
                         "CDirect3D9ExDraw::Present(), PresentEx S_PRESENT_MODE_CHANGED. m_hWnd = ", m_window,
                         " m_hmon = ", m_monitor);
            break;
        case S_PRESENT_OCCLUDED:
            m_state = StateCode_Occluded;
            KivLogDrawer(2, "CDirect3D9ExDraw::Present(), PresentEx S_PRESENT_OCCLUDED.");
            break;
        case D3DERR_DEVICELOST:
            m_state = StateCode_NeedRecreate;
            KivLogDrawer(1, "CDirect3D9ExDraw::Present(), PresentEx D3DERR_DEVICELOST.");
            break;
        case D3DERR_DEVICEHUNG:
            m_state = StateCode_NeedRecreate;
            KivLogDrawer(1, "CDirect3D9ExDraw::Present(), PresentEx D3DERR_DEVICEHUNG.");
            break;
        case D3DERR_DEVICEREMOVED:
            m_state = StateCode_Invalid;
            KivLogDrawer(0, "CDirect3D9ExDraw::Present(), PresentEx D3DERR_DEVICEREMOVED!");
            return false;
        default:
            if (SUCCEEDED(result)) return true;
            KivLogDrawer(0, "CDirect3D9ExDraw::Present(), PresentEx failed! errorcode = ", result);
            return false;
    }
    // Reached by the cases that can be mended. It matters most for a hidden window, since
    // StateCode_Occluded alone stops nothing in FindObstacle: the next call has to ask the device.
    m_needs_check = true;
    return true;
}

}  // namespace torva
