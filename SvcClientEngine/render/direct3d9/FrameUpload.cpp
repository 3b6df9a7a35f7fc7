#include "FrameUpload.h"

#include <cstdlib>
#include <optional>

#include "DrawGeometry.h"
#include "DrawerLog.h"
#include "PixelCopies.h"

namespace torva {

namespace {

constexpr uint32_t kYV12 = KivFourCC("YV12"), kNV12 = KivFourCC("NV12"), kYUY2 = KivFourCC("YUY2"),
                   kUYVY = KivFourCC("UYVY");

const char* GetFillName(uint32_t compression) {
    if (compression == BI_RGB) return "FillSurface_BGR";
    if (compression == kNV12) return "FillSurface_NV12";
    return compression == kYUY2 || compression == kUYVY ? "FillSurface_YUY2AndUYVY" : "FillSurface_I420AndYV12";
}

std::optional<KivRgbRows> GetRgbRows(D3DFORMAT format) {
    switch (format) {
        case D3DFMT_X8R8G8B8:
            return KivRgbRows::kBgra;
        case D3DFMT_R8G8B8:
            return KivRgbRows::kBgr;
        case D3DFMT_R5G6B5:
            return KivRgbRows::kRgb565;
        case D3DFMT_X1R5G5B5:
            return KivRgbRows::kRgb555;
        default:
            return {};
    }
}

bool CopyYuv(const uint8_t* frame, const BITMAPINFOHEADER& description, const RECT& part,
             const KivSurfaceRows& rows) {
    const uint32_t compression = description.biCompression;
    const ptrdiff_t width = description.biWidth, height = std::abs(description.biHeight);
    const ptrdiff_t left = part.left, top = part.top;
    const auto part_width = static_cast<uint32_t>(KivWidth(part)),
               part_height = static_cast<uint32_t>(KivHeight(part));
    if (compression == kYUY2 || compression == kUYVY)
        return BltYUV_Packed(frame + 2 * (top * width + left), 2 * width, compression, rows, part_width,
                             part_height);
    const uint8_t* const luma = frame + top * width + left;
    const uint8_t* const chroma = frame + width * height;
    if (compression == kNV12) {
        return BltYUV_NV12({{luma, chroma + top / 2 * width + left, nullptr}, {width, width}}, rows, part_width,
                           part_height);
    }
    const ptrdiff_t chroma_width = width / 2, offset = top / 2 * chroma_width + left / 2;
    const uint8_t* const first = chroma + offset;
    const uint8_t* const second = first + chroma_width * height / 2;
    const bool v_first = compression == kYV12;
    return BltYUV_Planar({{luma, v_first ? second : first, v_first ? first : second}, {width, chroma_width}},
                         rows, part_width, part_height);
}

// For desktops of other formats.
HRESULT CopyByGdi(IDirect3DSurface9* surface, const uint8_t* frame, const BITMAPINFOHEADER& description,
                  const RECT& part, const void* drawer) {
    HDC dc = nullptr;
    HRESULT result = surface->GetDC(&dc);
    if (FAILED(result)) {
        KivLogOfDrawer(drawer, 0, "CDirect3D9ExDraw::FillSurface_BGR(), GetDC failed! errorcode = ", result);
        return result;
    }
    StretchFramePart(frame, description, part, dc, KivWidth(part), KivHeight(part));
    result = surface->ReleaseDC(dc);
    if (FAILED(result))
        KivLogOfDrawer(drawer, 0,
                       "CDirect3D9ExDraw::FillSurface_BGR(), ReleaseDC failed! errorcode = ", result);
    return result;
}

}  // namespace

HRESULT UploadFrame(IDirect3DSurface9* surface, D3DFORMAT format, const uint8_t* frame,
                    const BITMAPINFOHEADER& description, const RECT& part, const void* drawer) {
    const uint32_t compression = description.biCompression;
    const auto rgb = GetRgbRows(format);
    if (compression == BI_RGB && !rgb) return CopyByGdi(surface, frame, description, part, drawer);
    const char* const trace = GetFillName(compression);
    D3DLOCKED_RECT locked{};
    const HRESULT result = surface->LockRect(&locked, nullptr, 0);
    if (FAILED(result)) {
        KivLogOfDrawer(drawer, 0, "CDirect3D9ExDraw::", trace, "(), LockRect failed! errorcode = ", result);
        return result;
    }
    bool copied = locked.pBits != nullptr;
    if (!copied) {
        KivLogOfDrawer(drawer, 0, "CDirect3D9ExDraw::", trace, "(), dr.pBits is empty!)");
    } else if (compression == BI_RGB) {
        BltFramePart(frame, description, part, static_cast<uint8_t*>(locked.pBits), locked.Pitch, *rgb);
    } else {
        copied = CopyYuv(frame, description, part, {static_cast<uint8_t*>(locked.pBits), locked.Pitch, format});
        if (!copied)
            KivLogOfDrawer(drawer, 0, "CDirect3D9ExDraw::", trace, "(), copy failed! (",
                           FourCCToString(compression), ") -> (", FourCCToString(format), ")");
    }
    surface->UnlockRect();
    return copied ? S_OK : E_FAIL;
}

}  // namespace torva
