#include "CKivVideoRenderer.h"

#include "DrawGeometry.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivVideoRenderers.h"
#include "KoTime.h"

namespace torva {

KivResult CreateVideoRenderer(HWND window, IKivVideoRenderer** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        KivPtr renderer(new CKivVideoRenderer);
        if (!renderer->Init(window)) return ZEL_E_FAIL;
        *out = renderer.Detach();
        return ZEL_S_OK;
    });
}

bool CKivVideoRenderer::Init(HWND window) {
    const Hold hold(m_lock);
    KivLog(2, "CKivVideoRenderer::Init() hRenderTargetWnd = ", static_cast<const void*>(window), ", ", "this",
           "=", static_cast<const void*>(this));
    if (!IsWindow(window)) {
        KivLog(0, "CKivVideoRenderer::Init() IsWindow(", static_cast<const void*>(window),
               ") failed! errorcode = ", GetLastError());
        return false;
    }
    if (!InitVP()) return false;
    m_window = window;
    m_drawers.SetWindow(window, GetWindowThreadProcessId(window, nullptr));
    TraceThread(1, "Init, !IsWindowThread(),Init() expect");
    CHookCollector::Get().Add(window, this);
    GetClientRect(window, &m_rcTarget);
    KivLogThis(2, "CKivVideoRenderer::Init m_rcTarget = [", m_rcTarget.left, " ", m_rcTarget.right, " ",
               m_rcTarget.top, " ", m_rcTarget.bottom, "]");
    m_drawers.Renew();
    return GetDrawer() != nullptr;
}

bool CKivVideoRenderer::InitVP() {
    m_statistics.begin = timer_fact<tick_policy>::now();
    kivvp::IKivVP* framework = nullptr;
    if (m_frame.Init(&framework)) return true;
    KivLog(0, "CKivVideoRenderer::Init() m_pfnCreateVpInterface failed! vr = ", ZEL_E_FAIL,
           ", m_pBrovVP = ", static_cast<const void*>(framework));
    return false;
}

void CKivVideoRenderer::TraceThread(int32_t level, const char* call) const {
    if (m_drawers.IsWindowThread()) return;
    KivLog(level, "CKivVideoRenderer::", call, " be done using the same thread as the window!");
}

void CKivVideoRenderer::OnLastRelease() {
    Uninit();
    delete this;
}

void CKivVideoRenderer::Uninit() {
    KivLog(2, "CKivVideoRenderer::Uninit() m_hWnd = ", static_cast<const void*>(m_window), ", ", "this", "=",
           static_cast<const void*>(this));
    TraceThread(0, "Uninit,!IsWindowThread(),Uninit() must");
    if (m_window) CHookCollector::Get().Remove(m_window, this);
    const Hold hold(m_lock);
    m_drawers.DeleteAll();
}

KivResult CKivVideoRenderer::DeliverImage(IKivVideoSample* sample) {
    try {
        DeliveredPicture picture;
        const KivResult result = ReadDelivered(sample, &picture);
        return result == ZEL_S_OK ? DoDeliverImage(sample, picture) : result;
    } catch (...) {
        KivLog(0, "Exception raised in CKivVideoRenderer::DeliverImage");
        return ZEL_E_FAIL;
    }
}

KivResult CKivVideoRenderer::DoDeliverImage(IKivVideoSample* sample, const DeliveredPicture& picture) {
    const Hold hold(m_lock);
    try {
        if (const uint32_t rotation = picture.format.rotation; rotation != m_last_rotation) {
            KivLog(2, "CKivVideoRenderer::DeliverImage()", ", cvoFormat.rotation = ", rotation,
                   ", m_iLastRotation = ", m_last_rotation, ", rotation changed.");
            m_last_rotation = rotation;
        }
        const KivPictureView before = m_frame.GetPicture();
        if (const KivResult result = m_frame.Keep(sample, picture); result != ZEL_S_OK) {
            if (picture.format.rotation != 0) {
                KivLogEvery(30, 0, "CKivVideoRenderer::DoDeliverImage(), DoImageRotate error, ret", result);
            }
            return result;
        }
        const KivPictureView& now = m_frame.GetPicture();
        m_beside_is_old |= now.width != before.width || now.height != before.height;
        if (!m_only_redraw) return DrawFrame(false);
        m_missed_frame |= m_drawers.IsBusy();
        if (GetDrawer() && !m_drawers.IsBusy()) GetDrawer()->ReleaseFrameResources();
        return ZEL_S_OK;
    } catch (...) {
        KivLog(0, "Exception raised in CKivVideoRenderer::DoDeliverImage");
        return ZEL_E_PLATFORM;
    }
}

