/*
 * Ties a target surface, a texture and a blend setting together for drawing. The target is fixed
 * when the device is made, while texture and blending can change between draws.
 */
#pragma once

#include "CSurface.h"

// Draws textured rectangles on a surface.
class CDevice final : public CObject<IDirect3DDevice7> {
public:
    CDevice(const CLSID& kind, CSurface& surface) : m_kind(kind), m_surface(&surface) {}

    HRESULT GetCaps(D3DDEVICEDESC7* description) override;
    HRESULT BeginScene() override;
    HRESULT EndScene() override;
    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override;
    HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, DWORD vertex_format, void* vertices, DWORD count,
                          DWORD flags) override;
    HRESULT SetTexture(DWORD stage, IDirectDrawSurface7* texture) override;
    // Settings are accepted and dropped, so drawing doesn't depend on them.
    HRESULT SetTextureStageState(DWORD, D3DTEXTURESTAGESTATETYPE, DWORD) override { return DD_OK; }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }
    bool CanDraw(const CSurface& texture) const;

    KivDrawingObject m_counted;
    // Decides in CanDraw whether textures must lie in system memory or must not.
    const CLSID m_kind;
    const KivPtr<CSurface> m_surface;
    KivPtr<CSurface> m_texture;
    // Set by BeginScene and cleared by EndScene, whatever these return afterwards.
    bool m_in_scene = false;
    bool m_blends = false;
};
