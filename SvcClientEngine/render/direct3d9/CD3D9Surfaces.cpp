/*
 * Carries a part of a frame over two surfaces to the back buffer and remembers what each of them
 * holds, so that unchanged steps can be left out. The order is: prepare and fill the raw surface
 * or target, PrepareImageSurface, ComposeImage, then Do_Image2BackBuffer. The Prepare methods keep
 * a surface that still fits and otherwise replace it by one that isn't current yet. The is_current
 * flags and the parts stored with them decide whether a later drawing can go on without the frame.
 */
#include "CD3D9Surfaces.h"

#include <utility>

#include "DrawGeometry.h"
#include "DrawerLog.h"
#include "FrameUpload.h"
#include "PixelCopies.h"

namespace torva {

// False as well while there is no surface, so the Prepare methods need no check of their own.
bool CD3D9Surfaces::Surface::HasSize(const RECT& wanted) const {
    return surface && width == KivWidth(wanted) && height == KivHeight(wanted);
}

// Assigning empty values also clears is_current, so Holds and ComposeImage can't take a released
// surface for a filled one.
void CD3D9Surfaces::Release() {
    m_raw = {};
    m_image_texture = {};
    m_image = {};
}

// One that was uploaded has the size of its part, and cards stretch parts of YUV surfaces only roughly.
bool CD3D9Surfaces::Holds(const RECT& part) const {
    // A target that shows 0,0,640,480 of the frame also serves for 100,100,300,200. An uploaded
    // surface serves only for exactly the part it was filled with.
    return m_raw.is_current &&
           (m_raw.is_target ? IsRectInside(part, m_raw.part) : KivIsSameRect(part, m_raw.part));
}

bool CD3D9Surfaces::PrepareRawSurface(IDirect3DDevice9* device, const RECT& part, uint32_t fourcc,
                                      const CD3D9Formats& formats, D3DFORMAT display) {
    // A fourcc of 0 stands for RGB, which goes into the display's own format. For the others any
    // compatible type will do, but it is checked against the list again, since that may have been
    // renewed after the surface was made.
    const bool fits = fourcc == 0 ? m_raw.format == display
                                  : IsFourCCCompatible(fourcc, m_raw.format) && formats.Converts(m_raw.format);
    if (m_raw.HasSize(part) && !m_raw.is_target && fits) return true;
    if (m_raw.surface && !m_raw.HasSize(part)) {
        KivLogDrawer(2, "CDirect3D9ExDraw::PrepareRawSurface(), Raw size change! (", m_raw.width, ",",
                     m_raw.height, ")->(", KivWidth(part), ",", KivHeight(part), ")");
    } else if (m_raw.surface) {
        KivLogDrawer(2, "CDirect3D9ExDraw::PrepareRawSurface(), Raw pixel format unmatch! (current:",
                     FourCCToString(m_raw.format), ")->(wanted:", FourCCToString(fourcc), ")");
    }
    // The old surface goes before the new one is made, so the card needn't hold both. If nothing
    // can be made, m_raw stays empty.
    m_raw = {};
    if (fourcc == 0) return MakePlainSurface(device, part, display);
    // The first type that the card converts and has room for wins; a failed attempt only leads on
    // to the next. False after the last one lets the caller refuse the frame's type.
    for (const uint32_t surface : GetCompatibleFourCC(fourcc))
        if (formats.Converts(surface) && MakePlainSurface(device, part, static_cast<D3DFORMAT>(surface)))
            return true;
    return false;
}

bool CD3D9Surfaces::MakePlainSurface(IDirect3DDevice9* device, const RECT& part, D3DFORMAT format) {
    Surface made{{}, format, KivWidth(part), KivHeight(part)};
    const HRESULT result =
        device->CreateOffscreenPlainSurface(static_cast<UINT>(made.width), static_cast<UINT>(made.height),
                                            format, D3DPOOL_DEFAULT, made.surface.Out(), nullptr);
    if (FAILED(result)) {
        KivLogDrawerEvery(
            30, 0, "CDirect3D9ExDraw::PrepareRawSurface(), CreateOffscreenPlainSurfaceEx failed! errorcode = ",
            result);
        return false;
    }
    // Moved in only after success. The new surface isn't current until FillRawSurface has written
    // to it.
    m_raw = std::move(made);
    KivLogDrawer(2, "CDirect3D9ExDraw::PrepareRawSurface(), Raw Surface is created! dwWidth = ", m_raw.width,
                 ",dwHeight = ", m_raw.height, ",dwFourCC = ", FourCCToString(format));
    return true;
}

bool CD3D9Surfaces::FillRawSurface(const uint8_t* frame, const BITMAPINFOHEADER& description,
                                   const RECT& part) {
    // The surface must have been prepared for the same part and type. If the upload fails, part
    // and is_current stay as they were, and after Expire that means not current.
    const HRESULT result = UploadFrame(m_raw.surface.Get(), m_raw.format, frame, description, part, m_drawer);
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::Draw() FillRawSurface failed! errorcode = ", result);
        return false;
    }
    m_raw.part = part;
    m_raw.is_current = true;
    return true;
}

