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

struct Upload {
    const uint8_t* frame;
    ptrdiff_t width, height;  // of the frame
    ptrdiff_t left, top;      // of the part
    uint32_t part_width, part_height;
};

bool CopyYuv(const Upload& upload, uint32_t compression, const KivSurfaceRows& rows) {
    const auto& [frame, width, height, left, top, part_width, part_height] = upload;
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

void CopyRgb(const Upload& upload, bool bottom_up, KivRgbRows form, const D3DLOCKED_RECT& locked) {
    const ptrdiff_t pitch = (upload.width * 24 + 31) / 32 * 4;
    const ptrdiff_t first_row = bottom_up ? upload.height - 1 - upload.top : upload.top;
    BltBGR(upload.frame + first_row * pitch + 3 * upload.left, bottom_up ? -pitch : pitch,
           static_cast<uint8_t*>(locked.pBits), locked.Pitch, form, upload.part_width, upload.part_height);
}

// For desktops of other formats.
HRESULT CopyByGdi(IDirect3DSurface9* surface, const Upload& upload, const BITMAPINFOHEADER& description,
                  const void* drawer) {
    HDC dc = nullptr;
    HRESULT result = surface->GetDC(&dc);
    if (FAILED(result)) {
        KivLogOfDrawer(drawer, 0, "CDirect3D9ExDraw::FillSurface_BGR(), GetDC failed! errorcode = ", result);
        return result;
    }
    BITMAPINFO info{};
    info.bmiHeader = description;
    const int width = static_cast<int>(upload.part_width), height = static_cast<int>(upload.part_height);
    const int first_row = static_cast<int>(upload.height - upload.top) - height;  // they count from the bottom
    StretchDIBits(dc, 0, 0, width, height, static_cast<int>(upload.left), first_row, width, height,
                  upload.frame, &info, DIB_RGB_COLORS, SRCCOPY);
    result = surface->ReleaseDC(dc);
    if (FAILED(result))
        KivLogOfDrawer(drawer, 0,
                       "CDirect3D9ExDraw::FillSurface_BGR(), ReleaseDC failed! errorcode = ", result);
    return result;
}

}  // namespace

HRESULT UploadFrame(IDirect3DSurface9* surface, D3DFORMAT format, const uint8_t* frame,
                    const BITMAPINFOHEADER& description, const RECT& part, const void* drawer) {
    const Upload upload{frame,
                        description.biWidth,
                        std::abs(description.biHeight),
                        part.left,
                        part.top,
                        static_cast<uint32_t>(KivWidth(part)),
                        static_cast<uint32_t>(KivHeight(part))};
    const uint32_t compression = description.biCompression;
    const auto rgb = GetRgbRows(format);
    if (compression == BI_RGB && !rgb) return CopyByGdi(surface, upload, description, drawer);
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
        CopyRgb(upload, description.biHeight > 0, *rgb, locked);
    } else {
        copied = CopyYuv(upload, compression, {static_cast<uint8_t*>(locked.pBits), locked.Pitch, format});
        if (!copied)
            KivLogOfDrawer(drawer, 0, "CDirect3D9ExDraw::", trace, "(), copy failed! (",
                           FourCCToString(compression), ") -> (", FourCCToString(format), ")");
    }
    surface->UnlockRect();
    return copied ? S_OK : E_FAIL;
}

}  // namespace torva
