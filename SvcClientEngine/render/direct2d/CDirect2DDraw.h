#pragma once

#include <vector>

#include "CSystemLibrary.h"
#include "CWindowLessDraw.h"
#include "KivPtr.h"
#include "d2d1.h"

namespace torva {

// Draws into a host's device context, and clears to black what the frame leaves free.
class CDirect2DDraw : public CWindowLessDraw {
public:
    CDirect2DDraw();
    ~CDirect2DDraw() override;

    bool Init(HWND window, IDrawHelper* helper) override;
    void UnInit() override;
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                 const RECT* target) override;

private:
    using CreateFactory = HRESULT WINAPI(D2D1_FACTORY_TYPE type, REFIID id, const D2D1_FACTORY_OPTIONS* options,
                                         void** factory);

    bool MakeTarget();
    bool UploadFrame(const uint8_t* frame, const BITMAPINFOHEADER& description);
    bool DrawFrame(const uint8_t* frame, const BITMAPINFOHEADER& description, HDC dc, const RECT& source,
                   const RECT& target);

    CSystemLibrary m_library{"d2d1.dll"};
    CreateFactory* m_create_factory = nullptr;
    KivPtr<ID2D1Factory> m_factory;
    KivPtr<ID2D1DCRenderTarget> m_target;  // and the bitmap: none after a failure, until the next frame
    KivPtr<ID2D1Bitmap> m_bitmap;
    std::vector<uint32_t> m_pixels;  // the frame on its way into the bitmap
    UINT m_width = 0, m_height = 0;  // of both
};

}  // namespace torva