bool CD3D9Surfaces::PrepareRawTarget(IDirect3DDevice9* device, const RECT& part, D3DFORMAT display) {
    // A plain surface of the same size won't do, because StretchRect can't write to it from a
    // frame on the card.
    if (m_raw.HasSize(part) && m_raw.is_target && m_raw.format == display) return true;
    m_raw = {};
    Surface made{{}, display, KivWidth(part), KivHeight(part), true};
    const HRESULT result =
        device->CreateRenderTarget(static_cast<UINT>(made.width), static_cast<UINT>(made.height), display,
                                   D3DMULTISAMPLE_NONE, 0, FALSE, made.surface.Out(), nullptr);
    if (FAILED(result)) {
        KivLogDrawer(
            0, "CDirect3D9ExDraw::PrepareRawSurface(), CreateRenderTargetEx failed! errorcode = ", result);
        return false;
    }
    m_raw = std::move(made);
    return true;
}

bool CD3D9Surfaces::FillRawTarget(IDirect3DDevice9* device, IDirect3DSurface9* frame, const RECT& part) {
    // No target rectangle means the whole surface. PrepareRawTarget has made it as large as the
    // part, so the pixels are copied one to one and need no filter.
    const HRESULT result = device->StretchRect(frame, &part, m_raw.surface.Get(), nullptr, D3DTEXF_NONE);
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::VADraw(), StretchRect(Shared->Raw) failed! errorcode = ", result);
        return false;
    }
    m_raw.part = part;
    m_raw.is_current = true;
    return true;
}

// A mirrored picture is drawn from a texture, since surfaces are only stretched.
bool CD3D9Surfaces::PrepareImageSurface(const CD3D9Painter& painter, const RECT& part, D3DFORMAT display,
                                        uint32_t effects) {
    const bool is_texture = effects != 0;
    const LONG width = KivWidth(part), height = KivHeight(part);
    UINT wanted_width = static_cast<UINT>(width), wanted_height = static_cast<UINT>(height);
    // A texture may have to be larger than the picture: 640 x 360 is then held in the upper left
    // of 1024 x 512. A plain render target has exactly the part's size.
    if (is_texture) painter.FitTexture(&wanted_width, &wanted_height);
    const RECT wanted{0, 0, static_cast<LONG>(wanted_width), static_cast<LONG>(wanted_height)};
    // Size and kind must both fit. Going from mirrored to flipped keeps the texture, since the
    // direction matters only in Do_Image2BackBuffer.
    if (m_image.HasSize(wanted) && is_texture == static_cast<bool>(m_image_texture)) return true;
    if (m_image.surface && is_texture != static_cast<bool>(m_image_texture)) {
        KivLogDrawer(2, is_texture ? "CDirect3D9ExDraw::PrepareImageSurface(), RT -> RTTexture"
                                   : "CDirect3D9ExDraw::PrepareImageSurface(), RTTexture -> RT");
    } else if (m_image.surface) {
        KivLogDrawer(2, "CDirect3D9ExDraw::PrepareImageSurface(), Image size change! (", m_image.width, ",",
                     m_image.height, ")->(", wanted_width, ",", wanted_height, ")(", width, ",", height, ")");
    }
    m_image_texture = {};
    m_image = {};
    Surface made{{}, display, wanted.right, wanted.bottom, true};
    HRESULT result;
    if (is_texture) {
        D3D9Texture texture{{}, wanted_width, wanted_height};
        result = painter.GetDevice()->CreateTexture(wanted_width, wanted_height, 1, D3DUSAGE_RENDERTARGET,
                                                    display, D3DPOOL_DEFAULT, texture.texture.Out(), nullptr);
        // The image becomes the texture's top level, so whatever is drawn on the image is what
        // DoBlt later reads from the texture. The texture is kept only if both calls worked;
        // otherwise image and texture both stay empty.
        if (SUCCEEDED(result)) result = texture.texture->GetSurfaceLevel(0, made.surface.Out());
        if (SUCCEEDED(result)) m_image_texture = std::move(texture);
    } else {
        result = painter.GetDevice()->CreateRenderTarget(
            wanted_width, wanted_height, display, D3DMULTISAMPLE_NONE, 0, FALSE, made.surface.Out(), nullptr);
    }
    if (FAILED(result)) {
        KivLogDrawer(0,
                     is_texture
                         ? "CDirect3D9ExDraw::PrepareImageSurface(), CreateTexture(D3DUSAGE_RENDERTARGET) "
                           "failed! errorcode = "
                         : "CDirect3D9ExDraw::PrepareImageSurface(), CreateRenderTargetEx failed! errorcode = ",
                     result);
        return false;
    }
    KivLogDrawer(
        2, is_texture ? "Image texture is created! texture size(" : "Image Surface is created! surface size(",
        wanted_width, ",", wanted_height, "),original size(", width, ",", height, ")");
    m_image = std::move(made);
    return true;
}

