/*
 * Declares what is needed to draw bitmaps into a WIC bitmap or a device context. D2D1CreateFactory
 * gives the factory, the factory makes render targets, and a target makes the bitmaps that are
 * drawn on it. Drawing calls belong between BeginDraw and EndDraw, and a device context target
 * needs BindDC before that.
 */
#pragma once

// Direct2D, d2d1.dll. What is drawn shows when drawing ends, and that is when errors come too.

#include "dxgiformat.h"
#include "objbase.h"

struct IWICBitmap;
struct IWICBitmapSource;

// Premultiplied colours are already scaled by alpha: full red at half opacity is 128, 0, 0 with
// alpha 128. IGNORE takes pixels as opaque.
enum D2D1_ALPHA_MODE { D2D1_ALPHA_MODE_PREMULTIPLIED = 1, D2D1_ALPHA_MODE_IGNORE = 3 };
struct D2D1_PIXEL_FORMAT {
    DXGI_FORMAT format;
    D2D1_ALPHA_MODE alphaMode;
};
// Components run from 0 to 1, not to 255.
struct D2D1_COLOR_F {
    float r, g, b, a;
};
struct D2D1_RECT_F {
    float left, top, right, bottom;
};
struct D2D1_SIZE_U {
    UINT width, height;
};
// In pixels; right and bottom lie just outside, so 0, 0, 64, 32 covers 64 by 32.
struct D2D1_RECT_U {
    UINT left, top, right, bottom;
};

struct D2D1_BITMAP_PROPERTIES {
    D2D1_PIXEL_FORMAT pixelFormat;
    // At 192, a bitmap 200 pixels wide measures 100 units.
    float dpiX, dpiY;
};
struct ID2D1Bitmap : IUnknown {
    // A null target means the whole bitmap. The pitch is the number of bytes from one row to the
    // next.
    virtual HRESULT CopyFromMemory(const D2D1_RECT_U* target, const void* rows, UINT pitch) = 0;

protected:
    // Protected, so that delete does not compile: objects end by Release.
    ~ID2D1Bitmap() = default;
};

// Rectangles on a target, and in a bitmap, count in units of 1/96 inch of its own resolution.
enum D2D1_BITMAP_INTERPOLATION_MODE { D2D1_BITMAP_INTERPOLATION_MODE_LINEAR = 1 };
enum D2D1_ANTIALIAS_MODE { D2D1_ANTIALIAS_MODE_PER_PRIMITIVE = 0 };
struct ID2D1RenderTarget : IUnknown {
    virtual HRESULT CreateBitmap(D2D1_SIZE_U size, const void* rows, UINT pitch,
                                 const D2D1_BITMAP_PROPERTIES* properties, ID2D1Bitmap** bitmap) = 0;
    // A copy of the source as it is now, which has to be premultiplied.
    virtual HRESULT CreateBitmapFromWicBitmap(IWICBitmapSource* source,
                                              const D2D1_BITMAP_PROPERTIES* properties,
                                              ID2D1Bitmap** bitmap) = 0;
    virtual void DrawBitmap(ID2D1Bitmap* bitmap, const D2D1_RECT_F* target, float opacity,
                            D2D1_BITMAP_INTERPOLATION_MODE mode, const D2D1_RECT_F* source) = 0;
    // Each push needs its pop before EndDraw, which otherwise fails.
    virtual void PushAxisAlignedClip(const D2D1_RECT_F* part, D2D1_ANTIALIAS_MODE mode) = 0;
    virtual void PopAxisAlignedClip() = 0;
    // Fills only the current clip, if there is one.
    virtual void Clear(const D2D1_COLOR_F* color) = 0;
    virtual void BeginDraw() = 0;
    virtual HRESULT EndDraw(ULONGLONG* tag1 = nullptr, ULONGLONG* tag2 = nullptr) = 0;

protected:
    ~ID2D1RenderTarget() = default;
};
struct ID2D1DCRenderTarget : ID2D1RenderTarget {
    virtual HRESULT BindDC(HDC dc, const RECT* part) = 0;

protected:
    ~ID2D1DCRenderTarget() = default;
};

enum D2D1_RENDER_TARGET_TYPE { D2D1_RENDER_TARGET_TYPE_DEFAULT = 0 };
enum D2D1_RENDER_TARGET_USAGE { D2D1_RENDER_TARGET_USAGE_NONE = 0 };
enum D2D1_FEATURE_LEVEL { D2D1_FEATURE_LEVEL_DEFAULT = 0 };
struct D2D1_RENDER_TARGET_PROPERTIES {
    D2D1_RENDER_TARGET_TYPE type;
    D2D1_PIXEL_FORMAT pixelFormat;
    float dpiX, dpiY;
    D2D1_RENDER_TARGET_USAGE usage;
    D2D1_FEATURE_LEVEL minLevel;
};
struct ID2D1Factory : IUnknown {
    virtual HRESULT CreateWicBitmapRenderTarget(IWICBitmap* bitmap,
                                                const D2D1_RENDER_TARGET_PROPERTIES* properties,
                                                ID2D1RenderTarget** target) = 0;
    // Needs the format B8G8R8A8_UNORM, with premultiplied or ignored alpha.
    virtual HRESULT CreateDCRenderTarget(const D2D1_RENDER_TARGET_PROPERTIES* properties,
                                         ID2D1DCRenderTarget** target) = 0;

protected:
    ~ID2D1Factory() = default;
};
inline constexpr IID IID_ID2D1Factory{
    0x06152247, 0x6F50, 0x465A, {0x92, 0x45, 0x11, 0x8B, 0xFD, 0x3B, 0x60, 0x07}};

constexpr HRESULT D2DERR_WRONG_STATE = static_cast<HRESULT>(0x88990001);
// The target is lost: release it and its bitmaps, then make them anew.
constexpr HRESULT D2DERR_RECREATE_TARGET = static_cast<HRESULT>(0x8899000C);

// No locking inside: threads must not use the factory or its objects at the same time.
enum D2D1_FACTORY_TYPE { D2D1_FACTORY_TYPE_SINGLE_THREADED = 0 };
struct D2D1_FACTORY_OPTIONS;
extern "C" HRESULT D2D1CreateFactory(D2D1_FACTORY_TYPE type, REFIID id, const D2D1_FACTORY_OPTIONS* options,
                                     void** factory);
