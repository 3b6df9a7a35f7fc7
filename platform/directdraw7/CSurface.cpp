/*
 * Keeps surfaces as 32-bit pixels and fills, copies, locks, loses and restores them. Begin takes
 * planned faults and finds out whether the surface is lost, by comparing its loss count with the
 * display's; Restore makes the two equal again. Blt draws into the pixels, except on the primary
 * surface, where BltToWindow draws on the clipper's window instead. Lock writes the pixels out in
 * the surface's own format, and Unlock reads them back.
 */
#include "CSurface.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "KivGdi.h"

namespace {

KivArea GetArea(const RECT& rect) {
    return {static_cast<float>(rect.left), static_cast<float>(rect.top), static_cast<float>(rect.right),
            static_cast<float>(rect.bottom)};
}

}  // namespace

// Takes over the display's present loss count, so a new surface doesn't start as lost. Rows follow
// each other without padding, so a width of 640 gives a stride of 2560 bytes.
CSurface::CSurface(std::shared_ptr<Display> display, const DDSURFACEDESC2& description)
    : m_display(std::move(display)),
      m_description(description),
      m_losses(m_display->losses),
      m_pixels(size_t{description.dwWidth} * description.dwHeight),
      m_canvas{reinterpret_cast<uint8_t*>(m_pixels.data()), ptrdiff_t{4} * description.dwWidth,
               static_cast<int32_t>(description.dwWidth), static_cast<int32_t>(description.dwHeight)} {}

// System memory isn't affected when the display loses its surfaces, and managed textures are
// looked after by DirectDraw.
bool CSurface::CanBeLost() const {
    return !Is(DDSCAPS_SYSTEMMEMORY) && (m_description.ddsCaps.dwCaps2 & DDSCAPS2_TEXTUREMANAGE) == 0;
}

HRESULT CSurface::Begin(const char* call) const {
    const HRESULT fault = TakeFault(*m_display, call);
    // A loss isn't returned at once, since it strikes the display and not this surface in
    // particular. TakeFault has counted it already, and the comparison below reports it if this
    // surface can be lost. One in system memory goes on with DD_OK.
    if (fault != DD_OK && fault != DDERR_SURFACELOST) return fault;
    return CanBeLost() && m_losses != m_display->losses ? DDERR_SURFACELOST : DD_OK;
}

HRESULT CSurface::IsLost() {
    return Begin("IDirectDrawSurface7::IsLost");
}

HRESULT CSurface::Restore() {
    const uint32_t losses = m_display->losses;
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDrawSurface7::Restore")) return fault;
    // Restoring gives the memory back but not the picture: after a loss the pixels get one plain
    // colour and must be drawn again. One call makes up for several losses, as it takes over the
    // display's count. If the counts were equal, the pixels stay.
    if (CanBeLost() && std::exchange(m_losses, losses) != losses)
        std::fill(m_pixels.begin(), m_pixels.end(), 0xFFC71585);
    return DD_OK;
}

bool CSurface::Contains(const RECT& rect) const {
    // Right and bottom are exclusive, so in a width of 100 a right edge of 100 fits and 101
    // doesn't. Empty and reversed rectangles fail as well.
    return rect.left >= 0 && rect.top >= 0 && rect.right <= m_canvas.width && rect.bottom <= m_canvas.height &&
           rect.left < rect.right && rect.top < rect.bottom;
}

HRESULT CSurface::Blt(RECT* target, IDirectDrawSurface7* source, RECT* part, DWORD flags, DDBLTFX* effects) {
    if (const HRESULT state = Begin("IDirectDrawSurface7::Blt")) return state;
    const bool is_seen = Is(DDSCAPS_PRIMARYSURFACE);
    // Targets on the primary surface are places on the screen, so they aren't measured against
    // this surface's own size.
    if (!is_seen && !Contains(*target)) return DDERR_INVALIDRECT;
    if ((flags & DDBLT_COLORFILL) != 0) {
        if (is_seen) return DDERR_UNSUPPORTED;
        // The fill colour comes in the surface's own format. With 565, 0xF800 becomes 0xFFFF0000,
        // opaque red.
        if (KivIsDrawing())
            KivFill(m_canvas.Cut(*target), DecodePixel(m_description.ddpfPixelFormat, effects->dwFillColor));
        return DD_OK;
    }
    auto& from = static_cast<CSurface&>(*source);
    // The counts are compared directly, because Begin on the source would take a second planned
    // fault within one call.
    if (from.CanBeLost() && from.m_losses != m_display->losses) return DDERR_SURFACELOST;
    if (!IsOfSameDisplay(from)) return DDERR_INVALIDPARAMS;
    if (!from.Contains(*part)) return DDERR_INVALIDRECT;
    // Blt doesn't convert between formats, even though both sides are kept with 32 bits.
    if (!IsSameFormat(from.m_description.ddpfPixelFormat, m_description.ddpfPixelFormat))
        return DDERR_UNSUPPORTED;
    KivArea area = GetArea(*part);
    if ((flags & DDBLT_DDFX) != 0) {
        // Swapped edges make the source be read backwards: 0 to 100 becomes 100 to 0. The target
        // stays as it is.
        if ((effects->dwDDFX & DDBLTFX_MIRRORLEFTRIGHT) != 0) std::swap(area.left, area.right);
        if ((effects->dwDDFX & DDBLTFX_MIRRORUPDOWN) != 0) std::swap(area.top, area.bottom);
    }
    if (is_seen) return BltToWindow(*target, from.m_canvas, area);
    if (KivIsDrawing())
        KivDraw(m_canvas, GetArea(*target), from.m_canvas, area, {.filter = KivFilter::kLinear});
    return DD_OK;
}

