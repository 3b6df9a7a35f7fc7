#pragma once

#include <optional>

#include "CSystemLibrary.h"
#include "CWindowLessDraw.h"
#include "gdiplus.h"

namespace torva {

// Draws into a host's device context where Direct2D can't.
class CGDIPlusDrawer : public CWindowLessDraw {
public:
    ~CGDIPlusDrawer() override;

    bool Init(HWND window, IDrawHelper* helper) override;
    void UnInit() override;
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                 const RECT* target) override;

private:
    struct Functions {
        decltype(&Gdiplus::DllExports::GdipCreateBitmapFromGdiDib) CreateBitmapFromGdiDib;
        decltype(&Gdiplus::DllExports::GdipDisposeImage) DisposeImage;
        decltype(&Gdiplus::DllExports::GdipCreateFromHDC) CreateFromHDC;
        decltype(&Gdiplus::DllExports::GdipDeleteGraphics) DeleteGraphics;
        decltype(&Gdiplus::DllExports::GdipSetInterpolationMode) SetInterpolationMode;
        decltype(&Gdiplus::DllExports::GdipCreateImageAttributes) CreateImageAttributes;
        decltype(&Gdiplus::DllExports::GdipDisposeImageAttributes) DisposeImageAttributes;
        decltype(&Gdiplus::DllExports::GdipSetImageAttributesWrapMode) SetImageAttributesWrapMode;
        decltype(&Gdiplus::DllExports::GdipDrawImageRectRectI) DrawImageRectRectI;
    };

    bool FindFunctions();

    std::optional<CSystemLibrary> m_library;
    Functions m_functions{};
    decltype(&Gdiplus::GdiplusStartup) m_startup = nullptr;
    decltype(&Gdiplus::GdiplusShutdown) m_shutdown = nullptr;
    ULONG_PTR m_token = 0;  // from the start to the end of GDI+
    bool m_started = false;
    Gdiplus::GpImageAttributes* m_attributes = nullptr;
};

}  // namespace torva
