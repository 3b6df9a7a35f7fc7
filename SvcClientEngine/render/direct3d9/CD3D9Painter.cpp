/*
 * Turns pictures into textures and draws them as rectangles on a device's surfaces. CreateTexture
 * reads the pixels, picks a size that the card takes and has FillTexture carry them over through a
 * second texture in the system's memory. Drawing goes Begin, DoBlt, End: Begin chooses the surface
 * and opens the scene, DoBlt sets its states anew and draws two triangles. The painter keeps
 * nothing between calls but the device and the card's need for square textures.
 */
#include "CD3D9Painter.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "DrawerLog.h"
#include "HostBitmap.h"

namespace torva {

namespace {

// XYZRHW means that positions are already pixels of the surface, so no transform is applied.
// Vertex must list its members in the order that this format lays down: position first, then one
// pair of texture coordinates.
constexpr DWORD kVertexFormat = D3DFVF_XYZRHW | D3DFVF_TEX1;
struct Vertex {
    float x, y, z, rhw, u, v;
};
static_assert(sizeof(Vertex) == 24);

}  // namespace

// Rounds each side up to a power of two, and zero up to 1. So 640 x 360 becomes 1024 x 512, or
// 1024 x 1024 where textures must be square.
void CD3D9Painter::FitTexture(UINT* width, UINT* height) const {
    *width = std::bit_ceil(std::max<UINT>(*width, 1));
    *height = std::bit_ceil(std::max<UINT>(*height, 1));
    if (m_needs_square_textures) *width = *height = std::max(*width, *height);
}

D3D9Texture CD3D9Painter::CreateTexture(const KivPictureReference& picture, COLORREF color_key) const {
    KivBitmapBits bits = KivReadPicture(picture);
    if (bits.pixels.empty()) {
        KivLogDrawerEvery(30, 0, "CDirect3D9ExDraw::CreateTextureFromHBITMAP(),GetBits failed!");
        return {};
    }
    KivApplyColorKey(bits, color_key);
    // The picture's own size is kept beside the texture's, which FitTexture may enlarge. GetPart
    // needs it to leave out the texels beyond the picture.
    D3D9Texture made{{},
                     static_cast<UINT>(bits.width),
                     static_cast<UINT>(bits.height),
                     bits.width,
                     bits.height,
                     bits.has_alpha};
    FitTexture(&made.texture_width, &made.texture_height);
    const D3DFORMAT format = made.is_blended ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8;
    const HRESULT result = m_device->CreateTexture(made.texture_width, made.texture_height, 1, 0, format,
                                                   D3DPOOL_DEFAULT, made.texture.Out(), nullptr);
    if (FAILED(result)) {
        KivLogDrawerEvery(30, 0,
                          "CDirect3D9ExDraw::CreateTexture(),CreateTexture failed! errorcode = ", result);
        return {};
    }
    return FillTexture(made, format, bits) ? made : D3D9Texture{};
}

// Only textures in the system's memory can be written.
bool CD3D9Painter::FillTexture(const D3D9Texture& texture, D3DFORMAT format, const KivBitmapBits& bits) const {
    // UpdateTexture copies from the system's memory to the default pool and needs the same format
    // on both sides, so this one is made just like the texture that it fills.
    KivPtr<IDirect3DTexture9> staging;
    HRESULT result = m_device->CreateTexture(texture.texture_width, texture.texture_height, 1, 0, format,
                                             D3DPOOL_SYSTEMMEM, staging.Out(), nullptr);
    if (FAILED(result)) {
        KivLogDrawerEvery(
            30, 0, "CDirect3D9ExDraw::CreateTexture(),CreateTexture(SYSTEMMEM) failed! errorcode = ", result);
        return false;
    }
    D3DLOCKED_RECT locked{};
    result = staging->LockRect(0, &locked, nullptr, 0);
    if (FAILED(result)) {
        KivLogDrawerEvery(
            30, 0, "CDirect3D9ExDraw::FillDataToTexture_ARGB2ARGB(),LockRect failed! errorcode = ", result);
        return false;
    }
    const auto width = static_cast<size_t>(bits.width);
    // Copied row by row, because Pitch is in bytes and may exceed width * 4. The picture's rows
    // follow each other without gaps: row y starts at pixel width * y.
    for (size_t y = 0; y < static_cast<size_t>(bits.height); y++) {
        std::memcpy(static_cast<uint8_t*>(locked.pBits) + static_cast<size_t>(locked.Pitch) * y,
                    &bits.pixels[width * y], width * sizeof(uint32_t));
    }
    // The texture has to be unlocked before the device may copy from it.
    staging->UnlockRect(0);
    result = m_device->UpdateTexture(staging.Get(), texture.texture.Get());
    if (FAILED(result)) {
        KivLogDrawerEvery(30, 0,
                          "CDirect3D9ExDraw::CreateTexture(),UpdateTexture() failed! errorcode = ", result);
        return false;
    }
    return true;
}

// SetRenderTarget also sets the viewport to the whole surface, so DoBlt can count pixels from its
// upper left corner. If this fails no scene is open, and End must not be called.
HRESULT CD3D9Painter::Begin(IDirect3DSurface9* surface, const char* trace) const {
    HRESULT result = m_device->SetRenderTarget(0, surface);
    if (FAILED(result)) {
        KivLogDrawer(0, "CDirect3D9ExDraw::", trace, "(), SetRenderTarget failed! errorcode = ", result);
        return result;
    }
    result = m_device->BeginScene();
    if (FAILED(result))
        KivLogDrawer(0, "CDirect3D9ExDraw::", trace, "(),BeginScene failed! errorcode = ", result);
    return result;
}

HRESULT CD3D9Painter::End(const char* trace) const {
    const HRESULT result = m_device->EndScene();
    if (FAILED(result))
        KivLogDrawer(0, "CDirect3D9ExDraw::", trace, "(),EndScene failed! errorcode = ", result);
    return result;
}

// A reset forgets all states, so each drawing sets what it needs. Blended texels are already multiplied by
// their alpha. Pixels have their centres at whole numbers here.
HRESULT CD3D9Painter::DoBlt(const RECT& target, const D3D9Texture& texture, const D3D9Part& part,
                            D3DTEXTUREFILTERTYPE filter) const {
    // Moves the edges by half a pixel so that texels and pixels meet at their centres. A target
    // from 0 to 100 is drawn from -0.5 to 99.5: pixel 0 then lies half a texel into the picture,
    // on the centre of texel 0, and a copy at the same size stays sharp.
    const float left = static_cast<float>(target.left) - 0.5f, right = static_cast<float>(target.right) - 0.5f;
    const float top = static_cast<float>(target.top) - 0.5f, bottom = static_cast<float>(target.bottom) - 0.5f;
    const auto width = static_cast<float>(texture.texture_width),
               height = static_cast<float>(texture.texture_height);
    // Texture coordinates run from 0 to 1 over the whole texture, not over the picture. A picture
    // 640 wide in a texture of 1024 ends at 0.625.
    const float u1 = part.left / width, u2 = part.right / width;
    const float v1 = part.top / height, v2 = part.bottom / height;
    // The order is that of a strip: the first three corners make one triangle, the last three the
    // other. Depth and rhw are the same at all corners, so the texture is spread evenly without
    // perspective.
    const Vertex corners[] = {{left, top, 0.5f, 2, u1, v1},
                              {right, top, 0.5f, 2, u2, v1},
                              {left, bottom, 0.5f, 2, u1, v2},
                              {right, bottom, 0.5f, 2, u2, v2}};
    m_device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
    m_device->SetRenderState(D3DRS_LIGHTING, FALSE);
    m_device->SetRenderState(D3DRS_ZENABLE, D3DZB_FALSE);
    // The result is texel + surface * (1 - alpha). A half transparent white texel, stored as 128
    // with alpha 128, over a surface value of 200 gives about 128 + 100 = 228.
    m_device->SetRenderState(D3DRS_ALPHABLENDENABLE, texture.is_blended);
    m_device->SetRenderState(D3DRS_SRCBLEND, D3DBLEND_ONE);
    m_device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA);
    // The vertices carry no colour, which counts as opaque white, so the product is the texture's
    // own alpha.
    m_device->SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_MODULATE);
    m_device->SetTexture(0, texture.texture.Get());
    // Clamping keeps the linear filter from mixing in texels of the opposite edge.
    m_device->SetSamplerState(0, D3DSAMP_ADDRESSU, D3DTADDRESS_CLAMP);
    m_device->SetSamplerState(0, D3DSAMP_ADDRESSV, D3DTADDRESS_CLAMP);
    m_device->SetSamplerState(0, D3DSAMP_MAGFILTER, filter);
    m_device->SetSamplerState(0, D3DSAMP_MINFILTER, filter);
    m_device->SetSamplerState(0, D3DSAMP_MIPFILTER, D3DTEXF_NONE);
    HRESULT result = m_device->SetFVF(kVertexFormat);
    if (FAILED(result)) {
        KivLogDrawer(
            0, "CDirect3D9ExDraw::DoBlt(),SetFVF(D3DFVF_XYZRHW | D3DFVF_TEX1) failed! errorcode = ", result);
    } else {
        result = m_device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners, sizeof(Vertex));
        if (FAILED(result))
            KivLogDrawer(0, "CDirect3D9ExDraw::DoBlt(),DrawPrimitive failed! errorcode = ", result);
    }
    // The device would otherwise keep a reference to the texture. One that is drawn from here may
    // also be drawn on later, as the mirrored image is, and must not be bound then.
    m_device->SetTexture(0, nullptr);
    return result;
}

}  // namespace torva
