#include "CKivWindowLessVideoRenderer.h"

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivVideoRenderers.h"

namespace torva {

namespace {

std::unique_ptr<CDraw> MakeDirect2D(HWND, IDrawHelper* helper) {
    return CreateDirect2DDraw(helper);
}
std::unique_ptr<CDraw> MakeGdiPlus(HWND, IDrawHelper* helper) {
    return CreateGDIPlusDrawer(helper);
}

constexpr uint32_t kGdiPlus = 0, kDirect2D = 3;
constexpr CDrawLevels::Level kLevels[] = {{kGdiPlus, &MakeGdiPlus}, {kDirect2D, &MakeDirect2D, &MakeGdiPlus}};

}  // namespace

KivResult CreateWindowLessVideoRenderer(IKivVideoRenderer** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        KivPtr renderer(new CKivWindowLessVideoRenderer);
        if (!renderer->Init()) return ZEL_E_FAIL;
        *out = renderer.Detach();
        return ZEL_S_OK;
    });
}

CKivWindowLessVideoRenderer::CKivWindowLessVideoRenderer() : CKivVideoRenderer(kLevels) {
    m_drawers.SetWanted(kDirect2D);
}

bool CKivWindowLessVideoRenderer::Init() {
    const Hold hold(m_lock);
    m_drawers.SetWindow(nullptr, GetCurrentThreadId());
    if (!InitVP()) return false;
    m_drawers.Renew();
    return GetDrawer() != nullptr;
}

KivResult CKivWindowLessVideoRenderer::QueryInterface(const KivIid& iid, void** out) {
    if (!out || !(iid == IKivVideoRenderWindowLess::kIid)) return CKivVideoRenderer::QueryInterface(iid, out);
    *out = static_cast<IKivVideoRenderWindowLess*>(this);
    AddRef();
    return ZEL_S_OK;
}

KivResult CKivWindowLessVideoRenderer::DeliverImage(IKivVideoSample* sample) {
    const KivPtr<CKivVideoRenderer> alive(this);  // the host may let go of it in the sink
    const KivResult result = CKivVideoRenderer::DeliverImage(sample);
    try {
        m_host.Call([](IKivRenderWindowLessSink& host) { host.OnFrameArrived(); });
    } catch (...) {
        KivLog(0, "Exception raised in CKivWindowLessVideoRenderer::DeliverImage");
        return ZEL_E_FAIL;
    }
    return result;
}

KivResult CKivWindowLessVideoRenderer::SetRendererMode(uint32_t mode) {
    KivLog(2, "CKivWindowLessVideoRenderer::SetRendererMode(), mode = ", mode);
    if (mode != KIV_RENDERER_GDI && mode != KIV_RENDERER_DIRECT2D) {
        KivLog(0, "CKivWindowLessVideoRenderer::SetRendererMode() invalid argument. mode = ", mode);
        return ZEL_E_INVALIDARG;
    }
    const Hold hold(m_lock);
    return SwitchLevel(mode == KIV_RENDERER_GDI ? kGdiPlus : kDirect2D);
}

KivResult CKivWindowLessVideoRenderer::Draw(void* dc, const KivRenderRect* target) {
    if (!dc || !target) return ZEL_E_INVALIDARG;
    const Hold hold(m_lock);
    try {
        m_drawers.RetryDrawLevel();
        if (!GetDrawer()) return ZEL_E_FAIL;
        const RECT area = ToRect(*target);
        return m_frame.IsEmpty() ? DrawBackground({}) : DrawKeptFrame(static_cast<HDC>(dc), area);
    } catch (...) {
        KivLog(0, "Exception raised in CKivWindowLessVideoRenderer::Draw");
        return ZEL_E_PLATFORM;
    }
}

KivResult CKivWindowLessVideoRenderer::SetSink(IKivRenderWindowLessSink* sink) {
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        m_host.Set(sink);
        return ZEL_S_OK;
    });
}

}  // namespace torva
