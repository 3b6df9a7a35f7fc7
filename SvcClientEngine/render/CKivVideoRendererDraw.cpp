#include <algorithm>
#include <utility>

#include "CKivVideoRenderer.h"
#include "DrawGeometry.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {

namespace {

BITMAPINFOHEADER Describe(const KivPictureView& picture, CDraw& drawer) {
    BITMAPINFOHEADER description{};
    description.biSize = sizeof(description);
    description.biWidth = static_cast<LONG>(picture.width);
    description.biHeight = static_cast<LONG>(picture.height);
    description.biPlanes = 1;
    const auto set = [&](WORD bits, DWORD compression) {
        description.biBitCount = bits;
        description.biCompression = compression;
    };
    const bool is_bottom_up = KivGetVideoType(picture.video_type).bottom_up;
    switch (picture.video_type) {
        case zel::ZelI420:
            set(12, KivFourCC("I420"));
            return description;
        case zel::ZelYV12:
            set(12, KivFourCC("YV12"));
            return description;
        case zel::ZelNV12:
            set(12, KivFourCC("NV12"));
            return description;
        case zel::ZelYUY2:
            set(16, KivFourCC("YUY2"));
            return description;
        case zel::ZelBGRA32:
        case zel::ZelBGRA32Flip:
            if (drawer.IsFourCCSupported(KivFourCC("BGRA"))) {
                set(32, is_bottom_up ? KivFourCC("BGRF") : KivFourCC("BGRA"));
                return description;
            }
            set(32, BI_RGB);
            break;
        default:
            set(24, BI_RGB);
    }
    if (!is_bottom_up) description.biHeight = -description.biHeight;
    return description;
}

}  // namespace

KivResult CKivVideoRenderer::DrawFrame(bool redraw) {
    const Hold hold(m_lock);
    try {
        if (m_drawers.IsBusy()) {
            m_missed_drawing = true;
            m_missed_frame |= !redraw;
            return ZEL_S_OK;
        }
        m_missed_drawing = false;
        KivResult result = DoDraw(redraw);
        // Once: a host that draws whenever its window is told would never come to an end.
        if (std::exchange(m_missed_drawing, false)) result = DoDraw(true);
        if (m_drawers.IsWindowThread()) m_drawers.DeleteReleased();
        return result;
    } catch (...) {
        KivLog(0, "Exception raised in CKivVideoRenderer::DoDraw");
        return ZEL_E_PLATFORM;
    }
}

KivResult CKivVideoRenderer::DoDraw(bool redraw) {
    const uint64_t begin = timer_fact<tick_policy>::now();
    m_drawers.RetryDrawLevel();
    if (!GetDrawer()) {
        KivLog(0, "CKivVideoRenderer::DoDraw() ,NULL == m_pDraw!!!");
        return ZEL_E_FAIL;
    }
    const bool has_frame = !std::exchange(m_missed_frame, false);
    KivResult result = m_frame.GetResult();
    if (result != ZEL_S_OK) return result;
    const RECT target = GetTarget();
    if (m_frame.IsEmpty()) {
        result = DrawBackground(target);
    } else {
        if (redraw || m_beside_is_old) FillBeside(target);
        if (!redraw || !has_frame || !DrawLastFrame(target)) result = DrawKeptFrame(nullptr, target);
    }
    if (result == ZEL_S_OK) CountFrame(begin);
    return result;
}

KivResult CKivVideoRenderer::DrawBackground(const RECT& target) {
    for (;;) {
        CDraw* const drawer = GetDrawer();
        KivLogThis(2, "CKivVideoRenderer::DoDraw background m_pDraw = ", static_cast<const void*>(drawer));
        if (drawer->DrawBkgnd(nullptr, &target)) return ZEL_S_OK;
        if (!m_drawers.StepDown(drawer)) return ZEL_E_FAIL;
    }
}

