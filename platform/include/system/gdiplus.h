#pragma once

// GDI's imaging library, gdiplus.dll.

#include "windows.h"

namespace Gdiplus {

enum Status {
    Ok = 0,
    GenericError = 1,
    InvalidParameter = 2,
    OutOfMemory = 3,
    GdiplusNotInitialized = 18,
};
using GpStatus = Status;
using ARGB = DWORD;

enum InterpolationMode { InterpolationModeHighQualityBilinear = 6, InterpolationModeHighQualityBicubic = 7 };
enum WrapMode { WrapModeTileFlipXY = 3, WrapModeClamp = 4 };  // what lies beside an image
enum Unit { UnitPixel = 2 };
using GpUnit = Unit;

class GpImage {};
class GpBitmap : public GpImage {};
class GpGraphics {};
class GpImageAttributes {};

struct GdiplusStartupInput {
    DWORD GdiplusVersion = 1;
    LPVOID DebugEventCallback = nullptr;
    BOOL SuppressBackgroundThread = FALSE;
    BOOL SuppressExternalCodecs = FALSE;
};
struct GdiplusStartupOutput;
using DrawImageAbort = LPVOID;

extern "C" Status GdiplusStartup(ULONG_PTR* token, const GdiplusStartupInput* input,
                                 GdiplusStartupOutput* output);
extern "C" void GdiplusShutdown(ULONG_PTR token);

namespace DllExports {
extern "C" {

// Draws from the caller's memory, which stays his.
GpStatus GdipCreateBitmapFromGdiDib(const BITMAPINFO* info, void* bits, GpBitmap** bitmap);
GpStatus GdipDisposeImage(GpImage* image);
GpStatus GdipCreateFromHDC(HDC dc, GpGraphics** graphics);
GpStatus GdipDeleteGraphics(GpGraphics* graphics);
GpStatus GdipSetInterpolationMode(GpGraphics* graphics, InterpolationMode mode);
GpStatus GdipCreateImageAttributes(GpImageAttributes** attributes);
GpStatus GdipDisposeImageAttributes(GpImageAttributes* attributes);
GpStatus GdipSetImageAttributesWrapMode(GpImageAttributes* attributes, WrapMode mode, ARGB color, BOOL clamp);
GpStatus GdipDrawImageRectRectI(GpGraphics* graphics, GpImage* image, INT x, INT y, INT width, INT height,
                                INT source_x, INT source_y, INT source_width, INT source_height, GpUnit unit,
                                const GpImageAttributes* attributes, DrawImageAbort abort, void* abort_data);
}
}  // namespace DllExports

}  // namespace Gdiplus
