#include "CGDIPlusDrawer.h"

#include "KivLog.h"

namespace torva {

std::unique_ptr<CDraw> CreateGDIPlusDrawer(IDrawHelper* helper) {
    auto drawer = std::make_unique<CGDIPlusDrawer>();
    if (!drawer->Init(nullptr, helper)) return nullptr;
    return drawer;
}

CGDIPlusDrawer::~CGDIPlusDrawer() {
    CGDIPlusDrawer::UnInit();
}

bool CGDIPlusDrawer::FindFunctions() {
    const CSystemLibrary& library = *m_library;
    bool complete = library.Find(m_startup, "GdiplusStartup");
    complete &= library.Find(m_shutdown, "GdiplusShutdown");
    complete &= library.Find(m_functions.CreateBitmapFromGdiDib, "GdipCreateBitmapFromGdiDib");
    complete &= library.Find(m_functions.DisposeImage, "GdipDisposeImage");
    complete &= library.Find(m_functions.CreateFromHDC, "GdipCreateFromHDC");
    complete &= library.Find(m_functions.DeleteGraphics, "GdipDeleteGraphics");
    complete &= library.Find(m_functions.SetInterpolationMode, "GdipSetInterpolationMode");
    complete &= library.Find(m_functions.CreateImageAttributes, "GdipCreateImageAttributes");
    complete &= library.Find(m_functions.DisposeImageAttributes, "GdipDisposeImageAttributes");
    complete &= library.Find(m_functions.SetImageAttributesWrapMode, "GdipSetImageAttributesWrapMode");
    complete &= library.Find(m_functions.DrawImageRectRectI, "GdipDrawImageRectRectI");
    return complete;
}

bool CGDIPlusDrawer::Init(HWND, IDrawHelper*) {
    KivLog(2, "[CGDIPlusDrawer::Init] begin");
    m_library.emplace("gdiplus.dll");
    if (!m_library->Get()) {
        KivLogThis(1, "[CGDIPlusDrawer::Init] Failed load dll");
        return false;
    }
    if (!FindFunctions()) {
        KivLogThis(1, "[CGDIPlusDrawer::Init] Failed Get proc address m_pfnGdiPlusStart = ",
                   reinterpret_cast<const void*>(m_startup),
                   "m_pfnGdiPlusShutDown = ", reinterpret_cast<const void*>(m_shutdown));
        return false;
    }
    const Gdiplus::GdiplusStartupInput input;
    if (m_startup(&m_token, &input, nullptr) != Gdiplus::Ok) {
        KivLogThis(1, "CGDIPlusDrawer::GdiplusStartup Failed");
        return false;
    }
    KivLogThis(1, "CGDIPlusDrawer::GdiplusStartup sucess");
    m_started = true;
    // Else the edges of an enlarged picture fade into what lies below.
    m_functions.CreateImageAttributes(&m_attributes);
    m_functions.SetImageAttributesWrapMode(m_attributes, Gdiplus::WrapModeTileFlipXY, 0, FALSE);
    return true;
}

void CGDIPlusDrawer::UnInit() {
    KivLog(2, "CGDIPlusDrawer::UnInit begin");
    if (m_started) {
        m_functions.DisposeImageAttributes(m_attributes);
        m_shutdown(m_token);
    }
    m_attributes = nullptr;
    m_started = false;
    m_library.reset();
    KivLog(2, "CGDIPlusDrawer::UnInit end");
}

int32_t CGDIPlusDrawer::Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc,
                             const RECT* source, const RECT* target) {
    if (!m_started) {
        KivLog(0, "[CGDIPlusDrawer::Draw] Not initialized!");
        return KIV_DRAW_FAILED;
    }
    if (!frame || !description) {
        KivLog(0, "[CGDIPlusDrawer::Draw] No data!");
        return KIV_DRAW_NEEDS_PICTURE;
    }
    if (description->biCompression != BI_RGB) return KIV_DRAW_TYPE_REFUSED;
    if (KivIsEmpty(*target)) return KIV_DRAWN;
    TraceDraw("CGDIPlusDrawer", frame, *description, dc, *source, *target);

    const RECT area{0, 0, KivWidth(*target), KivHeight(*target)};
    const auto [shown, placed] = AdjustRectsForAspectRatio(m_placing, *source, area, 0);
    BITMAPINFO info{};
    info.bmiHeader = *description;
    Gdiplus::GpBitmap* bitmap = nullptr;
    Gdiplus::GpGraphics* graphics = nullptr;
    m_functions.CreateBitmapFromGdiDib(&info, const_cast<uint8_t*>(frame), &bitmap);
    m_functions.CreateFromHDC(dc, &graphics);
    if (bitmap && graphics) {
        m_functions.SetInterpolationMode(graphics, Gdiplus::InterpolationModeHighQualityBicubic);
        m_functions.DrawImageRectRectI(graphics, bitmap, target->left + placed.left, target->top + placed.top,
                                       KivWidth(placed), KivHeight(placed), shown.left, shown.top,
                                       KivWidth(shown), KivHeight(shown), Gdiplus::UnitPixel, m_attributes,
                                       nullptr, nullptr);
    } else {
        KivLogEvery(30, 0, "[CGDIPlusDrawer::Draw] Create bitmap or graphics failed!");
    }
    if (graphics) m_functions.DeleteGraphics(graphics);
    if (bitmap) m_functions.DisposeImage(bitmap);
    return KIV_DRAWN;
}

}  // namespace torva