bool CKivVideoRenderer::DrawLastFrame(const RECT& target) {
    CDraw* const drawer = GetDrawer();
    KivLogThis(2, "CKivVideoRenderer::DoDraw last frame m_pDraw = ", static_cast<const void*>(drawer));
    const RECT source = GetSource(false);
    const int32_t result = drawer->Draw(nullptr, nullptr, nullptr, &source, &target);
    KivLogThis(2, "CKivVideoRenderer::DoDraw last frame lrt = ", result);
    if (result != KIV_DRAWN && result != KIV_DRAW_NEEDS_PICTURE) m_drawers.StepDown(drawer);
    return result == KIV_DRAWN;
}

KivResult CKivVideoRenderer::DrawKeptFrame(HDC dc, const RECT& target) {
    // A drawer that makes its device may let others in, who change frame and drawer: so all is read anew.
    while (GetDrawer() && !m_frame.IsEmpty()) {
        CDraw* const drawer = GetDrawer();
        KivResult result = m_frame.GetResult();
        if (result == ZEL_S_OK && m_frame.HasAlpha() && !drawer->WantsAlpha()) result = m_frame.DropAlpha();
        if (result != ZEL_S_OK) return result;
        const KivPtr<IKivVideoSample> memory = m_frame.GetMemory();
        const KivPictureView picture = m_frame.GetPicture();
        const uint32_t type = m_frame.GetReportedType();
        const BITMAPINFOHEADER description = Describe(picture, *drawer);
        const RECT source = GetSource(dc != nullptr);
        drawer->SetFramePitch(m_frame.HasAlpha() ? picture.strides[0] : 0);
        switch (drawer->Draw(picture.planes[0], &description, dc, &source, &target)) {
            case KIV_DRAWN:
                m_drawn_type = type;
                return ZEL_S_OK;
            case KIV_DRAW_TYPE_REFUSED:
                result = m_frame.ConvertToBGR24();
                if (result != ZEL_S_OK) return result;
                break;
            default:
                if (!m_drawers.StepDown(drawer)) return ZEL_E_FAIL;
        }
    }
    return GetDrawer() ? ZEL_S_OK : ZEL_E_FAIL;
}

RECT CKivVideoRenderer::GetSource(bool whole) const {
    const KivPictureView& picture = m_frame.GetPicture();
    return {0, 0, static_cast<LONG>(whole ? picture.width : m_frame.GetShownWidth()),
            static_cast<LONG>(picture.height)};
}

RECT CKivVideoRenderer::GetTarget() const {
    if (m_settings.aspect_mode != KIV_ASPECT_NATIVE_SIZE || m_frame.GetPicture().width == 0) return m_rcTarget;
    return GetSource(true);
}

// Drawers touch their target only, and the window would go on showing what was there before.
void CKivVideoRenderer::FillBeside(const RECT& picture) {
    m_beside_is_old = false;
    const RECT& area = m_rcTarget;
    const RECT parts[] = {{picture.right, area.top, area.right, area.bottom},
                          {area.left, picture.bottom, std::min(picture.right, area.right), area.bottom}};
    if (KivIsEmpty(parts[0]) && KivIsEmpty(parts[1])) return;
    const HDC dc = GetDC(m_window);
    if (!dc) return;
    SetBkColor(dc, m_settings.background);
    for (const RECT& part : parts)
        if (!KivIsEmpty(part)) ExtTextOutW(dc, 0, 0, ETO_OPAQUE, &part, nullptr, 0, nullptr);
    ReleaseDC(m_window, dc);
}

void CKivVideoRenderer::CountFrame(uint64_t begin) {
    constexpr uint64_t kWindow = 30'000'000;
    const uint64_t now = timer_fact<tick_policy>::now();
    m_statistics.frames++;
    m_statistics.drawing_ms += static_cast<uint32_t>((now - begin) / 1000);
    if (now - m_statistics.begin < kWindow) return;
    KivLogThis(2,
               "CKivVideoRenderer::DoDrawExt, elapsed time = ", m_statistics.drawing_ms / m_statistics.frames,
               " ms per frame, ", " frame count is ", m_statistics.frames);
    m_statistics = {now, 0, 0};
}

}  // namespace torva
