#include "CGDIDraw.h"

#include <algorithm>

#include "KivLog.h"
#include "PixelCopies.h"

namespace torva {

namespace {

// The caller's device context, or the window's own for a while.
class CTargetDC {
public:
    CTargetDC(HWND window, HDC given)
        : m_window(window), m_is_own(!given), m_dc(given ? given : ::GetDC(window)) {}
    CTargetDC(const CTargetDC&) = delete;
    CTargetDC& operator=(const CTargetDC&) = delete;
    ~CTargetDC() {
        if (m_is_own && m_dc) ReleaseDC(m_window, m_dc);
    }
    HDC Get() const { return m_dc; }

private:
    const HWND m_window;
    const bool m_is_own;
    const HDC m_dc;
};

// The bitmap that shows a picture: the host's, or the drawer's own where the host gave bits.
HBITMAP GetShownBitmap(const KivPictureReference& picture, KivBitmap& resource) {
    if (picture.bmptype == KivPictureReference::kBitmap) return static_cast<HBITMAP>(picture.handle);
    if (!resource) resource = KivMakeBitmap(picture);
    return resource.get();
}

}  // namespace

std::unique_ptr<CDraw> CreateGDIDraw(HWND window, IDrawHelper* helper) {
    auto drawer = std::make_unique<CGDIDraw>();
    if (!drawer->Init(window, helper)) return nullptr;
    return drawer;
}

CGDIDraw::CGDIDraw() {
    KivLog(2, "CGDIDraw::CGDIDraw()");
}

CGDIDraw::~CGDIDraw() {
    KivLog(2, "CGDIDraw::~CGDIDraw()");
    CGDIDraw::UnInit();
}

bool CGDIDraw::Init(HWND window, IDrawHelper*) {
    m_window = window;
    m_stretch_mode = HALFTONE;
    m_canvas.SetStretchMode(m_stretch_mode);
    return true;
}

void CGDIDraw::UnInit() {
    for (auto& [id, picture] : m_pictures) picture.resource.reset();
    m_background_resource.reset();
    m_frame.Release();
    m_canvas.Release();
    m_window = nullptr;
}

int32_t CGDIDraw::Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                       const RECT* target) {
    if (KivIsEmpty(*target)) return KIV_DRAWN;
    if (!frame || !description) return KIV_DRAW_NEEDS_PICTURE;
    if (description->biCompression != BI_RGB) return KIV_DRAW_TYPE_REFUSED;
    const CTargetDC out(m_window, dc);
    if (!out.Get()) return KIV_DRAWN;

    const LONG width = KivWidth(*target), height = KivHeight(*target);
    // Without them the window keeps what it shows, until the next picture.
    if (!m_canvas.Prepare(out.Get(), width, height) ||
        !m_frame.Prepare(out.Get(), KivWidth(*source), KivHeight(*source))) {
        KivLogEvery(30, 0, "CGDIDraw::Draw(), no room for the picture, errorcode=", GetLastError());
        return KIV_DRAWN;
    }
    const auto [shown, placed] = AdjustRectsForAspectRatio(m_placing, *source, {0, 0, width, height}, 0);
    StretchFramePart(frame, *description, shown, m_frame.GetDC(), KivWidth(*source), KivHeight(*source));
    DrawPictures(m_frame.GetDC(), KivWidth(*source), KivHeight(*source), true);
    ChooseStretchMode(*source, placed);
    if (!KivIsSameRect(placed, {0, 0, width, height})) FillBackground(width, height);
    PlaceFrame(*source, placed);
    DrawPictures(m_canvas.GetDC(), width, height, false);
    BitBlt(out.Get(), target->left, target->top, width, height, m_canvas.GetDC(), 0, 0, SRCCOPY);
    return KIV_DRAWN;
}

bool CGDIDraw::DrawBkgnd(HDC dc, const RECT* target) {
    if (KivIsEmpty(*target)) return true;
    const CTargetDC out(m_window, dc);
    if (!out.Get()) return true;
    const LONG width = KivWidth(*target), height = KivHeight(*target);
    if (!m_canvas.Prepare(out.Get(), width, height)) return true;
    FillBackground(width, height);
    DrawPictures(m_canvas.GetDC(), width, height, false);
    BitBlt(out.Get(), target->left, target->top, width, height, m_canvas.GetDC(), 0, 0, SRCCOPY);
    return true;
}

