/*
 * Shows frames and a background in a window through Direct3D 9 and brings the device back when it
 * can't be used. DrawBkgnd and Draw pass through Enter, which notes the target and checks the
 * device, and through Leave, which tells a lost device from a real failure. A frame goes by
 * TakeFrame to the raw surface, and ShowPicture takes it on to the image, the back buffer and the
 * window. Recovery runs on the window's thread; other threads post an action and skip their
 * drawing. While it runs, m_is_busy turns calls away.
 */
#include "CDirect3D9ExDraw.h"

#include <utility>

#include "KivLog.h"

namespace torva {

CDirect3D9ExDraw::CDirect3D9ExDraw() {
    KivLog(2, "CDirect3D9ExDraw::CDirect3D9ExDraw()", this);
}

CDirect3D9ExDraw::~CDirect3D9ExDraw() {
    KivLog(2, "CDirect3D9ExDraw::~CDirect3D9ExDraw()", this);
    // Runs also after an Init that failed halfway or an UnInit that was called before, so UnInit
    // has to bear being repeated.
    UnInit();
}

bool CDirect3D9ExDraw::Init(HWND window, IDrawHelper* helper) {
    KivLogThis(2, "Begin CDirect3D9ExDraw::InitD3D9Ex(), m_pHelper = ", helper);
    m_helper = helper;
    m_window = window;
    m_window_thread = GetWindowThreadProcessId(window, nullptr);
    RECT client{};
    // A minimised window has an empty client area. The former target is kept then, so there is
    // still a rectangle to find a monitor by.
    if (GetClientRect(window, &client) && !KivIsEmpty(client)) m_target = client;
    if (!m_device.Init(window, FindMonitor(MONITOR_DEFAULTTONEAREST))) return false;
    KivLogThis(2, "End CDirect3D9ExDraw::InitD3D9Ex()");
    return true;
}

void CDirect3D9ExDraw::UnInit() {
    KivLogThis(2, "Begin CDirect3D9ExDraw::UnInitD3D9Ex()");
    // What was made on the device is let go before the device object itself is shut down.
    ReleaseD3D9ExObjects();
    m_device.UnInit();
    m_formats.Forget();
    m_helper = nullptr;
    m_window = nullptr;
    m_window_thread = 0;
    m_target = {0, 0, 1, 1};
    KivLogThis(2, "End CDirect3D9ExDraw::UnInitD3D9Ex()");
}

// The flag decides for a window that lies on no monitor: MONITOR_DEFAULTTONULL gives null and the
// drawing is skipped, while MONITOR_DEFAULTTONEAREST still finds one to prepare a device for.
HMONITOR CDirect3D9ExDraw::FindMonitor(DWORD flags) const {
    const RECT place = KivToScreen(m_window, m_target);
    return MonitorFromRect(&place, flags);
}

bool CDirect3D9ExDraw::IsFourCCSupported(uint32_t fourcc) {
    if (fourcc == 0) return true;
    if (m_device.TakesOnlyRgb() || m_device.GetState() == StateCode_Invalid) return false;
    // The list is asked for only when a YUV type first needs it, and again after each recovery. If
    // the display can't be found it stays unknown, so the next call tries again.
    if (!m_formats.IsKnown()) {
        UINT adapter;
        D3DFORMAT display;
        if (FAILED(m_device.GetDisplay("IsFourCCSupported", m_device.GetMonitor(), &adapter, &display)))
            return false;
        m_formats.UpdateFourCCList(m_device.GetDirect3D(), adapter, display);
    }
    return m_formats.HasSurfaceFor(fourcc);
}

CDirect3D9ExDraw::Answer CDirect3D9ExDraw::Enter(const RECT& target) {
    // Checked before anything else, so that m_target can't change under a running reset. The
    // missed call is remembered and made up for once the reset is through.
    if (m_is_busy) {
        m_missed_call = true;
        return Answer::kSkip;
    }
    if (m_device.GetState() == StateCode_Invalid) return Answer::kFailed;
    // An empty target or a window outside all monitors gives no monitor. That counts as skipped
    // and not as failed, as there is nothing to see.
    const HMONITOR monitor = TakeTarget(target);
    return monitor ? CheckAndRecoverD3D9ExObjects(monitor) : Answer::kSkip;
}

// A lost device takes the picture with it, and the next one may be long in coming: so the window's thread is
// asked to show it again. A card that loses every device would keep that thread from all else.
bool CDirect3D9ExDraw::Leave(bool is_shown) {
    constexpr uint32_t kMostLosses = 10;
    // Nothing shown on a device that isn't lost is a real failure. All else counts as success, if
    // need be with a new drawing asked for.
    if (!is_shown && !m_device.IsLost()) return false;
    if (!m_device.IsWaiting()) {
        m_losses = 0;
        return true;
    }
    // Only losses in a row count, since a drawing that leaves the device in order sets them back
    // to 0. The first ten each ask for another drawing; the eleventh is reported as a failure.
    if (++m_losses > kMostLosses) return false;
    m_helper->PostWindowThreadAction();
    return true;
}

HMONITOR CDirect3D9ExDraw::TakeTarget(const RECT& target) {
    if (KivIsEmpty(target)) return nullptr;
    m_target = target;
    return FindMonitor(MONITOR_DEFAULTTONULL);
}

CDirect3D9ExDraw::Answer CDirect3D9ExDraw::CheckAndRecoverD3D9ExObjects(HMONITOR monitor) {
    switch (m_device.FindObstacle(monitor, static_cast<UINT>(KivWidth(m_target)),
                                  static_cast<UINT>(KivHeight(m_target)))) {
        case CD3D9Device::Obstacle::kNone:
            return Answer::kGoOn;
        case CD3D9Device::Obstacle::kOccluded:
            return Answer::kSkip;
        case CD3D9Device::Obstacle::kBroken:
            return Answer::kFailed;
        case CD3D9Device::Obstacle::kNotReady:
            break;
    }
    // Direct3D 9 wants a device reset on the thread that owns its window, so any other thread
    // hands the work over and draws nothing now.
    if (!IsWindowThread()) {
        m_helper->PostWindowThreadAction();
        return Answer::kSkip;
    }
    PrepareD3D9ExObjects(monitor);
    if (m_device.GetState() != StateCode_Ready) return Answer::kFailed;
    // The frame of this call may be gone with the one that came meanwhile. That one is drawn by the call asked
    // for.
    if (!std::exchange(m_missed_call, false)) return Answer::kGoOn;
    m_helper->PostWindowThreadAction();
    return Answer::kSkip;
}

// A reset may send messages to the window. The renderer gives back its lock for the host's answer, so any call
// may come here meanwhile, on any thread: nothing that the device knows may change before it is through.
void CDirect3D9ExDraw::PrepareD3D9ExObjects(HMONITOR monitor) {
    const auto width = static_cast<UINT>(KivWidth(m_target)), height = static_cast<UINT>(KivHeight(m_target));
    // Kept for the comparison after the reset, which may bring another display format.
    const D3DFORMAT before = m_device.GetFormat();
    {
        struct Busy {  // also when a driver throws
            explicit Busy(bool& flag) : is_busy(flag) { is_busy = true; }
            ~Busy() { is_busy = false; }
            bool& is_busy;
        } const busy(m_is_busy);
        // A reset that works keeps textures and surfaces. Only when it fails is everything
        // released, as it belongs to the old device, and a new device made.
        if (!m_device.Reset(width, height)) {
            ReleaseD3D9ExObjects();
            m_device.Create(monitor, width, height);
        }
    }
    // The device may now be on another monitor or in another format, for which the card's
    // conversions can differ.
    m_formats.Forget();
    m_old_textures.clear();
    // What the raw surface holds can't always be turned into another format.
    if (std::exchange(m_release_frame, false) || m_device.GetFormat() != before) ReleaseFrameResources();
}

void CDirect3D9ExDraw::WindowThreadAction() {
    KivLogThis(2, "CDirect3D9ExDraw::WindowThreadAction()...........");
    // Several actions may have been posted for one loss. The first that succeeds ends the waiting,
    // and the rest do nothing.
    if (m_is_busy || !m_device.IsWaiting()) return;
    const HMONITOR monitor = FindMonitor(MONITOR_DEFAULTTONEAREST);
    if (!monitor) return;
    PrepareD3D9ExObjects(monitor);
    m_missed_call = false;  // the renderer draws after this
}

void CDirect3D9ExDraw::ReleaseD3D9ExObjects() {
    m_background_resource = {};
    // The entries stay and lose only what was made on the device.
    for (auto& [id, picture] : m_pictures) picture.resource = {};
    m_old_textures.clear();
    m_surfaces.Release();
    m_shared_surface.Reset();
    m_device.Release();
}

void CDirect3D9ExDraw::ReleaseFrameResources() {
    // During a reset the surfaces must stay untouched. The wish is noted, and PrepareD3D9ExObjects
    // carries it out when the device is through.
    if (m_is_busy) {
        m_release_frame = true;
        return;
    }
    m_surfaces.Release();
    m_shared_surface.Reset();
}

bool CDirect3D9ExDraw::UpdateDrawTargetRectangle(const RECT* target) {
    if (!IsWindowThread()) {
        KivLogThis(
            1,
            "CDirect3D9ExDraw::UpdateDrawTargetRectangle(),!IsWindowThread(),UpdateDrawTargetRectangle() "
            "expect be done using the same thread as the window!");
    }
    // Nothing is drawn here. Enter is called for what it does on the way: it takes the new target
    // and recovers the device if needed. A skipped call is no failure.
    const Answer answer = Enter(*target);
    KivLogThis(2, "CDirect3D9ExDraw::UpdateDrawTargetRectangle hmonWnd = ", FindMonitor(MONITOR_DEFAULTTONULL));
    return answer != Answer::kFailed;
}

bool CDirect3D9ExDraw::DrawBkgnd(HDC, const RECT* target) {
    const Answer answer = Enter(*target);
    if (answer != Answer::kGoOn) return answer == Answer::kSkip;
    return Leave(ShowBackground());
}

bool CDirect3D9ExDraw::ShowBackground() {
    const auto back_buffer = m_device.GetBackBuffer();
    if (!back_buffer) return false;
    PrepareTextures();
    const RECT client = GetClient();
    // Each step runs only if the one before it worked, so an unfinished back buffer is never
    // presented.
    return SUCCEEDED(FillBkgnd(back_buffer.Get(), client)) &&
           SUCCEEDED(Do_Effect(back_buffer.Get(), client, false)) && m_device.Present(&client, &m_target);
}

int32_t CDirect3D9ExDraw::Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC,
                               const RECT* source, const RECT* target) {
    const bool has_frame = frame && description;
    if (has_frame) {
        // Done before Enter, so that the old frame is out of date even if this call is skipped. A
        // later call without a frame then asks for a picture instead of showing the old one.
        m_surfaces.Expire();
        m_last_fourcc = description->biCompression;
        if (m_bEnableImmersiveShare && m_device.IsNvidia() && m_last_fourcc == KivFourCC("I420"))
            return KIV_DRAW_TYPE_REFUSED;
    }
    const Answer answer = Enter(*target);
    if (answer != Answer::kGoOn) return answer == Answer::kSkip ? KIV_DRAWN : KIV_DRAW_FAILED;
    // A redraw has no description, so the type of the last frame is used. That way the same source
    // gives the same part, and Holds can recognise it.
    const KivDrawRects rects = AdjustRectsForAspectRatio(m_placing, *source, GetClient(), m_last_fourcc);
    int32_t result = KIV_DRAWN;
    if (has_frame) {
        result = TakeFrame(frame, *description, rects.source);
        // A refused type says nothing about the device, so it bypasses Leave and its count of
        // losses.
        if (result == KIV_DRAW_TYPE_REFUSED) return result;
    } else if (!m_surfaces.Holds(rects.source)) {
        KivLogThis(2, "CDirect3D9ExDraw::Draw(),current image and raw data is expired.");
        return KIV_DRAW_NEEDS_PICTURE;
    }
    // A frame that couldn't be taken also goes to Leave, because the cause may be a device lost in
    // the meantime.
    return Leave(result == KIV_DRAWN && ShowPicture(rects)) ? KIV_DRAWN : KIV_DRAW_FAILED;
}

