#pragma once

#include <memory>

#include "SystemPictures.h"

namespace torva {

// An animated image file, composed frame by frame: each covers a part of the canvas, and says what becomes of
// that part before the next one is drawn.
class CAnimatedImage {
public:
    static std::unique_ptr<CAnimatedImage> Open(LPCWSTR path);  // null: it can't be played

    uint32_t GetWidth() const { return m_width; }
    uint32_t GetHeight() const { return m_height; }
    uint32_t CountFrames() const { return m_frame_count; }  // never 0

    // One after the other, and 0 after the last.
    bool DrawFrame(uint32_t index);
    uint32_t GetDelay() const { return m_delay; }  // ms that the frame stays; 0: it doesn't tell
    IWICBitmapSource& GetCanvas() const { return *m_canvas; }

private:
    CAnimatedImage() = default;
    bool CreateResource(LPCWSTR path);
    HRESULT ReadMetadata();
    bool ReadBackgroundColor(IWICMetadataQueryReader& reader);

    HRESULT DisposeFrame();
    HRESULT LoadFrame(uint32_t index);
    void ReadFrameMetadata(IWICMetadataQueryReader& reader);

    KivPtr<IWICImagingFactory> m_imaging;
    KivPtr<IWICBitmapDecoder> m_file;
    KivPtr<IWICBitmap> m_canvas;
    KivPtr<ID2D1RenderTarget> m_target;  // draws on the canvas
    KivPtr<ID2D1Bitmap> m_frame;
    KivPtr<ID2D1Bitmap> m_saved;  // the canvas before a frame that leaves no trace
    uint32_t m_width = 0;
    uint32_t m_height = 0;
    uint32_t m_frame_count = 0;
    D2D1_COLOR_F m_background{};
    // Of the frame on show.
    D2D1_RECT_F m_place{};
    uint32_t m_disposal = 1;
    uint32_t m_delay = 0;
};

}  // namespace torva