bool CD3D9Surfaces::ComposeImage(IDirect3DDevice9* device, const RECT& part, bool* done) {
    *done = m_image.is_current && KivIsSameRect(part, m_image.part);
    // The image then already has its pictures, and copying again would wipe them out.
    if (*done) return true;
    // Turns frame coordinates into those of the raw surface. If that starts at 100,50 and
    // 120,60,220,160 is wanted, it is read from 20,10 to 120,110 and written to 0,0,100,100. The
    // size stays the same; only the colours are converted.
    const LONG left = part.left - m_raw.part.left, top = part.top - m_raw.part.top;
    const RECT from{left, top, left + KivWidth(part), top + KivHeight(part)};
    const RECT to{0, 0, KivWidth(part), KivHeight(part)};
    const HRESULT result =
        device->StretchRect(m_raw.surface.Get(), &from, m_image.surface.Get(), &to, D3DTEXF_NONE);
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::Draw(), StretchRect(Raw->Image) failed! errorcode = ", result);
        return false;
    }
    // The caller must draw the pictures right after this, because the next call for the same part
    // will report them as done.
    m_image.part = part;
    m_image.is_current = true;
    return true;
}

bool CD3D9Surfaces::Do_Image2BackBuffer(const CD3D9Painter& painter, IDirect3DSurface9* back_buffer,
                                        const RECT& target, uint32_t effects) const {
    // Taken from the part and not from the surface, which may be larger when it belongs to a
    // texture.
    const LONG width = KivWidth(m_image.part), height = KivHeight(m_image.part);
    if (effects == 0) {
        const RECT whole{0, 0, width, height};
        const HRESULT result = painter.GetDevice()->StretchRect(m_image.surface.Get(), &whole, back_buffer,
                                                                &target, D3DTEXF_LINEAR);
        if (SUCCEEDED(result)) return true;
        KivLogDrawer(
            0, "CDirect3D9ExDraw::Do_Image2BackBuffer(), StretchRect(Image->BackBuffer) failed! errorcode = ",
            result);
        return false;
    }
    // What lies beside the picture in its texture would shine through at the edges of an enlarged one.
    const float dx = KivWidth(target) > width ? 0.5f : 0, dy = KivHeight(target) > height ? 0.5f : 0;
    // An enlarged picture 640 wide is read from 0.5 to 639.5, so the linear filter never reaches
    // past its outer texels. At the same size or smaller it is read from 0 to 640.
    D3D9Part part{dx, dy, static_cast<float>(width) - dx, static_cast<float>(height) - dy};
    // Only the texture's edges change places, so the target rectangle stays as it is: 0.5 to 639.5
    // becomes 639.5 to 0.5.
    if ((effects & KIV_DRAW_MIRROR) != 0) std::swap(part.left, part.right);
    if ((effects & KIV_DRAW_FLIP) != 0) std::swap(part.top, part.bottom);
    constexpr char kTrace[] = "Do_Image2BackBuffer";
    if (FAILED(painter.Begin(back_buffer, kTrace))) return false;
    const HRESULT drawn = painter.DoBlt(target, m_image_texture, part, D3DTEXF_LINEAR);
    // End comes first in the condition so that the scene is closed even when the drawing failed.
    return SUCCEEDED(painter.End(kTrace)) && SUCCEEDED(drawn);
}

}  // namespace torva
