#pragma once

#include "CDraw.h"
#include "d3d9.h"

namespace torva {

// Writes a part of a frame into a surface of that part's size. The drawer is named in log lines.
HRESULT UploadFrame(IDirect3DSurface9* surface, D3DFORMAT format, const uint8_t* frame,
                    const BITMAPINFOHEADER& description, const RECT& part, const void* drawer);

}  // namespace torva