KivResult CKivVideoRenderer::ClearStream() {
    KivLogThis(2, "CKivVideoRenderer::ClearStream()");
    const Hold hold(m_lock);
    m_frame.Clear();
    m_drawn_type = 0;
    if (GetDrawer() && !m_drawers.IsBusy()) GetDrawer()->ReleaseFrameResources();
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::Lock() {
    m_lock.Lock();
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::UnLock() {
    m_lock.UnLock();
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::GetRenderSize(uint32_t* width, uint32_t* height) {
    if (!width || !height) return ZEL_E_INVALIDARG;
    const Hold hold(m_lock);
    *width = static_cast<uint32_t>(KivWidth(m_rcTarget));
    *height = static_cast<uint32_t>(KivHeight(m_rcTarget));
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::SetRenderSink(IKivRenderNotifySink* sink) {
    KivLogThis(2, "CKivVideoRenderer::SetRenderSink,pSink = ", static_cast<const void*>(sink));
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        m_sink.Set(sink);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoRenderer::RemoveRenderSink(IKivRenderNotifySink* sink) {
    m_sink.Replace(sink, nullptr);
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::OnDisplayChange() {
    TraceThread(0, "OnDisplayChange, !IsWindowThread(),OnDisplayChange() expect");
    const Hold hold(m_lock);
    m_missed_drawing |= m_drawers.IsBusy();
    m_drawers.Renew();
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::OnWindowPositionChange() {
    TraceThread(0, "OnWindowPositionChange, !IsWindowThread(),OnWindowPositionChange() expect");
    const auto trace = [this](const char* when) {
        KivLogThis(2, "CKivVideoRenderer::OnWindowPositionChange ", when, "m_rcTarget = [", m_rcTarget.left,
                   " ", m_rcTarget.top, " ", m_rcTarget.right, " ", m_rcTarget.bottom, "]");
    };
    const KivPtr<CKivVideoRenderer> alive(this);  // the host may let go of it in the sink
    RECT area{};
    {
        const Hold hold(m_lock);
        trace("before  ");
        GetClientRect(m_window, &area);
        m_rcTarget = area;
        trace("after ");
    }
    m_sink.Call([&](IKivRenderNotifySink& sink) {
        sink.OnRenderSizeChanged(area.left, area.top, KivWidth(area), KivHeight(area), this);
    });
    const Hold hold(m_lock);
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        while (GetDrawer() && !m_drawers.IsBusy()) {
            CDraw* const drawer = GetDrawer();
            const RECT target = GetTarget();
            if (drawer->UpdateDrawTargetRectangle(&target)) break;
            if (!m_drawers.StepDown(drawer)) return ZEL_E_FAIL;
        }
        Redraw();  // a picture that can't be shown was refused when it came
        return GetDrawer() ? ZEL_S_OK : ZEL_E_FAIL;
    });
}

void CKivVideoRenderer::OnWindowMessage(WPARAM what) {
    const Hold hold(m_lock);
    try {
        // A picture that had to wait may be the last for long.
        if (m_drawers.OnWindowMessage(what)) DrawFrame(true);
    } catch (...) {  // the system, which calls, knows none
        KivLog(0, "Exception raised in CKivVideoRenderer::OnWindowMessage");
    }
}

}  // namespace torva
