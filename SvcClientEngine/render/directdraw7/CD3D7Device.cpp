#include "CD3D7Device.h"

#include "KivLog.h"

namespace torva {

namespace {

struct MonitorSearch {
    HMONITOR monitor;
    GUID device;
};

// Where there is one monitor alone, its device has no id.
GUID FindDevice(HMONITOR monitor) {
    MonitorSearch search{monitor, {}};
    const LPDDENUMCALLBACKEXA compare = [](GUID* id, LPSTR, LPSTR, LPVOID context, HMONITOR found) -> BOOL {
        auto* const wanted = static_cast<MonitorSearch*>(context);
        if (!id || !found || found != wanted->monitor) return TRUE;
        wanted->device = *id;
        return FALSE;
    };
    const HRESULT hr = DirectDrawEnumerateExA(compare, &search, DDENUM_ATTACHEDSECONDARYDEVICES);
    if (FAILED(hr)) KivLog(0, "DirectDrawEnumerateEx failed! errorcode = ", hr);
    return search.device;
}

}  // namespace

bool CD3D7Device::Create(HMONITOR monitor) {
    Release();
    if (Open(monitor)) return true;
    Release();
    return false;
}

void CD3D7Device::Release() {
    m_direct_3d.Reset();
    m_direct_draw.Reset();
    m_monitor = nullptr;
    m_mirrors = 0;
}

bool CD3D7Device::Open(HMONITOR monitor) {
    GUID id = FindDevice(monitor);
    const bool is_own = !(id == GUID{});
    HRESULT hr = DirectDrawCreateEx(is_own ? &id : nullptr, reinterpret_cast<void**>(m_direct_draw.Out()),
                                    IID_IDirectDraw7, nullptr);
    if (FAILED(hr)) {
        KivLog(0, "DirectDrawCreateEx failed! errorcode = ", hr);
        return false;
    }
    if (!TestCapabilities()) return false;
    hr = m_direct_draw->SetCooperativeLevel(nullptr, DDSCL_NORMAL | DDSCL_FPUPRESERVE);
    if (FAILED(hr)) {
        KivLog(0, "SetCooperativeLevel failed! errorcode = ", hr);
        return false;
    }
    hr = m_direct_draw->QueryInterface(IID_IDirect3D7, reinterpret_cast<void**>(m_direct_3d.Out()));
    if (FAILED(hr)) {
        KivLog(0, "QueryInterface IID_IDirect3D7 failed! errorcode = ", hr);
        return false;
    }
    m_has_own_origin = is_own;
    m_monitor = monitor;
    return true;
}

bool CD3D7Device::TestCapabilities() {
    DDCAPS caps{};
    caps.dwSize = sizeof(caps);
    HRESULT hr = m_direct_draw->GetCaps(&caps, nullptr);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::TestDDCapabilities(), GetCaps failed! errorcode = ", hr);
        return false;
    }
    if ((caps.dwCaps & DDCAPS_NOHARDWARE) != 0) {
        KivLog(0, "CDirect3D7Draw::TestDDCapabilities(), has DDCAPS_NOHARDWARE");
        return false;
    }
    const struct {
        DWORD has;
        DWORD needed;
        const char* name;
    } tests[] = {
        {caps.dwCaps, DDCAPS_3D, "DDCAPS_3D"},
        {caps.dwCaps, DDCAPS_COLORKEY, "DDCAPS_COLORKEY"},
        {caps.dwCKeyCaps, DDCKEYCAPS_SRCBLT, "DDCKEYCAPS_SRCBLT"},
        {caps.dwCaps, DDCAPS_BLT, "DDCAPS_BLT"},
        {caps.dwCaps, DDCAPS_BLTCOLORFILL, "DDCAPS_BLTCOLORFILL"},
        {caps.dwCaps, DDCAPS_BLTSTRETCH, "DDCAPS_BLTSTRETCH"},
        {caps.dwFXCaps, DDFXCAPS_BLTSHRINKX, "DDFXCAPS_BLTSHRINKX"},
        {caps.dwFXCaps, DDFXCAPS_BLTSHRINKY, "DDFXCAPS_BLTSHRINKY"},
        {caps.dwFXCaps, DDFXCAPS_BLTSTRETCHX, "DDFXCAPS_BLTSTRETCHX"},
        {caps.dwFXCaps, DDFXCAPS_BLTSTRETCHY, "DDFXCAPS_BLTSTRETCHY"},
        {caps.dwCaps2, DDCAPS2_CANRENDERWINDOWED, "DDCAPS2_CANRENDERWINDOWED"},
    };
    for (const auto& test : tests) {
        if ((test.has & test.needed) != 0) continue;
        KivLog(0, "CDirect3D7Draw::TestDDCapabilities(), not has ", test.name);
        return false;
    }
    if ((caps.dwFXCaps & DDFXCAPS_BLTMIRRORLEFTRIGHT) != 0) m_mirrors |= KIV_DRAW_MIRROR;
    if ((caps.dwFXCaps & DDFXCAPS_BLTMIRRORUPDOWN) != 0) m_mirrors |= KIV_DRAW_FLIP;
    DDSURFACEDESC2 mode{};
    mode.dwSize = sizeof(mode);
    hr = m_direct_draw->GetDisplayMode(&mode);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::TestDDCapabilities(), GetDisplayMode failed! errorcode = ", hr);
        return false;
    }
    if (mode.ddpfPixelFormat.dwRGBBitCount <= 8) {
        KivLog(0, "CDirect3D7Draw::TestDDCapabilities(), ddsd.ddpfPixelFormat.dwRGBBitCount <= 8!");
        return false;
    }
    return true;
}

