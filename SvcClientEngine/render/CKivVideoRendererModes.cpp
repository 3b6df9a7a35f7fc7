#include <algorithm>
#include <iterator>

#include "CKivVideoRenderer.h"
#include "DrawGeometry.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"

namespace torva {

namespace {

std::unique_ptr<CDraw> CreateDirect3DDraw(HWND window, IDrawHelper* helper) {
    std::unique_ptr<CDraw> drawer = CreateDirect3D9ExDraw(window, helper);
    return drawer ? std::move(drawer) : CreateDirect3D7Draw(window, helper);
}

constexpr uint32_t kGdi = 0, kDirect3D = 1, kDirect3D11 = 2;
constexpr CDrawLevels::Level kLevels[] = {
    {kGdi, &CreateGDIDraw}, {kDirect3D, &CreateDirect3DDraw}, {kDirect3D11, &CreateDirect3D11Draw}};

// By level; the last is that of renderers without a window.
constexpr uint32_t kModes[] = {KIV_RENDERER_GDI, KIV_RENDERER_AUTOMATIC, KIV_RENDERER_DIRECT3D11,
                               KIV_RENDERER_DIRECT2D};

}  // namespace

CKivVideoRenderer::CKivVideoRenderer() : CKivVideoRenderer(kLevels) {
    m_drawers.SetWanted(TuneDrawLevel());
}

// Direct3D 11 where it is known to do better.
uint32_t CKivVideoRenderer::TuneDrawLevel() const {
    constexpr uint32_t kHasDirect3D11 = 13;
    if (VmrGetOSVersion() < kHasDirect3D11) return kDirect3D;
    const RECT area = KivToScreen(m_window, m_rcTarget);
    std::string name = KivAdapterNameOfMonitor(MonitorFromRect(&area, MONITOR_DEFAULTTONEAREST));
    std::ranges::transform(name, name.begin(),
                           [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; });
    if (name.find("NVIDIA") == std::string::npos) return kDirect3D;
    KivLogThis(2, "CKivVideoRenderer::tuneDrawLevel find NVIDIA adapter, will use CDirect3D11Draw");
    return kDirect3D11;
}

KivResult CKivVideoRenderer::SetRendererMode(uint32_t mode) {
    KivLog(2, "CKivVideoRenderer::SetRendererMode(), mode = ", mode);
    if (mode > KIV_RENDERER_DIRECT3D11 || mode == KIV_RENDERER_DIRECT2D) {
        KivLog(0, "CKivVideoRenderer::SetRendererMode() invalid argument. mode = ", mode);
        return ZEL_E_INVALIDARG;
    }
    const Hold hold(m_lock);
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        if (mode == KIV_RENDERER_AUTOMATIC) return SwitchLevel(TuneDrawLevel());
        return SwitchLevel(mode == KIV_RENDERER_GDI ? kGdi : kDirect3D11);
    });
}

KivResult CKivVideoRenderer::SwitchLevel(uint32_t level) {
    m_missed_drawing |= m_drawers.IsBusy();
    return m_drawers.Switch(level) ? ZEL_S_OK : ZEL_E_FAIL;
}

KivResult CKivVideoRenderer::GetRendererMode(uint32_t* mode) {
    if (!mode) {
        KivLog(0, "CKivVideoRenderer::GetRendererMode() invalid argument. pmode is empty.");
        return ZEL_E_INVALIDARG;
    }
    const Hold hold(m_lock);
    *mode = kModes[m_drawers.GetLevel()];
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::GetRenderedVideoType(uint32_t* type) {
    if (!type) return ZEL_E_INVALIDARG;
    const Hold hold(m_lock);
    *type = m_drawn_type;
    return ZEL_S_OK;
}

}  // namespace torva
