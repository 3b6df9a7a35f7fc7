/*
 * Implements the flat GDI+ functions needed to draw a picture in memory, scaled, on a device
 * context. GdiplusStartup and GdiplusShutdown count users, and the creating and drawing calls fail
 * through Begin while there are none. Images, graphics and attributes are small objects handed out
 * as their base types and cast back on use. GdipDrawImageRectRectI brings them together: it
 * prepares the source, and KivDrawOnDC supplies the canvas on which KivDraw draws.
 */
#include "gdiplus.h"

#include <atomic>
#include <new>
#include <vector>

#include "KivCatchNoMemory.h"
#include "KivFaults.h"
#include "KivGdi.h"
#include "KivScreenState.h"

using namespace Gdiplus;

namespace {

std::atomic<uint32_t> g_users{0};

// Refers to the rows given at creation without copying them, so their owner must keep them until
// the image is disposed of.
struct Bitmap final : GpBitmap {
    KivDrawingObject counted;
    KivCanvas rows;
};
struct Graphics final : GpGraphics {
    KivDrawingObject counted;
    // Only the handle is kept; the context behind it is looked up at each drawing.
    HDC dc;
};
struct Attributes final : GpImageAttributes {
    KivDrawingObject counted;
    WrapMode wrap = WrapModeClamp;
};

// Whether the call may go on. What was ordered to fail gives nothing.
bool Begin(const char* call) {
    // The fault is taken first, so an ordered one is used up even when nobody has started GDI+.
    return KivTakeFault(call) == 0 && g_users != 0;
}

// The part within a frame of nothing, into which the picture's edges fade.
std::vector<uint32_t> CopyWithEdges(const KivCanvas& part) {
    const int32_t width = part.width + 2, height = part.height + 2;
    // The vector starts as zeros, which makes the frame transparent. A part of 2 by 2 pixels
    // becomes 4 by 4.
    std::vector<uint32_t> pixels(static_cast<size_t>(width) * static_cast<size_t>(height));
    const KivCanvas whole{reinterpret_cast<uint8_t*>(pixels.data()), ptrdiff_t{4} * width, width, height};
    // Copied pixels are made fully opaque whatever their top byte held. With alpha either full or
    // zero over black, the result is already premultiplied.
    for (int32_t y = 0; y < part.height; y++)
        for (int32_t x = 0; x < part.width; x++) whole.Store(x + 1, y + 1, part.Load(x, y) | 0xFF000000);
    return pixels;
}

KivArea GetArea(INT x, INT y, INT width, INT height) {
    // An area holds its corners, not its size: x 10 and width 5 give 10 to 15.
    return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(x + width),
            static_cast<float>(y + height)};
}

}  // namespace

Status Gdiplus::GdiplusStartup(ULONG_PTR* token, const GdiplusStartupInput* input, GdiplusStartupOutput*) {
    if (KivTakeFault("GdiplusStartup")) return GenericError;
    if (!token || !input || input->GdiplusVersion != 1) return InvalidParameter;
    g_users++;
    *token = reinterpret_cast<ULONG_PTR>(new KivDrawingObject);
    return Ok;
}

void Gdiplus::GdiplusShutdown(ULONG_PTR token) {
    // The token is the address of the object made by GdiplusStartup, so each token may come here
    // once only.
    delete reinterpret_cast<KivDrawingObject*>(token);
    g_users--;
}

GpStatus DllExports::GdipCreateBitmapFromGdiDib(const BITMAPINFO* info, void* bits, GpBitmap** bitmap) {
    if (!Begin("GdipCreateBitmapFromGdiDib")) return GenericError;
    const KivCanvas rows = KivCanvasOfRows(info->bmiHeader, bits);
    if (!rows.top) return InvalidParameter;
    auto* const made = new Bitmap;
    made->rows = rows;
    *bitmap = made;
    return Ok;
}

GpStatus DllExports::GdipDisposeImage(GpImage* image) {
    if (!image) return InvalidParameter;
    // Images are made only as Bitmap here, which is what makes the cast right; deleting through
    // that type runs its destructor.
    delete static_cast<Bitmap*>(image);
    return Ok;
}

