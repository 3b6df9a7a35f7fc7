/*
 * Draws video frames, and pictures over them, into a window through Direct3D 11, steered by
 * m_state. A draw starts with BeginDrawing, which has CheckDeviceState make or replace the device
 * where needed and then answers draw, skip or fail. A draw that may go on clears the target, draws
 * the frame and the pictures, and presents. A step that finds the device lost only sets
 * kNeedRebuild: the teardown is left to the next CheckDeviceState, and DrawEvenIfLost runs the
 * draw once more so that this comes at once.
 */
#include "CDirect3D11Draw.h"

#include <utility>

#include "MonitorAdapter.h"
#include "ostra.h"

namespace torva {

namespace {

constexpr uint32_t kFirstSystemVersion = 13;

}  // namespace

// Null if the system version is below the limit or Init fails. In the second case the drawer is
// destroyed here, and its destructor drops whatever Init had made.
std::unique_ptr<CDraw> CreateDirect3D11Draw(HWND window, IDrawHelper* helper) {
    if (VmrGetOSVersion() < kFirstSystemVersion) return nullptr;
    auto drawer = std::make_unique<CDirect3D11Draw>();
    return drawer->Init(window, helper) ? std::move(drawer) : nullptr;
}

CDirect3D11Draw::CDirect3D11Draw() {
    KivLogThis(2, "CDirect3D11Draw::CDirect3D11Draw()");
}

CDirect3D11Draw::~CDirect3D11Draw() {
    UnInitD3D11DeviceChain();
    KivLogThis(2, "CDirect3D11Draw::~CDirect3D11Draw()");
}

bool CDirect3D11Draw::Init(HWND window, IDrawHelper* helper) {
    m_helper = helper;
    m_window = window;
    m_windowThread = GetWindowThreadProcessId(window, nullptr);
    EnumerateAdapters(m_log);
    // The swap chain is made with this size, so it has to be read before PrepareD3D11Objects.
    GetClientRect(window, &m_area);
    return !IsWindowThread() || PrepareD3D11Objects();  // else the first draw asks for it
}

bool CDirect3D11Draw::PrepareD3D11Objects() {
    KivLogThis(2, "CDirect3D11Draw::PrepareD3D11Objects()");
    if (m_chain.CreateDeviceAndSwapChain(m_window, m_area) && m_programs.InitEffect(m_chain.GetDevice())) {
        // Set before all is ready, because OnResize turns away a state other than kActive or
        // kOccluded. If a later step fails, kFailed replaces it.
        m_state = kActive;
        if (m_programs.InitResource(m_chain.GetDevice(), m_chain.GetContext()) && OnResize()) return true;
    }
    m_state = kFailed;
    return false;
}

void CDirect3D11Draw::UnInitD3D11DeviceChain() {
    KivLogThis(2, "CDirect3D11Draw::UnInitD3D11DeviceChain()");
    // The pictures stay in the map and lose only their views, which belong to the device. The
    // chain, which owns the device, goes last. m_state is left to the caller.
    for (auto& [id, picture] : m_pictures) picture.resource.view.Reset();
    m_frame.Release();
    m_overlays.Drop();
    m_programs.Drop();
    m_chain.Drop();
}

void CDirect3D11Draw::WindowThreadAction() {
    KivLogThis(2, "CDirect3D11Draw::WindowThreadAction()...........");
    // The message may come late, when there is a device again.
    if (m_state == kRebuilding || m_state == kCreated) PrepareD3D11Objects();
}

// An empty area, as of a minimized window, counts as success and leaves the buffers alone. A lost
// device is no failure either: the result is true and m_state asks for a rebuild.
bool CDirect3D11Draw::OnResize() {
    if (KivIsEmpty(m_area)) return true;
    if (m_state != kActive && m_state != kOccluded) return false;
    const CD3D11Chain::Change change = m_chain.Resize(m_area);
    if (change == CD3D11Chain::Change::kDeviceLost) m_state = kNeedRebuild;
    return change != CD3D11Chain::Change::kFailed;
}

bool CDirect3D11Draw::UpdateDrawTargetRectangle(const RECT*) {
    const RECT before = m_area;
    GetClientRect(m_window, &m_area);
    // A window that only moves keeps its buffers. Where resizing fails the next draw tries again.
    if (!KivIsSameRect(m_area, before) || !m_chain.HasTarget()) OnResize();
    return true;
}

// One call can pass through several states: on the window's thread a lost device goes from
// kNeedRebuild over kCreated and kRebuilding to kActive or kFailed before this returns.
void CDirect3D11Draw::CheckDeviceState() {
    if (m_state == kActive && !KivIsEmpty(m_area) && m_chain.IsOnOtherAdapter(KivGetMonitor(m_window, m_area)))
        m_state = kNeedRebuild;
    if (m_state == kNeedRebuild) {
        UnInitD3D11DeviceChain();
        m_state = kCreated;
    }
    if (m_state != kCreated) return;
    // Draws that come meanwhile return above and don't post again. It is set before posting, since
    // afterwards it could overwrite the state that the window's thread has reached by then.
    m_state = kRebuilding;
    if (IsWindowThread()) {
        PrepareD3D11Objects();
    } else if (!m_helper->PostWindowThreadAction()) {
        m_state = kCreated;  // the next draw asks again
    }
}

CDirect3D11Draw::Turn CDirect3D11Draw::BeginDrawing() {
    CheckDeviceState();
    if (m_state == kCreated || m_state == kRebuilding) return Turn::kSkip;
    // Present is the way out of kOccluded: S_OK makes the state kActive and the draw goes on. If
    // the window is still hidden or the device is gone, this turn is skipped.
    if (m_state == kOccluded) {
        if (!Present()) return Turn::kFail;
        if (m_state != kActive) return Turn::kSkip;
    }
    if (m_state != kActive) return Turn::kFail;
    if (KivIsEmpty(m_area)) return Turn::kSkip;
    if (m_chain.HasTarget()) return Turn::kDraw;
    if (!OnResize()) return Turn::kFail;
    // OnResize also returns true when it found the device lost, so the state has to be looked at
    // again.
    return m_state == kActive ? Turn::kDraw : Turn::kSkip;
}

// Whoever finds the device gone may be the last to draw for long, as with a shared page. So another device is
// made, or asked for, at once.
template <class Call>
auto CDirect3D11Draw::DrawEvenIfLost(Call draw) {
    // At most one repetition, whose result replaces the first. Off the window's thread it normally
    // just posts the request and reports a skipped draw.
    const auto result = draw();
    return m_state == kNeedRebuild ? draw() : result;
}

int32_t CDirect3D11Draw::Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC,
                              const RECT* source, const RECT* target) {
    return DrawEvenIfLost([&] { return DrawFrame(frame, description, *source, *target); });
}

