#include "CDirect3D9ExDraw.h"
#include "HostBitmap.h"
#include "KivLog.h"

namespace torva {

void CDirect3D9ExDraw::KeepWhileBusy(const D3D9Texture& texture) {
    if (m_is_busy) m_old_textures.push_back(texture);
}

bool CDirect3D9ExDraw::AddPicture(uint32_t id, const KivDrawPicture& picture) {
    const Picture& entry = m_pictures[id];
    if (((entry.description.flags | picture.flags) & KIV_ON_THE_FRAME) != 0) m_surfaces.ExpireImage();
    KeepWhileBusy(entry.resource);
    return CDraw2::AddPicture(id, picture);
}

void CDirect3D9ExDraw::RemovePicture(uint32_t id) {
    const auto found = m_pictures.find(id);
    if (found == m_pictures.end()) return;
    if (found->second.IsOnFrame()) m_surfaces.ExpireImage();
    KeepWhileBusy(found->second.resource);
    m_pictures.erase(found);
}

void CDirect3D9ExDraw::SetBkgnd(const KivBackground& background) {
    KeepWhileBusy(m_background_resource);
    CDraw2::SetBkgnd(background);
}

// One that can't be had is tried again with the next picture, and nothing else is lost with it.
void CDirect3D9ExDraw::PrepareTextures() {
    const CD3D9Painter painter = GetPainter();
    for (auto& [id, picture] : m_pictures) {
        if (!picture.resource)
            picture.resource =
                painter.CreateTexture(picture.description.picture, picture.description.color_key);
    }
}

HRESULT CDirect3D9ExDraw::Do_Effect(IDirect3DSurface9* surface, const RECT& area, bool on_frame) {
    if (!HasPictures(on_frame)) return S_OK;
    constexpr char kTrace[] = "Do_Effect";
    const CD3D9Painter painter = GetPainter();
    HRESULT result = painter.Begin(surface, kTrace);
    if (FAILED(result)) return result;
    for (const auto& [id, picture] : m_pictures) {
        const D3D9Texture& texture = picture.resource;
        if (!texture || picture.IsOnFrame() != on_frame) continue;
        const RECT place = CalcPictureRect(area, picture.description, texture.width, texture.height);
        if (KivIsEmpty(place)) continue;
        result = painter.DoBlt(place, texture, texture.GetPart(), D3DTEXF_POINT);
        if (FAILED(result)) break;
    }
    const HRESULT ended = painter.End(kTrace);
    if (SUCCEEDED(result)) result = ended;
    if (FAILED(result)) {
        KivLogThis(0,
                   on_frame ? "CDirect3D9ExDraw::Draw(), Do_Effect_OnSrc failed! errorcode = "
                            : "CDirect3D9ExDraw::Draw(), Do_Effect_OnDest failed! errorcode = ",
                   result);
    }
    return result;
}

HRESULT CDirect3D9ExDraw::FillBkgnd(IDirect3DSurface9* surface, const RECT& area) {
    if (m_background.bktype == KivBackground::kColor) {
        const COLORREF color = m_background.color;
        const HRESULT result = m_device.GetDevice()->ColorFill(surface, &area, KivToPixel(color));
        if (FAILED(result))
            KivLogThis(0, "CDirect3D9ExDraw::FillBkgnd(),ColorFill failed! errorcode = ", result);
        return result;
    }
    const CD3D9Painter painter = GetPainter();
    if (!m_background_resource)
        m_background_resource = painter.CreateTexture(m_background.picture, kKivNoColorKey);
    if (!m_background_resource) {
        KivLogEvery(30, 0, "CDirect3D9ExDraw::FillBkgnd(),m_bk.pRef is empty!");
        return S_OK;
    }
    constexpr char kTrace[] = "FillBkgnd";
    HRESULT result = painter.Begin(surface, kTrace);
    if (FAILED(result)) return result;
    result = painter.DoBlt(area, m_background_resource, m_background_resource.GetPart(), D3DTEXF_LINEAR);
    const HRESULT ended = painter.End(kTrace);
    return FAILED(result) ? result : ended;
}

}  // namespace torva
