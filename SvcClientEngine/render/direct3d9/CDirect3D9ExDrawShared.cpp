#include "CDirect3D9ExDraw.h"
#include "KivLog.h"

namespace torva {

// The frame is kept on the card, also where there is nothing to draw on yet, and then drawn as a redraw draws
// it.
bool CDirect3D9ExDraw::VADraw(const SharedSurfaceDesc* surface, const RECT* source, const RECT* target) {
    m_surfaces.Expire();
    m_last_fourcc = 0;
    if (m_is_busy || m_device.GetState() == StateCode_Invalid) return m_is_busy;
    const HMONITOR monitor = TakeTarget(*target);
    const Answer answer = CheckAndRecoverD3D9ExObjects(monitor ? monitor : m_device.GetMonitor());
    if (answer == Answer::kFailed) return false;
    if (!m_device.GetDevice() || m_device.GetState() == StateCode_NeedRecreate) return true;
    if (!PrepareSharedSurface(*surface) ||
        !m_surfaces.PrepareRawTarget(m_device.GetDevice(), *source, m_device.GetFormat()) ||
        !m_surfaces.FillRawTarget(m_device.GetDevice(), m_shared_surface.Get(), *source))
        return Leave(false);
    return !monitor || answer == Answer::kSkip || Draw(nullptr, nullptr, nullptr, source, target) == KIV_DRAWN;
}

bool CDirect3D9ExDraw::PrepareSharedSurface(const SharedSurfaceDesc& surface) {
    const SharedSurfaceDesc& open = m_shared_description;
    if (m_shared_surface && open == surface) return true;
    if (m_shared_surface) {
        KivLogThis(2, "CDirect3D9ExDraw::PrepareSharedSurface(), hSharedHandle change! (", open.hSharedHandle,
                   ")->(", surface.hSharedHandle, "), size (", open.width, ",", open.height, ")->(",
                   surface.width, ",", surface.height, ")");
    }
    HANDLE handle = surface.hSharedHandle;
    const HRESULT result = m_device.GetDevice()->CreateOffscreenPlainSurface(
        surface.width, surface.height, surface.format, surface.pool, m_shared_surface.Out(), &handle);
    if (FAILED(result)) {
        KivLogThis(
            0, "CDirect3D9ExDraw::PrepareSharedSurface(), CreateOffscreenPlainSurfaceEx failed! errorcode = ",
            result);
        return false;
    }
    m_shared_description = surface;
    KivLogThis(2, "Shared Surface is created! Width = ", surface.width, ",Height = ", surface.height,
               ",Format = ", surface.format, ",Pool = ", surface.pool,
               ",hSharedHandle = ", surface.hSharedHandle);
    return true;
}

}  // namespace torva