bool CD3D7Device::CanMirror(uint32_t effects) const {
    return (m_mirrors & effects) != 0;
}

RECT CD3D7Device::ToDevice(const RECT& on_screen) const {
    RECT moved = on_screen;
    MONITORINFO info{};
    info.cbSize = sizeof(info);
    if (m_has_own_origin && GetMonitorInfoW(m_monitor, &info))
        OffsetRect(&moved, -info.rcMonitor.left, -info.rcMonitor.top);
    return moved;
}

KivPtr<IDirectDrawSurface7> CD3D7Device::CreatePrimary(HWND window) const {
    KivPtr<IDirectDrawSurface7> primary;
    HRESULT hr = CreateSurface(0, 0, {DDSCAPS_PRIMARYSURFACE, 0, 0, {}}, nullptr, primary);
    if (FAILED(hr)) {
        KivLog(0, "CreateSurface(PRIMARYSURFACE) failed! errorcode = ", hr);
        return {};
    }
    KivPtr<IDirectDrawClipper> clipper;
    hr = m_direct_draw->CreateClipper(0, clipper.Out(), nullptr);
    if (FAILED(hr)) {
        KivLog(0, "CreateClipper failed! errorcode = ", hr);
        return {};
    }
    hr = clipper->SetHWnd(0, window);
    if (FAILED(hr)) {
        KivLog(0, "SetHWnd failed! errorcode = ", hr);
        return {};
    }
    hr = primary->SetClipper(clipper.Get());
    if (FAILED(hr)) {
        KivLog(0, "SetClipper failed! errorcode = ", hr);
        return {};
    }
    return primary;
}

HRESULT CD3D7Device::CreateSurface(DWORD width, DWORD height, DDSCAPS2 kind, const DDPIXELFORMAT* format,
                                   KivPtr<IDirectDrawSurface7>& surface) const {
    DDSURFACEDESC2 description{};
    description.dwSize = sizeof(description);
    description.dwFlags = DDSD_CAPS;
    description.ddsCaps = kind;
    if (width != 0) {
        description.dwFlags |= DDSD_WIDTH | DDSD_HEIGHT;
        description.dwWidth = width;
        description.dwHeight = height;
    }
    if (format) {
        description.dwFlags |= DDSD_PIXELFORMAT;
        description.ddpfPixelFormat = *format;
    }
    return m_direct_draw->CreateSurface(&description, surface.Out(), nullptr);
}

HRESULT CD3D7Device::CreateDevice(REFCLSID kind, IDirectDrawSurface7& surface,
                                  KivPtr<IDirect3DDevice7>& device) const {
    return m_direct_3d->CreateDevice(kind, &surface, device.Out());
}

}  // namespace torva
