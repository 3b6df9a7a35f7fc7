/*
 * Puts COM interfaces on pixels that live elsewhere. Surfaces and textures share a CPixels by
 * shared_ptr, so several handles can show the same memory, which lasts until its last owner is
 * gone. A texture wraps one surface and hands it the locks for level 0.
 */
#pragma once

#include <memory>

#include "CObject.h"
#include "Direct3D9Pixels.h"

namespace Direct3D9 {

// Surfaces and textures are handles on their pixels, and keep their device.

class CSurface : public CObject<IDirect3DSurface9> {
public:
    CSurface(KivPtr<IUnknown> device, std::shared_ptr<CPixels> pixels)
        : m_device(std::move(device)), m_pixels(std::move(pixels)) {}
    ~CSurface() override;

    const std::shared_ptr<CPixels>& GetPixels() const { return m_pixels; }

    HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* part, DWORD flags) override;
    HRESULT UnlockRect() override;
    HRESULT GetDC(HDC* dc) override;
    HRESULT ReleaseDC(HDC dc) override;

private:
    void* Find(REFIID) override { return nullptr; }

    const KivPtr<IUnknown> m_device;
    const std::shared_ptr<CPixels> m_pixels;
};

// Of one level.
class CTexture : public CObject<IDirect3DTexture9> {
public:
    // The device is copied for the texture first and then moved into the surface. That order
    // follows from m_device being declared before m_surface, so the two must not change places.
    CTexture(KivPtr<IUnknown> device, std::shared_ptr<CPixels> pixels)
        : m_device(device), m_surface(KivAdopt(new CSurface(std::move(device), std::move(pixels)))) {}

    const std::shared_ptr<CPixels>& GetPixels() const { return m_surface->GetPixels(); }

    HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) override;
    HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* part, DWORD flags) override;
    HRESULT UnlockRect(UINT level) override;

private:
    void* Find(REFIID) override { return nullptr; }

    const KivPtr<IUnknown> m_device;
    const KivPtr<CSurface> m_surface;
};

}  // namespace Direct3D9
