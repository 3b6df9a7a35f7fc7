#pragma once

#include "CD3D9Formats.h"
#include "CD3D9Painter.h"

namespace torva {

// A frame's way to the back buffer. The raw surface takes a part of it in its own colours; the image is the
// same part in the desktop's, so that the card converts, with the pictures that lie on the frame.
class CD3D9Surfaces {
public:
    explicit CD3D9Surfaces(const void* drawer) : m_drawer(drawer) {}

    void Release();
    void Expire() { m_raw.is_current = m_image.is_current = false; }  // a newer frame has come
    void ExpireImage() { m_image.is_current = false; }
    // Whether the part of the last frame can be drawn without the frame.
    bool Holds(const RECT& part) const;

    // All that give bool have written why it failed.
    bool PrepareRawSurface(IDirect3DDevice9* device, const RECT& part, uint32_t fourcc,
                           const CD3D9Formats& formats, D3DFORMAT display);
    bool FillRawSurface(const uint8_t* frame, const BITMAPINFOHEADER& description, const RECT& part);
    // For a frame that lies on the card already.
    bool PrepareRawTarget(IDirect3DDevice9* device, const RECT& part, D3DFORMAT display);
    bool FillRawTarget(IDirect3DDevice9* device, IDirect3DSurface9* frame, const RECT& part);

    bool PrepareImageSurface(const CD3D9Painter& painter, const RECT& part, D3DFORMAT display,
                             uint32_t effects);
    // The image without pictures yet. `done`: it was there, with all.
    bool ComposeImage(IDirect3DDevice9* device, const RECT& part, bool* done);
    IDirect3DSurface9* GetImage() const { return m_image.surface.Get(); }
    bool Do_Image2BackBuffer(const CD3D9Painter& painter, IDirect3DSurface9* back_buffer, const RECT& target,
                             uint32_t effects) const;

private:
    struct Surface {
        KivPtr<IDirect3DSurface9> surface;
        D3DFORMAT format = D3DFMT_UNKNOWN;
        LONG width = 0, height = 0;
        bool is_target = false;  // can be drawn on
        RECT part{};             // of the frame, that it shows
        bool is_current = false;

        bool HasSize(const RECT& wanted) const;
    };

    bool MakePlainSurface(IDirect3DDevice9* device, const RECT& part, D3DFORMAT format);

    const void* const m_drawer;
    Surface m_raw;
    Surface m_image;
    D3D9Texture m_image_texture;  // whose surface the image is, while it is shown mirrored
};

}  // namespace torva