bool CDirect3D11Draw::DrawBkgnd(HDC, const RECT* target) {
    return DrawEvenIfLost([&] { return DrawBackground(*target); });
}

// A null frame draws again the one that m_frame holds. Skipped turns are reported as KIV_DRAWN, so
// the caller doesn't take a hidden window or a pending rebuild for a failure.
int32_t CDirect3D11Draw::DrawFrame(const uint8_t* frame, const BITMAPINFOHEADER* description,
                                   const RECT& source, const RECT& target) {
    const Turn turn = BeginDrawing();
    if (turn != Turn::kDraw) {
        if (frame) m_frame.Expire();
        return turn == Turn::kSkip ? KIV_DRAWN : KIV_DRAW_FAILED;
    }
    ID3D11Device& device = m_chain.GetDevice();
    ID3D11DeviceContext& context = m_chain.GetContext();
    if (frame && description && !m_frame.Take(device, context, frame, *description, m_framePitch))
        return FailToDraw();
    if (!m_frame.IsThere()) return KIV_DRAW_NEEDS_PICTURE;

    const KivDrawRects rects = AdjustRectsForAspectRatio(m_placing, source, target, m_frame.GetFourCC());
    // In the other modes only rects.target is passed on, and the source is null.
    const bool shows_part = m_placing.mode == KIV_DRAW_FILL || m_placing.mode == KIV_DRAW_USER;
    m_chain.Clear(m_background.color);
    if (!m_frame.Draw(device, context, shows_part ? &rects.source : nullptr, rects.target, m_effects))
        return FailToDraw();
    // The pictures are placed by the caller's target, not by rects.target, so fitting the frame to
    // its aspect ratio doesn't move them.
    DrawPictures(target);
    return Present() ? KIV_DRAWN : KIV_DRAW_FAILED;
}

// For a lost device KIV_DRAWN is a stopgap: DrawEvenIfLost sees kNeedRebuild and draws again.
int32_t CDirect3D11Draw::FailToDraw() {
    if (!m_chain.IsDeviceLost()) return KIV_DRAW_FAILED;
    m_state = kNeedRebuild;
    return KIV_DRAWN;
}

bool CDirect3D11Draw::DrawBackground(const RECT& target) {
    const Turn turn = BeginDrawing();
    if (turn != Turn::kDraw) return turn == Turn::kSkip;
    m_chain.Clear(m_background.color);
    DrawPictures(target);
    return Present();
}

void CDirect3D11Draw::DrawPictures(const RECT& target) {
    if (m_pictures.empty()) return;
    ID3D11DeviceContext& context = m_chain.GetContext();
    m_overlays.Begin(m_chain.GetDevice(), context);
    for (auto& [id, picture] : m_pictures) {
        // Cleared for each picture, so that depths left by one can't hide the next.
        m_chain.ClearDepth();
        m_overlays.Draw(m_chain.GetDevice(), context, target, picture.description, picture.resource);
    }
    CD3D11Pictures::End(context);
}

// Turns the result into the next state. True means that drawing can go on later, even if nothing
// was shown now; false comes with kFailed, which CheckDeviceState never leaves.
bool CDirect3D11Draw::Present() {
    const HRESULT result = m_chain.Present(m_state == kOccluded);
    switch (result) {
        case DXGI_ERROR_DEVICE_REMOVED:
        case DXGI_ERROR_DEVICE_RESET:
            m_state = kNeedRebuild;
            m_log.Report(1, "CDirect3D11Draw::Present DXGI_ERROR_DEVICE_REMOVED or DXGI_ERROR_DEVICE_RESET.",
                         result);
            return true;
        case DXGI_STATUS_OCCLUDED:
            if (m_state != kOccluded) m_log.Report(2, "CDirect3D11Draw::Present DXGI_STATUS_OCCLUDED.", result);
            m_state = kOccluded;
            return true;
        case S_OK:
            if (m_state != kActive)
                KivLogThis(2, "CDirect3D11Draw::Present state change from ", m_state, " to Active");
            m_state = kActive;
            return true;
        default:
            m_log.Report(1, "CDirect3D11Draw::Present error.", result);
            m_state = kFailed;
            return false;
    }
}

}  // namespace torva
