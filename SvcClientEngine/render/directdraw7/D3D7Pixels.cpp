/*
 * Writes frame pixels and single colours in the format that a surface happens to have.
 * KivFillSurface copies rows straight into locked memory when GetRows knows the layout, and
 * otherwise lets GDI convert through a device context. KivGetPixelValue builds the value for a
 * colour fill from the format's bit masks.
 */
#include "D3D7Pixels.h"

#include <bit>
#include <cstdlib>
#include <optional>

#include "DrawGeometry.h"
#include "KivLog.h"
#include "PixelCopies.h"

namespace torva {

namespace {

// Nothing: the system has to convert.
std::optional<KivRgbRows> GetRows(const DDPIXELFORMAT& format) {
    if (format.dwRGBBitCount == 32) return KivRgbRows::kBgra;
    if (format.dwRGBBitCount == 24) return KivRgbRows::kBgr;
    if (format.dwRGBBitCount != 16) return {};
    // Both 16-bit layouts have the same bit count, so the green mask decides: six bits or five.
    if (format.dwGBitMask == 0x07E0) return KivRgbRows::kRgb565;
    if (format.dwGBitMask == 0x03E0) return KivRgbRows::kRgb555;
    return {};
}

HRESULT FillThroughGdi(IDirectDrawSurface7& surface, const uint8_t* frame, const BITMAPINFOHEADER& description,
                       const RECT& part) {
    HDC dc = nullptr;
    HRESULT hr = surface.GetDC(&dc);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::FillSurface_BGR(), GetDC failed! errorcode = ", hr);
        return hr;
    }
    StretchFramePart(frame, description, part, dc, KivWidth(part), KivHeight(part));
    // The surface stays locked until its device context is released, so no blit could use it
    // before this.
    hr = surface.ReleaseDC(dc);
    if (FAILED(hr)) KivLog(0, "CDirect3D7Draw::FillSurface_BGR(), ReleaseDC failed! errorcode = ", hr);
    return hr;
}

}  // namespace

HRESULT KivFillSurface(IDirectDrawSurface7& surface, const DDPIXELFORMAT& format, const uint8_t* frame,
                       const BITMAPINFOHEADER& description, const RECT& part) {
    if ((format.dwFlags & DDPF_RGB) == 0) {
        KivLog(0, "CDirect3D7Draw::FillSurface_BGR(), !(ddsdDest.ddpfPixelFormat.dwFlags & DDPF_RGB)");
        return E_ABORT;
    }
    const std::optional<KivRgbRows> rows = GetRows(format);
    // The height is negative in bitmaps whose rows run from top to bottom.
    const RECT whole{0, 0, description.biWidth, std::abs(description.biHeight)};
    // A part that reaches beyond the frame is left to GDI too, so the direct copy only gets
    // rectangles within the frame.
    if (!rows || !IsRectInside(part, whole)) return FillThroughGdi(surface, frame, description, part);
    DDSURFACEDESC2 locked{};
    locked.dwSize = sizeof(locked);
    const HRESULT hr = surface.Lock(nullptr, &locked, DDLOCK_WAIT | DDLOCK_WRITEONLY, nullptr);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::FillSurface_BGR(), Lock failed! errorcode = ", hr);
        return hr;
    }
    BltFramePart(frame, description, part, static_cast<uint8_t*>(locked.lpSurface), locked.lPitch, *rows);
    return surface.Unlock(nullptr);
}

DWORD KivGetPixelValue(const DDPIXELFORMAT& format, COLORREF color) {
    // Keeps the upper bits of a channel and moves them to its mask. In 5-6-5, red 153, green 102
    // and blue 51 become 19, 25 and 6, which together give 0x9B26. An empty mask has to give 0
    // early, since its count of trailing zeros, 32, is no valid shift. Alpha, where there is any,
    // is filled with ones.
    const auto place = [](DWORD value, DWORD mask) {
        const int bits = std::popcount(static_cast<uint32_t>(mask));
        return bits == 0 ? 0 : (bits < 8 ? value >> (8 - bits) : value) << std::countr_zero(uint32_t{mask});
    };
    return place(color & 0xFF, format.dwRBitMask) | place(color >> 8 & 0xFF, format.dwGBitMask) |
           place(color >> 16 & 0xFF, format.dwBBitMask) | place(0xFF, format.dwRGBAlphaBitMask);
}

}  // namespace torva
