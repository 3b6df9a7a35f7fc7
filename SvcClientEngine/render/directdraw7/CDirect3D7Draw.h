#pragma once

#include "CD3D7Device.h"
#include "CD3D7Surface.h"
#include "CDraw2.h"
#include "D3D7Textures.h"

namespace torva {

// Draws with DirectDraw 7, for machines without a newer Direct3D. The shown part of the frame lies in a surface
// of its own size, the image, which stays: a redraw composes the window anew from it. Pictures on the frame are
// in the image, so the frame alone is kept in another surface while there are any.
class CDirect3D7Draw : public CDraw2<D3D7Texture> {
public:
    CDirect3D7Draw();
    ~CDirect3D7Draw() override;

    bool Init(HWND window, IDrawHelper* helper) override;
    void UnInit() override;
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                 const RECT* target) override;
    bool DrawBkgnd(HDC dc, const RECT* target) override;
    void ReleaseFrameResources() override;
    bool AddPicture(uint32_t id, const KivDrawPicture& picture) override;
    void RemovePicture(uint32_t id) override;

private:
    struct Frame {
        const uint8_t* rows;
        const BITMAPINFOHEADER* description;
    };
    enum class Ready { kYes, kNothingToDraw, kNo };

    Ready PrepareDevice(const RECT& target);
    bool MakeDevice(HMONITOR monitor);
    void ReleaseObjects();
    bool PrepareCanvas(const RECT& target);
    bool PrepareKeptFrame(const RECT& area);
    void NotePictureOnFrame(uint32_t id);

    int32_t Compose(const Frame* frame, const RECT& source, const RECT& target);  // null: the last one again
    HRESULT RefreshImage(const Frame* frame, const RECT& part);
    HRESULT PlaceImage(const RECT& placed);
    HRESULT FillBackground();
    HRESULT DrawPictures(const CD3D7Surface& surface, bool on_frame);
    HRESULT Show();

    HWND m_window = nullptr;
    CD3D7Device m_device;
    KivPtr<IDirectDrawSurface7> m_primary;
    RECT m_on_screen{};                   // the target, in the desktop's coordinates
    CD3D7Surface m_canvas{"BackBuffer"};  // what the target will show
    CD3D7Surface m_image{"Image"};
    RECT m_image_part{};                       // of the frame, which the image shows
    bool m_has_image = false;                  // it is whole, and of the last frame
    bool m_pictures_changed = false;           // those on the frame, since the image was made
    KivPtr<IDirectDrawSurface7> m_kept_frame;  // the image without pictures
    RECT m_kept_area{};
};

}  // namespace torva
