#pragma once

#include "CD3D7Surface.h"

namespace torva {

// A picture as Direct3D draws it. It lies in the upper left corner: textures have sides that are powers of two.
struct D3D7Texture {
    KivPtr<IDirectDrawSurface7> surface;
    int32_t width = 0, height = 0;  // of the picture
    DWORD texture_width = 0, texture_height = 0;
    bool is_managed = false;  // the system keeps a copy, from which it fills video memory
    bool has_alpha = false;
};

// For drawing on that surface. Pixels of the colour `key` become transparent. Without a surface: it failed.
D3D7Texture KivMakeTexture(const CD3D7Device& device, const CD3D7Surface& target,
                           const KivPictureReference& picture, COLORREF key);

// Between BeginScene and EndScene of the device.
HRESULT KivDrawTexture(IDirect3DDevice7& device, const D3D7Texture& texture, const RECT& place);

}  // namespace torva