GpStatus DllExports::GdipCreateFromHDC(HDC dc, GpGraphics** graphics) {
    if (!Begin("GdipCreateFromHDC")) return GenericError;
    if (!dc) return OutOfMemory;
    auto* const made = new (std::nothrow) Graphics;
    if (!made) return OutOfMemory;
    made->dc = dc;
    *graphics = made;
    return Ok;
}

GpStatus DllExports::GdipDeleteGraphics(GpGraphics* graphics) {
    if (!graphics) return InvalidParameter;
    delete static_cast<Graphics*>(graphics);
    return Ok;
}

// All modes draw alike here.
GpStatus DllExports::GdipSetInterpolationMode(GpGraphics* graphics, InterpolationMode) {
    return graphics ? Ok : InvalidParameter;
}

GpStatus DllExports::GdipCreateImageAttributes(GpImageAttributes** attributes) {
    if (!Begin("GdipCreateImageAttributes")) return GenericError;
    *attributes = new Attributes;
    return Ok;
}

GpStatus DllExports::GdipDisposeImageAttributes(GpImageAttributes* attributes) {
    if (!attributes) return InvalidParameter;
    delete static_cast<Attributes*>(attributes);
    return Ok;
}

GpStatus DllExports::GdipSetImageAttributesWrapMode(GpImageAttributes* attributes, WrapMode mode, ARGB, BOOL) {
    if (!attributes) return InvalidParameter;
    static_cast<Attributes*>(attributes)->wrap = mode;
    return Ok;
}

GpStatus DllExports::GdipDrawImageRectRectI(GpGraphics* graphics, GpImage* image, INT x, INT y, INT width,
                                            INT height, INT source_x, INT source_y, INT source_width,
                                            INT source_height, GpUnit unit, const GpImageAttributes* attributes,
                                            DrawImageAbort, void*) {
    if (!Begin("GdipDrawImageRectRectI")) return GenericError;
    if (!graphics || !image || unit != UnitPixel) return InvalidParameter;
    // With drawing off, the call reports success and leaves the target untouched.
    if (!KivIsDrawing()) return Ok;
    return KivCatchNoMemory(OutOfMemory, [&] {
        const KivCanvas& rows = static_cast<const Bitmap*>(image)->rows;
        // Missing attributes, or a wrap mode other than WrapModeTileFlipXY, blend the edges with
        // the transparent surroundings. With that mode the rows are read directly and the edges
        // stay solid.
        const bool fades =
            !attributes || static_cast<const Attributes*>(attributes)->wrap != WrapModeTileFlipXY;
        KivCanvas from = rows;
        KivArea part = GetArea(source_x, source_y, source_width, source_height);
        KivDrawing drawing{.filter = KivFilter::kLinear};
        // Declared outside the branch because `from` points into it until the drawing is done.
        std::vector<uint32_t> pixels;
        if (fades) {
            const KivCanvas shown =
                rows.Cut({source_x, source_y, source_x + source_width, source_y + source_height});
            pixels = CopyWithEdges(shown);
            from = {reinterpret_cast<uint8_t*>(pixels.data()), ptrdiff_t{4} * (shown.width + 2),
                    shown.width + 2, shown.height + 2};
            // The frame shifts the picture by one pixel: 100 by 50 pixels lie in a copy of 102 by
            // 52, from 1, 1 to 101, 51.
            part = GetArea(1, 1, shown.width, shown.height);
            // Without blending, the frame's zeros would be drawn as dark edges instead of letting
            // the target show through.
            drawing.blend = KivBlend::kPremultiplied;
        }
        const bool drawn = KivDrawOnDC(static_cast<Graphics*>(graphics)->dc, [&](const KivCanvas& canvas) {
            KivDraw(canvas, GetArea(x, y, width, height), from, part, drawing);
        });
        // False means that the context is gone or has nothing to draw on.
        return drawn ? Ok : GenericError;
    });
}
