/*
 * Makes the surfaces, clippers and 3D devices of one display and tells its mode and abilities. The
 * interface calls ask TakeFault before their other checks, and those that make an object null the
 * caller's pointer even before that. The format kept in the shared Display is compared with the
 * current one to notice a change of mode.
 */
#include "CDirectDraw.h"

void* CDirectDraw::Find(REFIID id) {
    // The object has two interfaces and so two IUnknown parts. COM identifies an object by its
    // IUnknown pointer, so the same part must be given each time.
    if (id == IID_IUnknown || id == IID_IDirectDraw7) return static_cast<IDirectDraw7*>(this);
    // The fault is taken for IID_IDirect3D7 alone, after the other ids are ruled out, so questions
    // for those don't use it up.
    if (id != IID_IDirect3D7 || TakeFault(*m_display, "IDirectDraw7::QueryInterface")) return nullptr;
    return static_cast<IDirect3D7*>(this);
}

HRESULT CDirectDraw::CreateClipper(DWORD, IDirectDrawClipper** clipper, IUnknown*) {
    *clipper = nullptr;
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDraw7::CreateClipper")) return fault;
    *clipper = new CClipper;
    return DD_OK;
}

HRESULT CDirectDraw::CreateSurface(DDSURFACEDESC2* wanted, IDirectDrawSurface7** surface, IUnknown*) {
    *surface = nullptr;
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDraw7::CreateSurface")) return fault;
    if (wanted->dwSize != sizeof(*wanted)) return DDERR_INVALIDPARAMS;
    if (!IsSameFormat(m_display->format, GetDisplayFormat())) return DDERR_WRONGMODE;
    // A copy is completed, so the caller's structure stays as it was.
    DDSURFACEDESC2 description = *wanted;
    if ((wanted->dwFlags & DDSD_PIXELFORMAT) == 0) description.ddpfPixelFormat = m_display->format;
    constexpr DWORD kLargestSide = 4096;
    const bool is_primary = (wanted->ddsCaps.dwCaps & DDSCAPS_PRIMARYSURFACE) != 0;
    // The primary surface may come without a size. Others need sides from 1 to 4096, so 4096 by 1
    // passes and 4097 by 1 doesn't.
    if (!is_primary && (wanted->dwWidth == 0 || wanted->dwHeight == 0 || wanted->dwWidth > kLargestSide ||
                        wanted->dwHeight > kLargestSide))
        return DDERR_INVALIDPARAMS;
    *surface = new CSurface(m_display, description);
    return DD_OK;
}

HRESULT CDirectDraw::GetCaps(DDCAPS* hardware, DDCAPS*) {
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDraw7::GetCaps")) return fault;
    if (hardware->dwSize != sizeof(*hardware)) return DDERR_INVALIDPARAMS;
    *hardware = GetDisplayCaps();
    return DD_OK;
}

HRESULT CDirectDraw::GetDisplayMode(DDSURFACEDESC2* description) {
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDraw7::GetDisplayMode")) return fault;
    // Just the pixel format is filled in, the other fields keep what the caller had there.
    description->ddpfPixelFormat = m_display->format;
    return DD_OK;
}

HRESULT CDirectDraw::SetCooperativeLevel(HWND, DWORD flags) {
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDraw7::SetCooperativeLevel")) return fault;
    // Asking for exclusive mode without DDSCL_NORMAL is refused.
    return (flags & DDSCL_NORMAL) != 0 ? DD_OK : DDERR_INVALIDPARAMS;
}

HRESULT CDirectDraw::TestCooperativeLevel() {
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDraw7::TestCooperativeLevel")) return fault;
    return IsSameFormat(m_display->format, GetDisplayFormat()) ? DD_OK : DDERR_WRONGMODE;
}

HRESULT CDirectDraw::CreateDevice(REFCLSID kind, IDirectDrawSurface7* surface, IDirect3DDevice7** device) {
    *device = nullptr;
    if (const HRESULT fault = TakeFault(*m_display, "IDirect3D7::CreateDevice")) return fault;
    auto& target = static_cast<CSurface&>(*surface);
    const DWORD memory = kind == IID_IDirect3DRGBDevice ? DDSCAPS_SYSTEMMEMORY : DDSCAPS_VIDEOMEMORY;
    // Is wants all the bits at once, so the target must have been made for 3D and also lie in the
    // memory that suits this kind of device.
    if (!target.Is(DDSCAPS_3DDEVICE | memory)) return DDERR_INVALIDPARAMS;
    *device = new CDevice(kind, target);
    return DD_OK;
}
