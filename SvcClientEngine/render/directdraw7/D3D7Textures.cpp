/*
 * Turns pictures into Direct3D textures and draws them as rectangles. KivMakeTexture reads the
 * picture, applies the colour key, picks a size and a kind of memory that suit the target's
 * device, and copies the pixels in. KivDrawTexture draws only the corner that the picture fills,
 * and sets the states it depends on each time, because textures with and without alpha share a
 * device.
 */
#include "D3D7Textures.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "HostBitmap.h"
#include "KivLog.h"

namespace torva {

namespace {

// The masks match the 32-bit pixels that Fill copies unchanged, with alpha in the top byte.
DDPIXELFORMAT GetFormat(bool has_alpha) {
    DDPIXELFORMAT format{};
    format.dwSize = sizeof(format);
    format.dwFlags = DDPF_RGB;
    format.dwRGBBitCount = 32;
    format.dwRBitMask = 0x00FF0000;
    format.dwGBitMask = 0x0000FF00;
    format.dwBBitMask = 0x000000FF;
    if (has_alpha) {
        format.dwFlags |= DDPF_ALPHAPIXELS;
        format.dwRGBAlphaBitMask = 0xFF000000;
    }
    return format;
}

HRESULT Fill(IDirectDrawSurface7& surface, const KivBitmapBits& bits) {
    DDSURFACEDESC2 locked{};
    locked.dwSize = sizeof(locked);
    const HRESULT hr = surface.Lock(nullptr, &locked, DDLOCK_WAIT | DDLOCK_WRITEONLY, nullptr);
    if (FAILED(hr)) return hr;
    const auto width = static_cast<size_t>(bits.width);
    auto* row = static_cast<uint8_t*>(locked.lpSurface);
    // Rows in the surface are lPitch bytes apart, which may be more than the picture's width, so
    // they are copied one at a time. What lies beyond the picture is not written.
    for (size_t y = 0; y < static_cast<size_t>(bits.height); y++, row += locked.lPitch)
        std::memcpy(row, &bits.pixels[width * y], width * sizeof(uint32_t));
    return surface.Unlock(nullptr);
}

// The order and types have to match D3DFVF_XYZRHW with one pair of texture coordinates, as
// DrawPrimitive reads the corners by that layout.
struct Vertex {
    float x, y, z, rhw, u, v;
};

}  // namespace

D3D7Texture KivMakeTexture(const CD3D7Device& device, const CD3D7Surface& target,
                           const KivPictureReference& picture, COLORREF key) {
    KivBitmapBits bits = KivReadPicture(picture);
    // A picture that can't be read gives a result without a surface, which callers take as a
    // failure.
    if (bits.pixels.empty()) return {};
    KivApplyColorKey(bits, key);
    D3D7Texture texture;
    texture.width = bits.width;
    texture.height = bits.height;
    // A picture of 100 by 60 gets a texture of 128 by 64, or 128 by 128 if the device takes only
    // square ones.
    texture.texture_width = std::bit_ceil(static_cast<uint32_t>(bits.width));
    texture.texture_height = std::bit_ceil(static_cast<uint32_t>(bits.height));
    if (target.NeedsSquareTextures())
        texture.texture_width = texture.texture_height =
            std::max(texture.texture_width, texture.texture_height);
    texture.is_managed = target.NeedsManagedTextures();
    texture.has_alpha = bits.has_alpha;
    DDSCAPS2 kind{};
    // Hardware gets textures that Direct3D moves into video memory by itself. The software device
    // reads them from system memory.
    kind.dwCaps = DDSCAPS_TEXTURE | (texture.is_managed ? 0 : DDSCAPS_SYSTEMMEMORY);
    kind.dwCaps2 = texture.is_managed ? DDSCAPS2_TEXTUREMANAGE : 0;
    const DDPIXELFORMAT format = GetFormat(texture.has_alpha);
    HRESULT hr =
        device.CreateSurface(texture.texture_width, texture.texture_height, kind, &format, texture.surface);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::CreateTexture(),CreateSurface failed! errorcode = ", hr);
        return {};
    }
    hr = Fill(*texture.surface, bits);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::FillDataToSurface_ARGB2ARGB(),Lock failed! errorcode = ", hr);
        return {};
    }
    return texture;
}

HRESULT KivDrawTexture(IDirect3DDevice7& device, const D3D7Texture& texture, const RECT& place) {
    // Pixels have their centres at whole coordinates.
    const float left = static_cast<float>(place.left) - 0.5f, right = static_cast<float>(place.right) - 0.5f;
    // A place from 10 to 20 becomes 9.5 to 19.5, which covers the centres 10 to 19: ten pixels, as
    // a blit would.
    const float top = static_cast<float>(place.top) - 0.5f, bottom = static_cast<float>(place.bottom) - 0.5f;
    // The picture's share of the texture: 100 of 128 gives u = 0.78125, and 60 of 64 gives v =
    // 0.9375. Going up to 1 would show the unwritten rest.
    const float u = static_cast<float>(texture.width) / static_cast<float>(texture.texture_width);
    const float v = static_cast<float>(texture.height) / static_cast<float>(texture.texture_height);
    // In the order of a strip: the two triangles share the edge from the upper right to the lower
    // left corner.
    Vertex corners[] = {{left, top, 0.5f, 2, 0, 0},
                        {right, top, 0.5f, 2, u, 0},
                        {left, bottom, 0.5f, 2, 0, v},
                        {right, bottom, 0.5f, 2, u, v}};
    device.SetTexture(0, texture.surface.Get());
    device.SetRenderState(D3DRENDERSTATE_ALPHABLENDENABLE, texture.has_alpha);
    if (texture.has_alpha) {
        device.SetRenderState(D3DRENDERSTATE_SRCBLEND, D3DBLEND_SRCALPHA);
        device.SetRenderState(D3DRENDERSTATE_DESTBLEND, D3DBLEND_INVSRCALPHA);
        // The vertices carry no colour of their own, so alpha is taken from the texture alone.
        device.SetTextureStageState(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1);
    }
    // Point sampling doesn't mix in neighbours, so unwritten pixels next to the picture can't
    // bleed into its edges.
    device.SetTextureStageState(0, D3DTSS_MAGFILTER, D3DTFG_POINT);
    device.SetTextureStageState(0, D3DTSS_MINFILTER, D3DTFN_POINT);
    device.SetTextureStageState(0, D3DTSS_MIPFILTER, D3DTFP_NONE);
    const HRESULT hr =
        device.DrawPrimitive(D3DPT_TRIANGLESTRIP, D3DFVF_XYZRHW | D3DFVF_TEX1, corners, 4, D3DDP_WAIT);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::", texture.has_alpha ? "AlphaBlt" : "DoBlt",
               "(),DrawPrimitive failed! errorcode = ", hr);
    }
    // The device holds a reference to a texture that is set, which would keep the surface alive
    // after its owner let go of it.
    device.SetTexture(0, nullptr);
    return hr;
}

}  // namespace torva