HRESULT CSurface::BltToWindow(const RECT& target, const KivCanvas& source, const KivArea& part) const {
    // The window to draw on is known through the clipper alone.
    if (!m_clipper) return DDERR_NOCLIPPERATTACHED;
    RECT place = target;
    MONITORINFO info{};
    info.cbSize = sizeof(info);
    // The primary surface starts at its monitor's corner, but screen coordinates start at the main
    // monitor's. On a monitor that begins at 1920, x = 10 becomes 1930.
    if (m_display->monitor && GetMonitorInfoW(m_display->monitor, &info))
        OffsetRect(&place, info.rcMonitor.left, info.rcMonitor.top);
    // Turns screen coordinates into those of the window's client area. The rectangle is passed as
    // its two corner points.
    MapWindowPoints(nullptr, m_clipper->GetWindow(), reinterpret_cast<LPPOINT>(&place), 2);
    if (!KivIsDrawing()) return DD_OK;
    KivDrawOnWindow(m_clipper->GetWindow(), [&](const KivCanvas& window) {
        KivDraw(window, GetArea(place), source, part, {.filter = KivFilter::kLinear});
    });
    return DD_OK;
}

HRESULT CSurface::GetDC(HDC* dc) {
    if (const HRESULT state = Begin("IDirectDrawSurface7::GetDC")) return state;
    *dc = KivCreateCanvasDC(m_canvas);
    return DD_OK;
}

HRESULT CSurface::ReleaseDC(HDC dc) {
    // The DC is deleted first, so it is freed even if the surface turns out to be lost.
    return DeleteDC(dc) ? Begin("IDirectDrawSurface7::ReleaseDC") : DDERR_INVALIDPARAMS;
}

HRESULT CSurface::GetSurfaceDesc(DDSURFACEDESC2* description) {
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDrawSurface7::GetSurfaceDesc")) return fault;
    if (description->dwSize != sizeof(*description)) return DDERR_INVALIDPARAMS;
    *description = m_description;
    return DD_OK;
}

HRESULT CSurface::Lock(RECT*, DDSURFACEDESC2* description, DWORD, HANDLE) {
    if (const HRESULT state = Begin("IDirectDrawSurface7::Lock")) return state;
    // The caller must have set dwSize, and a second Lock before Unlock is refused, as it would
    // overwrite what was written since the first.
    if (description->dwSize != sizeof(*description) || m_is_locked) return DDERR_INVALIDPARAMS;
    const DDPIXELFORMAT& format = m_description.ddpfPixelFormat;
    const size_t bytes = format.dwRGBBitCount / 8;
    // Rows are rounded up to 16 bytes: 10 pixels of 3 bytes need 30 and get 32. Callers must step
    // by lPitch, not by the width.
    const size_t pitch = (m_description.dwWidth * bytes + 15) / 16 * 16;
    m_locked.resize(pitch * m_description.dwHeight);
    m_is_locked = true;
    *description = m_description;
    // Pitch and address must be set after the description was copied, which would overwrite them.
    description->lPitch = static_cast<LONG>(pitch);
    description->lpSurface = m_locked.data();
    for (size_t y = 0; KivIsDrawing() && y < m_description.dwHeight; y++) {
        for (size_t x = 0; x < m_description.dwWidth; x++) {
            const uint32_t value = EncodePixel(format, m_pixels[y * m_description.dwWidth + x]);
            // Copies the low bytes of the value, which come first in little-endian memory. With 24
            // bits, the fourth byte is left out so that it doesn't run into the next pixel.
            std::memcpy(m_locked.data() + y * pitch + x * bytes, &value, bytes);
        }
    }
    return DD_OK;
}

HRESULT CSurface::Unlock(RECT*) {
    // The flag is cleared in the same step, so a second Unlock fails.
    if (!std::exchange(m_is_locked, false)) return DDERR_INVALIDPARAMS;
    const DDPIXELFORMAT& format = m_description.ddpfPixelFormat;
    const size_t bytes = format.dwRGBBitCount / 8, pitch = m_locked.size() / m_description.dwHeight;
    for (size_t y = 0; KivIsDrawing() && y < m_description.dwHeight; y++) {
        for (size_t x = 0; x < m_description.dwWidth; x++) {
            // Must start at 0, because with 16 or 24 bits the copy leaves the upper bytes
            // untouched.
            uint32_t value = 0;
            std::memcpy(&value, m_locked.data() + y * pitch + x * bytes, bytes);
            m_pixels[y * m_description.dwWidth + x] = DecodePixel(format, value);
        }
    }
    if (KivIsDrawing()) m_locked = {};  // so that sanitizers see who writes on
    // Asked last, so the lock ends and its pixels are taken over even when a loss is reported.
    return Begin("IDirectDrawSurface7::Unlock");
}

HRESULT CSurface::SetClipper(IDirectDrawClipper* clipper) {
    if (const HRESULT fault = TakeFault(*m_display, "IDirectDrawSurface7::SetClipper")) return fault;
    m_clipper = KivPtr(static_cast<CClipper*>(clipper));
    return DD_OK;
}
