#pragma once

#include "CDraw2.h"
#include "CGDIBuffer.h"

namespace torva {

// Draws with plain GDI, which every machine can. The frame is unpacked into a buffer of its own size, and the
// window composed in another one, so that it never shows half a picture.
class CGDIDraw : public CDraw2<KivBitmap> {
public:
    CGDIDraw();
    ~CGDIDraw() override;

    bool Init(HWND window, IDrawHelper* helper) override;
    void UnInit() override;
    bool WantsAlpha() const override { return true; }
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                 const RECT* target) override;
    bool DrawBkgnd(HDC dc, const RECT* target) override;
    void ReleaseFrameResources() override { m_frame.Release(); }

private:
    void ChooseStretchMode(const RECT& source, const RECT& placed);
    void PlaceFrame(const RECT& source, const RECT& placed);
    void FillBackground(LONG width, LONG height);
    void DrawPictures(HDC dc, LONG width, LONG height, bool on_frame);

    HWND m_window = nullptr;
    CGDIBuffer m_frame;   // where pictures on the frame are drawn too
    CGDIBuffer m_canvas;  // what the target will show
    int m_stretch_mode = HALFTONE;
};

}  // namespace torva
