#pragma once

#include "CDraw.h"
#include "KivPtr.h"
#include "d3d.h"

namespace torva {

// The display device of one monitor: its DirectDraw and Direct3D objects, and what it can do.
class CD3D7Device {
public:
    // False: there is none that will do, and nothing is left of it.
    bool Create(HMONITOR monitor);
    void Release();
    HMONITOR GetMonitor() const { return m_monitor; }  // null: there is no device

    HRESULT TestCooperativeLevel() const { return m_direct_draw->TestCooperativeLevel(); }
    bool CanMirror(uint32_t effects) const;  // any of the effects that are asked for
    // From the desktop's coordinates to those of the device.
    RECT ToDevice(const RECT& on_screen) const;

    // The one that is seen, clipped to the window.
    KivPtr<IDirectDrawSurface7> CreatePrimary(HWND window) const;
    // The size 0 takes the display's. Pixels are the display's where no format is given.
    HRESULT CreateSurface(DWORD width, DWORD height, DDSCAPS2 kind, const DDPIXELFORMAT* format,
                          KivPtr<IDirectDrawSurface7>& surface) const;
    HRESULT CreateDevice(REFCLSID kind, IDirectDrawSurface7& surface, KivPtr<IDirect3DDevice7>& device) const;

private:
    bool Open(HMONITOR monitor);
    bool TestCapabilities();

    HMONITOR m_monitor = nullptr;
    bool m_has_own_origin = false;  // its coordinates begin where the monitor does, not the desktop
    uint32_t m_mirrors = 0;
    KivPtr<IDirectDraw7> m_direct_draw;
    KivPtr<IDirect3D7> m_direct_3d;
};

}  // namespace torva
