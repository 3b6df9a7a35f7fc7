/*
 * Makes, keeps and renews an offscreen DirectDraw surface, with a Direct3D device on it when
 * pictures are to be drawn there. Prepare is the way in: it keeps the surface, restores it or has
 * Create replace it, and its answer tells the caller whether the pixels are still there. Create
 * gets the device from CreateDrawer and takes over the new objects last, so a failure leaves the
 * members as they were. Get and GetDevice dereference what Prepare made, so a successful Prepare
 * has to come first.
 */
#include "CD3D7Surface.h"

#include <utility>

#include "KivLog.h"

namespace torva {

// Restore gives back the memory but not the pixels: after kLost the surface can be used, but has
// to be filled again.
D3D7Content KivRestoreSurface(IDirectDrawSurface7& surface, const char* name) {
    HRESULT hr = surface.IsLost();
    if (SUCCEEDED(hr)) return D3D7Content::kKept;
    KivLog(2, name, "Surface losted! errorcode = ", hr);
    hr = surface.Restore();
    if (SUCCEEDED(hr)) return D3D7Content::kLost;
    KivLog(0, "Restore failed! errorcode = ", hr);
    return D3D7Content::kNone;
}

// The rectangles come by value because Blt wants pointers to ones that aren't const.
HRESULT KivBlit(IDirectDrawSurface7& to, RECT place, IDirectDrawSurface7& from, RECT part, uint32_t effects) {
    if (effects == 0) return to.Blt(&place, &from, &part, DDBLT_WAIT, nullptr);
    DDBLTFX mirror{};
    mirror.dwSize = sizeof(mirror);
    if ((effects & KIV_DRAW_MIRROR) != 0) mirror.dwDDFX |= DDBLTFX_MIRRORLEFTRIGHT;
    if ((effects & KIV_DRAW_FLIP) != 0) mirror.dwDDFX |= DDBLTFX_MIRRORUPDOWN;
    return to.Blt(&place, &from, &part, DDBLT_WAIT | DDBLT_DDFX, &mirror);
}

D3D7Content CD3D7Surface::Prepare(const CD3D7Device& device, D3D7Memory wanted, LONG width, LONG height,
                                  bool for_pictures) {
    const auto create = [&](D3D7Memory memory) { return Create(device, memory, width, height, for_pictures); };
    if (m_surface && (m_width != width || m_height != height)) {
        KivLog(2, m_name, " size change! (", m_width, ",", m_height, ")->(", width, ",", height, ")");
    } else if (m_surface && (m_device || !for_pictures)) {
        // A surface that had to go to system memory tries video memory first. If that fails,
        // Create has left the old one in place, and it is checked and restored like one that
        // stays.
        const bool moves_back = wanted == D3D7Memory::kVideo && m_memory == D3D7Memory::kSystem;
        if (moves_back && create(D3D7Memory::kVideo)) return D3D7Content::kLost;
        if (moves_back || wanted == m_memory) {
            const D3D7Content content = KivRestoreSurface(*m_surface, m_name);
            if (content != D3D7Content::kNone) return content;
        }
    }
    // Reached with no surface yet, another size, a missing device, a move from video to system
    // memory, or a failed restore. The old surface goes first, so that its memory is free for the
    // new one.
    Release();
    if (wanted == D3D7Memory::kVideo) {
        if (create(D3D7Memory::kVideo)) return D3D7Content::kLost;
        KivLog(1, "CreateOffScreenSurface(", m_name, ") on video memory failed!");
    }
    if (create(D3D7Memory::kSystem)) return D3D7Content::kLost;
    KivLog(0, "CreateOffScreenSurface(", m_name, ") on system memory failed!");
    return D3D7Content::kNone;
}

void CD3D7Surface::Release() {
    // The device draws into the surface, so it goes first.
    m_device.Reset();
    m_surface.Reset();
}

// Keeps the one before if this fails.
bool CD3D7Surface::Create(const CD3D7Device& device, D3D7Memory memory, LONG width, LONG height,
                          bool for_pictures) {
    const bool in_video = memory == D3D7Memory::kVideo;
    const DWORD place = in_video ? DDSCAPS_VIDEOMEMORY : DDSCAPS_SYSTEMMEMORY;
    KivPtr<IDirectDrawSurface7> surface;
    HRESULT hr =
        device.CreateSurface(static_cast<DWORD>(width), static_cast<DWORD>(height),
                             {DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | place, 0, 0, {}}, nullptr, surface);
    if (FAILED(hr)) {
        KivLog(0, "CreateSurface(OffScreen) failed! [", in_video, "] errorcode = ", hr);
        return false;
    }
    // No pixel format was asked for, so the surface got the display's. It is read back for the
    // code that writes pixels or fills with a colour.
    DDSURFACEDESC2 description{};
    description.dwSize = sizeof(description);
    hr = surface->GetSurfaceDesc(&description);
    if (FAILED(hr)) {
        KivLog(0, "GetSurfaceDesc(", m_name, ") failed! errorcode = ", hr);
        return false;
    }
    // The last step that can fail. It replaces m_device while m_surface still holds the old
    // surface, so the old device goes before its target does.
    if (for_pictures && !CreateDrawer(device, *surface, memory)) return false;
    if (!for_pictures) m_device.Reset();
    m_surface = std::move(surface);
    m_memory = memory;
    m_format = description.ddpfPixelFormat;
    m_width = width;
    m_height = height;
    KivLog(2, m_name, " Surface is created! dwWidth = ", width, ",dwHeight = ", height);
    return true;
}

bool CD3D7Surface::CreateDrawer(const CD3D7Device& device, IDirectDrawSurface7& surface, D3D7Memory memory) {
    const bool in_video = memory == D3D7Memory::kVideo;
    KivPtr<IDirect3DDevice7> drawer;
    HRESULT hr;
    // Hardware devices need a target in video memory; the plain HAL device serves cards without
    // hardware transform and lighting. In system memory the software rasterizer draws.
    if (in_video) {
        hr = device.CreateDevice(IID_IDirect3DTnLHalDevice, surface, drawer);
        if (FAILED(hr)) {
            KivLog(2, "CreateDevice(IID_IDirect3DTnLHalDevice) failed! errorcode = ", hr);
            hr = device.CreateDevice(IID_IDirect3DHALDevice, surface, drawer);
        }
    } else {
        hr = device.CreateDevice(IID_IDirect3DRGBDevice, surface, drawer);
    }
    if (FAILED(hr)) {
        KivLog(0, "CreateDevice(OffScreen) failed! [", in_video, "] errorcode = ", hr);
        return false;
    }
    D3DDEVICEDESC7 caps{};
    hr = drawer->GetCaps(&caps);
    if (FAILED(hr)) {
        KivLog(0, "GetCaps(", m_name, ") failed! errorcode = ", hr);
        return false;
    }
    KivLog(2, "Texture size range of surface(", m_name, "): MinWidth = ", caps.dwMinTextureWidth,
           ",MinHeight = ", caps.dwMinTextureHeight, ",MaxWidth = ", caps.dwMaxTextureWidth,
           ",MaxHeight = ", caps.dwMaxTextureHeight);
    // Pictures are flat rectangles given in screen coordinates: there is nothing to light, and no
    // depth buffer is attached.
    drawer->SetRenderState(D3DRENDERSTATE_CULLMODE, D3DCULL_NONE);
    drawer->SetRenderState(D3DRENDERSTATE_LIGHTING, FALSE);
    drawer->SetRenderState(D3DRENDERSTATE_ZENABLE, FALSE);
    m_device = std::move(drawer);
    m_draws_by_hardware =
        caps.deviceGUID == IID_IDirect3DHALDevice || caps.deviceGUID == IID_IDirect3DTnLHalDevice;
    m_needs_square = (caps.dpcTriCaps.dwTextureCaps & D3DPTEXTURECAPS_SQUAREONLY) != 0;
    return true;
}

}  // namespace torva