int32_t CDirect3D9ExDraw::TakeFrame(const uint8_t* frame, const BITMAPINFOHEADER& description,
                                    const RECT& part) {
    const uint32_t fourcc = description.biCompression;
    if (fourcc != 0 && m_device.TakesOnlyRgb())
        KivLogEvery(30, 2, "CDirect3D9ExDraw::Draw() black list matched, need 128Byte Aligned");
    if (!IsFourCCSupported(fourcc)) return KIV_DRAW_TYPE_REFUSED;
    // For a YUV type this is a refusal, and the frame can still come as RGB. For RGB there is
    // nothing left to fall back on, so it is a failure.
    if (!m_surfaces.PrepareRawSurface(m_device.GetDevice(), part, fourcc, m_formats, m_device.GetFormat()))
        return fourcc != 0 ? KIV_DRAW_TYPE_REFUSED : KIV_DRAW_FAILED;
    return m_surfaces.FillRawSurface(frame, description, part) ? KIV_DRAWN : KIV_DRAW_FAILED;
}

// Of what the raw surface holds.
bool CDirect3D9ExDraw::ShowPicture(const KivDrawRects& rects) {
    const CD3D9Painter painter = GetPainter();
    const auto back_buffer = m_device.GetBackBuffer();
    if (!back_buffer || !m_surfaces.PrepareImageSurface(painter, rects.source, m_device.GetFormat(), m_effects))
        return false;
    PrepareTextures();
    bool is_there;
    if (!m_surfaces.ComposeImage(painter.GetDevice(), rects.source, &is_there)) return false;
    const RECT image{0, 0, KivWidth(rects.source), KivHeight(rects.source)};
    // Drawn only on a freshly composed image, in the image's own coordinates from 0,0. What lies
    // on the window is drawn on the back buffer each time, after the picture, or the picture would
    // cover it.
    if (!is_there && FAILED(Do_Effect(m_surfaces.GetImage(), image, true))) return false;
    const RECT client = GetClient();
    // Needed only when the picture leaves part of the client area free, as with bars beside it. It
    // must come before the picture, since it fills the whole area.
    if (!KivIsSameRect(rects.target, client)) FillBkgnd(back_buffer.Get(), client);
    return m_surfaces.Do_Image2BackBuffer(painter, back_buffer.Get(), rects.target, m_effects) &&
           SUCCEEDED(Do_Effect(back_buffer.Get(), client, false)) && m_device.Present(&client, &m_target);
}

std::unique_ptr<CDraw> CreateDirect3D9ExDraw(HWND window, IDrawHelper* helper) {
    auto draw = std::make_unique<CDirect3D9ExDraw>();
    if (!draw->Init(window, helper)) return nullptr;
    return draw;
}

}  // namespace torva