// The finer way costs more than it shows where a large picture is enlarged.
void CGDIDraw::ChooseStretchMode(const RECT& source, const RECT& placed) {
    const int64_t width = KivWidth(source), height = KivHeight(source);
    const int64_t area = int64_t{KivWidth(placed)} * KivHeight(placed);
    const auto [smaller, larger] = std::minmax(width, height);
    const bool is_large = smaller >= 720, is_medium = smaller >= 360 && larger < 720;
    const int64_t limit = width * height * (is_large ? 1 : 4);
    const int mode = (is_large || is_medium) && area >= limit ? COLORONCOLOR : HALFTONE;
    if (mode == m_stretch_mode) return;
    m_stretch_mode = mode;
    m_canvas.SetStretchMode(mode);
    KivLog(2, "CGDIDraw::SetStretchMode ", mode, ", dst left = ", placed.left, ", right = ", placed.right,
           ", top = ", placed.top, ", bottom = ", placed.bottom);
}

void CGDIDraw::PlaceFrame(const RECT& source, const RECT& placed) {
    const LONG width = KivWidth(source), height = KivHeight(source);
    if (m_effects == 0 && KivWidth(placed) == width && KivHeight(placed) == height) {
        BitBlt(m_canvas.GetDC(), placed.left, placed.top, width, height, m_frame.GetDC(), 0, 0, SRCCOPY);
        return;
    }
    const bool mirror = (m_effects & KIV_DRAW_MIRROR) != 0, flip = (m_effects & KIV_DRAW_FLIP) != 0;
    StretchBlt(m_canvas.GetDC(), placed.left, placed.top, KivWidth(placed), KivHeight(placed), m_frame.GetDC(),
               mirror ? width - 1 : 0, flip ? height - 1 : 0, mirror ? -width : width, flip ? -height : height,
               SRCCOPY);
}

void CGDIDraw::FillBackground(LONG width, LONG height) {
    const HDC dc = m_canvas.GetDC();
    if (m_background.bktype == KivBackground::kColor) {
        const RECT area{0, 0, width, height};
        const COLORREF before = SetBkColor(dc, m_background.color);
        ExtTextOutW(dc, 0, 0, ETO_OPAQUE, &area, nullptr, 0, nullptr);
        SetBkColor(dc, before);
        return;
    }
    const HBITMAP bitmap = GetShownBitmap(m_background.picture, m_background_resource);
    BITMAP description{};
    if (!bitmap || GetObjectW(bitmap, sizeof(description), &description) == 0) return;
    const HDC memory = CreateCompatibleDC(dc);
    if (!memory) {
        KivLog(0, "CGDIDraw::FillBkgnd(),CreateCompatibleDC failed.errorcode=", GetLastError());
        return;
    }
    if (const HGDIOBJ before = SelectObject(memory, bitmap)) {
        StretchBlt(dc, 0, 0, width, height, memory, 0, 0, description.bmWidth, description.bmHeight, SRCCOPY);
        SelectObject(memory, before);
    }
    DeleteDC(memory);
}

void CGDIDraw::DrawPictures(HDC dc, LONG width, LONG height, bool on_frame) {
    if (!HasPictures(on_frame)) return;
    const HDC memory = CreateCompatibleDC(nullptr);
    if (!memory) {
        KivLog(0, "CreateCompatibleDC failed.errorcode=", GetLastError());
        return;
    }
    for (auto& [id, picture] : m_pictures) {
        if (picture.IsOnFrame() != on_frame) continue;
        const HBITMAP bitmap = GetShownBitmap(picture.description.picture, picture.resource);
        DIBSECTION section{};
        const int known = bitmap ? GetObjectW(bitmap, sizeof(section), &section) : 0;
        if (known == 0) continue;
        const LONG bitmap_width = section.dsBm.bmWidth, bitmap_height = section.dsBm.bmHeight;
        const RECT place =
            CalcPictureRect({0, 0, width, height}, picture.description, bitmap_width, bitmap_height);
        if (KivIsEmpty(place)) continue;
        const HGDIOBJ before = SelectObject(memory, bitmap);
        if (!before) continue;
        const COLORREF key = picture.description.color_key;
        if (key != kKivNoColorKey) {
            TransparentBlt(dc, place.left, place.top, KivWidth(place), KivHeight(place), memory, 0, 0,
                           bitmap_width, bitmap_height, key);
        } else if (known == sizeof(section) && section.dsBm.bmBitsPixel == 32) {
            AlphaBlend(dc, place.left, place.top, KivWidth(place), KivHeight(place), memory, 0, 0, bitmap_width,
                       bitmap_height, {AC_SRC_OVER, 0, 255, AC_SRC_ALPHA});
        } else {
            StretchBlt(dc, place.left, place.top, KivWidth(place), KivHeight(place), memory, 0, 0, bitmap_width,
                       bitmap_height, SRCCOPY);
        }
        SelectObject(memory, before);
    }
    DeleteDC(memory);
}

}  // namespace torva
