/*
 * Lends out the memory of Direct3D 9 surfaces and one-level textures, to the processor through
 * LockRect and to GDI through GetDC. Both set the same flag in the shared CPixels, so the memory
 * has one user at a time, whichever handle was asked. A planned fault is returned before anything
 * changes, and a call that breaks a rule ends in Refuse.
 */
#include "Direct3D9Surfaces.h"

#include "Direct3D9Rules.h"
#include "KivFaults.h"
#include "KivGdi.h"

namespace Direct3D9 {

CSurface::~CSurface() {
    // The refusal is just noted here, as a destructor has no result to give back.
    if (IsResetting(m_pixels->device)) Refuse("Release");
}

HRESULT CSurface::LockRect(D3DLOCKED_RECT* locked, const RECT* part, DWORD) {
    if (const uint32_t fault = KivTakeFault("IDirect3DSurface9::LockRect")) return static_cast<HRESULT>(fault);
    if (!m_pixels->lockable || m_pixels->locked || part) return Refuse("LockRect");
    m_pixels->locked = true;
    *locked = {static_cast<INT>(m_pixels->pitch), m_pixels->rows.data()};
    return S_OK;
}

HRESULT CSurface::UnlockRect() {
    if (!m_pixels->locked) return Refuse("UnlockRect");
    m_pixels->locked = false;
    return S_OK;
}

// Here GDI draws on pixels of 24 and 32 bits alone.
HRESULT CSurface::GetDC(HDC* dc) {
    if (const uint32_t fault = KivTakeFault("IDirect3DSurface9::GetDC")) return static_cast<HRESULT>(fault);
    const D3DFORMAT format = m_pixels->description.Format;
    // The range works because D3DFMT_R8G8B8, D3DFMT_A8R8G8B8 and D3DFMT_X8R8G8B8 have neighbouring
    // values.
    if (!m_pixels->lockable || m_pixels->locked || format < D3DFMT_R8G8B8 || format > D3DFMT_X8R8G8B8)
        return Refuse("GetDC");
    m_pixels->locked = true;
    *dc = KivCreateCanvasDC(m_pixels->GetCanvas());
    return S_OK;
}

HRESULT CSurface::ReleaseDC(HDC dc) {
    // The flag is tested first, so a DC isn't deleted while nothing is locked.
    if (!m_pixels->locked || !DeleteDC(dc)) return Refuse("ReleaseDC");
    m_pixels->locked = false;
    return S_OK;
}

// The new surface shares the texture's pixels, so a lock through one of them blocks the other.
HRESULT CTexture::GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) {
    if (level != 0) return Refuse("GetSurfaceLevel");
    *surface = new CSurface(m_device, m_surface->GetPixels());
    return S_OK;
}

HRESULT CTexture::LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* part, DWORD flags) {
    return level == 0 ? m_surface->LockRect(locked, part, flags) : Refuse("LockRect");
}

HRESULT CTexture::UnlockRect(UINT level) {
    return level == 0 ? m_surface->UnlockRect() : Refuse("UnlockRect");
}

}  // namespace Direct3D9
