/*
 * Declares the object from which the surfaces, clippers and devices of DirectDraw 7 come. It
 * answers for both IDirectDraw7 and IDirect3D7.
 */
#pragma once

#include "CDevice.h"

class CDirectDraw final : public CObject<IDirectDraw7, IDirect3D7> {
public:
    /* CSurface::BltToWindow uses the monitor to place the primary surface on the desktop. With
       null, coordinates count as those of the whole desktop. */
    explicit CDirectDraw(HMONITOR monitor) { m_display->monitor = monitor; }

    HRESULT CreateClipper(DWORD flags, IDirectDrawClipper** clipper, IUnknown* outer) override;
    HRESULT CreateSurface(DDSURFACEDESC2* description, IDirectDrawSurface7** surface, IUnknown* outer) override;
    HRESULT GetCaps(DDCAPS* hardware, DDCAPS* emulation) override;
    HRESULT GetDisplayMode(DDSURFACEDESC2* description) override;
    HRESULT SetCooperativeLevel(HWND window, DWORD flags) override;
    HRESULT TestCooperativeLevel() override;
    HRESULT CreateDevice(REFCLSID kind, IDirectDrawSurface7* surface, IDirect3DDevice7** device) override;

private:
    void* Find(REFIID id) override;

    KivDrawingObject m_counted;
    /* Surfaces share ownership, so the display's state lasts as long as one of them needs it. */
    const std::shared_ptr<Display> m_display = std::make_shared<Display>();
};
