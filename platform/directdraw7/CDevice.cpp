/*
 * Draws a textured rectangle on the surface that the device was made for. SetTexture and
 * SetRenderState store what DrawPrimitive later uses, and DrawPrimitive is refused outside of
 * BeginScene and EndScene. Drawing, scene calls and GetCaps ask the target's Begin, so a lost
 * target is reported here too.
 */
#include "CDevice.h"

#include <utility>

HRESULT CDevice::GetCaps(D3DDEVICEDESC7* description) {
    if (const HRESULT state = m_surface->Begin("IDirect3DDevice7::GetCaps")) return state;
    *description = {};
    description->dwMinTextureWidth = description->dwMinTextureHeight = 1;
    description->dwMaxTextureWidth = description->dwMaxTextureHeight = 4096;
    description->dpcTriCaps.dwTextureCaps = GetTextureCaps();
    description->deviceGUID = m_kind;
    return DD_OK;
}

bool CDevice::CanDraw(const CSurface& texture) const {
    const bool is_square = texture.GetCanvas().width == texture.GetCanvas().height;
    // The software device takes textures from system memory, the other kinds refuse them there. A
    // texture of 256 by 128 passes unless the display's caps ask for squares.
    return texture.IsOfSameDisplay(*m_surface) &&
           texture.Is(DDSCAPS_SYSTEMMEMORY) == (m_kind == IID_IDirect3DRGBDevice) &&
           (is_square || (GetTextureCaps() & D3DPTEXTURECAPS_SQUAREONLY) == 0);
}

HRESULT CDevice::BeginScene() {
    if (const HRESULT state = m_surface->Begin("IDirect3DDevice7::BeginScene")) return state;
    // A second BeginScene fails but leaves the scene open.
    return std::exchange(m_in_scene, true) ? E_FAIL : DD_OK;
}

HRESULT CDevice::EndScene() {
    // The scene is closed before the surface is asked, so a lost surface doesn't leave it open for
    // the next BeginScene.
    if (!std::exchange(m_in_scene, false)) return E_FAIL;
    return m_surface->Begin("IDirect3DDevice7::EndScene");
}

HRESULT CDevice::SetRenderState(D3DRENDERSTATETYPE state, DWORD value) {
    if (state == D3DRENDERSTATE_ALPHABLENDENABLE) m_blends = value != 0;
    return DD_OK;
}

HRESULT CDevice::SetTexture(DWORD, IDirectDrawSurface7* texture) {
    m_texture = KivPtr(static_cast<CSurface*>(texture));
    return DD_OK;
}

HRESULT CDevice::DrawPrimitive(D3DPRIMITIVETYPE type, DWORD vertex_format, void* vertices, DWORD count, DWORD) {
    if (const HRESULT state = m_surface->Begin("IDirect3DDevice7::DrawPrimitive")) return state;
    if (!m_in_scene || !m_texture || type != D3DPT_TRIANGLESTRIP ||
        vertex_format != (D3DFVF_XYZRHW | D3DFVF_TEX1) || count != 4 || !CanDraw(*m_texture))
        return DDERR_INVALIDPARAMS;
    struct Vertex {
        float x, y, z, rhw, u, v;
    };
    const auto* const corners = static_cast<const Vertex*>(vertices);
    // Corners 0 and 3 of the strip lie opposite each other and span the whole rectangle. The two
    // between them aren't read.
    const Vertex &first = corners[0], &last = corners[3];
    const KivCanvas& texture = m_texture->GetCanvas();
    const auto width = static_cast<float>(texture.width), height = static_cast<float>(texture.height);
    if (KivIsDrawing()) {
        // Direct3D 7 has pixel centres at whole coordinates, the canvas has pixel edges there.
        // Half a pixel is added for that: corners at -0.5 and 99.5 become 0 and 100. Texture
        // coordinates are scaled to pixels, so u = 0.5 is 320 in a width of 640.
        KivDraw(m_surface->GetCanvas(), {first.x + 0.5f, first.y + 0.5f, last.x + 0.5f, last.y + 0.5f}, texture,
                {first.u * width, first.v * height, last.u * width, last.v * height},
                {.edge = KivEdge::kRepeat, .blend = m_blends ? KivBlend::kStraight : KivBlend::kNone});
    }
    return DD_OK;
}
