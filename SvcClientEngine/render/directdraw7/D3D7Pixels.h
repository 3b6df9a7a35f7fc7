#pragma once

#include "CDraw.h"
#include "ddraw.h"

namespace torva {

// Copies a part of a 24-bit frame to the upper left corner of a surface.
HRESULT KivFillSurface(IDirectDrawSurface7& surface, const DDPIXELFORMAT& format, const uint8_t* frame,
                       const BITMAPINFOHEADER& description, const RECT& part);

// A colour as the pixels of that format have it.
DWORD KivGetPixelValue(const DDPIXELFORMAT& format, COLORREF color);

}  // namespace torva
