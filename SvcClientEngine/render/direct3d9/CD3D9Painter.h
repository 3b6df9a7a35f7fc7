#pragma once

#include "CDraw.h"
#include "KivPtr.h"
#include "d3d9.h"

namespace torva {

struct KivBitmapBits;

// Edges in pixels of a texture; the wrong way round they mirror.
struct D3D9Part {
    float left, top, right, bottom;
};

// A picture at the upper left of a texture, which may have to be larger.
struct D3D9Texture {
    KivPtr<IDirect3DTexture9> texture;
    UINT texture_width = 0, texture_height = 0;
    int32_t width = 0, height = 0;
    bool is_blended = false;

    explicit operator bool() const { return static_cast<bool>(texture); }
    D3D9Part GetPart() const { return {0, 0, static_cast<float>(width), static_cast<float>(height)}; }
};

// Draws textures on surfaces of a device.
class CD3D9Painter {
public:
    CD3D9Painter(IDirect3DDevice9* device, bool needs_square_textures, const void* drawer)
        : m_device(device), m_needs_square_textures(needs_square_textures), m_drawer(drawer) {}

    IDirect3DDevice9* GetDevice() const { return m_device; }

    // The smallest sides that every card takes.
    void FitTexture(UINT* width, UINT* height) const;
    D3D9Texture CreateTexture(const KivPictureReference& picture, COLORREF color_key) const;

    // All drawing on a surface lies between these two; the trace is the caller's name.
    HRESULT Begin(IDirect3DSurface9* surface, const char* trace) const;
    HRESULT End(const char* trace) const;
    HRESULT DoBlt(const RECT& target, const D3D9Texture& texture, const D3D9Part& part,
                  D3DTEXTUREFILTERTYPE filter) const;

private:
    bool FillTexture(const D3D9Texture& texture, D3DFORMAT format, const KivBitmapBits& bits) const;

    IDirect3DDevice9* const m_device;
    const bool m_needs_square_textures;
    const void* const m_drawer;
};

}  // namespace torva
