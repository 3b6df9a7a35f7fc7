/*
 * Composes the window's content in an offscreen canvas and copies it to the primary surface in one
 * blit, so that half-drawn states don't show. Draw and DrawBkgnd first call PrepareDevice, which
 * finds the display under the target and sets m_on_screen for Show. Compose then brings the canvas
 * and the image up to date, lays the image over the background, adds the window's pictures and
 * calls Show. The image outlives the call, with m_has_image, m_image_part and m_pictures_changed
 * telling whether a redraw without a frame can use it. A surface lost on the way makes the callers
 * repeat the pass once.
 */
#include "CDirect3D7Draw.h"

#include "D3D7Pixels.h"
#include "KivLog.h"

namespace torva {

namespace {

// A surface lost its pixels while it was drawn on. The next attempt restores it.
constexpr int32_t kSurfaceLost = 0;

// Only a lost surface is worth another pass; any other failure ends the call.
int32_t JudgeFailure(HRESULT hr) {
    return hr == DDERR_SURFACELOST ? kSurfaceLost : KIV_DRAW_FAILED;
}

}  // namespace

std::unique_ptr<CDraw> CreateDirect3D7Draw(HWND window, IDrawHelper* helper) {
    auto drawer = std::make_unique<CDirect3D7Draw>();
    if (!drawer->Init(window, helper)) return nullptr;
    return drawer;
}

CDirect3D7Draw::CDirect3D7Draw() {
    KivLog(2, "CDirect3D7Draw::CDirect3D7Draw()");
}

CDirect3D7Draw::~CDirect3D7Draw() {
    KivLog(2, "CDirect3D7Draw::~CDirect3D7Draw()");
    // The qualified name makes plain that no override in a derived class is called from here.
    CDirect3D7Draw::UnInit();
}

bool CDirect3D7Draw::Init(HWND window, IDrawHelper*) {
    m_window = window;
    // The nearest display serves even a window that is off the screen, so a device can be made
    // before the window is shown. PrepareDevice changes it later if the target turns out to be on
    // another display.
    return MakeDevice(MonitorFromWindow(window, MONITOR_DEFAULTTONEAREST));
}

void CDirect3D7Draw::UnInit() {
    ReleaseObjects();
    m_window = nullptr;
}

bool CDirect3D7Draw::MakeDevice(HMONITOR monitor) {
    ReleaseObjects();
    return m_device.Create(monitor);
}

// What was made with the device goes before the device itself. The pictures stay in m_pictures and
// lose only their textures, which DrawPictures makes again when it next needs them.
void CDirect3D7Draw::ReleaseObjects() {
    m_background_resource = {};
    for (auto& [id, picture] : m_pictures) picture.resource = {};
    ReleaseFrameResources();
    m_canvas.Release();
    m_primary.Reset();
    m_device.Release();
}

// Afterwards a redraw without a frame gets KIV_DRAW_NEEDS_PICTURE. m_pictures_changed can be
// cleared because a missing image is refreshed in any case.
void CDirect3D7Draw::ReleaseFrameResources() {
    m_kept_frame.Reset();
    m_image.Release();
    m_has_image = false;
    m_pictures_changed = false;
}

bool CDirect3D7Draw::AddPicture(uint32_t id, const KivDrawPicture& picture) {
    // Noted before and after, because the id may already have a picture. If one on the frame gives
    // way to one on the window, only the first call sees that the image still contains the old
    // one; in the opposite case only the second call sees the change.
    NotePictureOnFrame(id);
    CDraw2::AddPicture(id, picture);
    NotePictureOnFrame(id);
    return true;
}

void CDirect3D7Draw::RemovePicture(uint32_t id) {
    // Has to come before the removal, after which the id is no longer found.
    NotePictureOnFrame(id);
    CDraw2::RemovePicture(id);
}

void CDirect3D7Draw::NotePictureOnFrame(uint32_t id) {
    const auto found = m_pictures.find(id);
    if (found != m_pictures.end() && found->second.IsOnFrame()) m_pictures_changed = true;
}

CDirect3D7Draw::Ready CDirect3D7Draw::PrepareDevice(const RECT& target) {
    if (KivIsEmpty(target)) return Ready::kNothingToDraw;
    m_on_screen = KivToScreen(m_window, target);
    // A target that touches no display gives null here, which counts as nothing to draw and not as
    // a failure.
    const HMONITOR monitor = MonitorFromRect(&m_on_screen, MONITOR_DEFAULTTONULL);
    if (!monitor) return Ready::kNothingToDraw;
    // The window has moved to another display. The new device starts without an image, so a redraw
    // without a frame will then ask for one.
    if (monitor != m_device.GetMonitor() && !MakeDevice(monitor)) return Ready::kNo;
    const HRESULT hr = m_device.TestCooperativeLevel();
    if (SUCCEEDED(hr)) return Ready::kYes;
    // Another program has the screen to itself. Nothing could be seen now, so the callers report
    // success.
    if (hr == DDERR_EXCLUSIVEMODEALREADYSET) {
        KivLog(2, "CDirect3D7Draw::Draw(), TestCooperativeLevel == DDERR_EXCLUSIVEMODEALREADYSET.");
        return Ready::kNothingToDraw;
    }
    // The display mode has changed since the surfaces were made. Restore can't bring them back in
    // another mode, so everything is made anew.
    if (hr == DDERR_WRONGMODE) {
        KivLog(2, "CDirect3D7Draw::Draw(), TestCooperativeLevel == DDERR_WRONGMODE. recreate all D3D7 objects");
        return MakeDevice(monitor) ? Ready::kYes : Ready::kNo;
    }
    KivLog(0, "CDirect3D7Draw::Draw(), TestCooperativeLevel == ", hr);
    return Ready::kNo;
}

int32_t CDirect3D7Draw::Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC, const RECT* source,
                             const RECT* target) {
    const bool is_new = frame && description;
    // Cleared before anything can return early: if this frame isn't drawn, a later redraw must not
    // show the older one as if it were current.
    if (is_new) m_has_image = false;
    const Ready ready = PrepareDevice(*target);
    if (ready != Ready::kYes) return ready == Ready::kNothingToDraw ? KIV_DRAWN : KIV_DRAW_FAILED;
    if (is_new && (description->biCompression != BI_RGB || description->biBitCount != 24))
        return KIV_DRAW_TYPE_REFUSED;
    const Frame given{frame, description};
    // If the first pass loses a surface, the second restores it and fills it from the same frame.
    // An image that came through the first pass whole is used again, as m_has_image is then
    // already true. Without a frame there is nothing to fill from, so the caller is asked for one
    // at once.
    for (int attempt = 0; attempt < 2; attempt++) {
        const int32_t result = Compose(is_new ? &given : nullptr, *source, *target);
        if (result != kSurfaceLost) return result;
        if (!is_new) return KIV_DRAW_NEEDS_PICTURE;
    }
    return KIV_DRAWN;
}

bool CDirect3D7Draw::DrawBkgnd(HDC, const RECT* target) {
    const Ready ready = PrepareDevice(*target);
    // Having nothing to draw counts as success, as in Draw.
    if (ready != Ready::kYes) return ready == Ready::kNothingToDraw;
    for (int attempt = 0; attempt < 2; attempt++) {
        if (!PrepareCanvas(*target)) return false;
        // Each step runs only if the one before succeeded, and hr carries the first failure to the
        // check for a lost surface. The image isn't touched, so a later redraw can still use it.
        HRESULT hr = FillBackground();
        if (FAILED(hr)) KivLog(0, "FillBkgnd failed! errorcode = ", hr);
        if (SUCCEEDED(hr)) hr = DrawPictures(m_canvas, false);
        if (SUCCEEDED(hr)) hr = Show();
        if (hr != DDERR_SURFACELOST) return SUCCEEDED(hr);
    }
    return true;
}

int32_t CDirect3D7Draw::Compose(const Frame* frame, const RECT& source, const RECT& target) {
    if (!PrepareCanvas(target)) return KIV_DRAW_FAILED;
    const RECT whole = m_canvas.GetArea();
    const auto [part, placed] = AdjustRectsForAspectRatio(m_placing, source, whole, 0);
    // The image holds just one part of the frame. If another source or canvas size leads to
    // another part, the missing pixels can only come from a frame.
    if (!frame && !(m_has_image && KivIsSameRect(part, m_image_part))) {
        KivLog(2, "CDirect3D7Draw::Draw(),current image data is expired.");
        return KIV_DRAW_NEEDS_PICTURE;
    }
    // The image goes where the canvas is, so that the blit between them stays within one kind of
    // memory.
    const D3D7Memory memory = m_canvas.IsIn(D3D7Memory::kVideo) ? D3D7Memory::kVideo : D3D7Memory::kSystem;
    // With the first picture on the frame the image needs a Direct3D device, so Prepare makes it
    // anew and answers kLost. A redraw then finds no whole image and goes on to the checks below.
    const D3D7Content content =
        m_image.Prepare(m_device, memory, KivWidth(part), KivHeight(part), HasPictures(true));
    if (content == D3D7Content::kNone) return KIV_DRAW_FAILED;
    if (content == D3D7Content::kLost) m_has_image = false;
    if (!m_has_image || m_pictures_changed) {
        // Without a new frame the image can be rebuilt only from the kept one. That is tested with
        // IsLost and not restored, because restoring would bring back memory without the frame's
        // pixels.
        if (!frame && !m_kept_frame) {
            KivLog(2, "CDirect3D7Draw::Draw(), raw surface is not created!");
            return KIV_DRAW_NEEDS_PICTURE;
        }
        if (!frame && FAILED(m_kept_frame->IsLost())) {
            KivLog(2, "CDirect3D7Draw::Draw(), raw data lost!");
            return KIV_DRAW_NEEDS_PICTURE;
        }
        const HRESULT hr = RefreshImage(frame, part);
        if (FAILED(hr)) return JudgeFailure(hr);
    }
    // Only needed where the image leaves part of the canvas uncovered. A failure here is logged
    // but doesn't keep the frame from being placed.
    if (!KivIsSameRect(placed, whole)) FillBackground();
    HRESULT hr = PlaceImage(placed);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::Draw(), Do_Image2BackBuffer failed!");
        return JudgeFailure(hr);
    }
    hr = DrawPictures(m_canvas, false);
    if (SUCCEEDED(hr)) hr = Show();
    return SUCCEEDED(hr) ? KIV_DRAWN : JudgeFailure(hr);
}

bool CDirect3D7Draw::PrepareCanvas(const RECT& target) {
    // A restored primary will do even without its pixels, since Show writes the target's area
    // again.
    if (m_primary && KivRestoreSurface(*m_primary, "Primary") == D3D7Content::kNone) m_primary.Reset();
    if (!m_primary) m_primary = m_device.CreatePrimary(m_window);
    if (!m_primary) return false;
    // A background picture is drawn as a texture, so it needs the canvas to have a device just as
    // the window's pictures do.
    const bool has_pictures = HasPictures(false) || m_background.bktype == KivBackground::kPicture;
    const LONG width = KivWidth(target), height = KivHeight(target);
    // Where there was no room in video memory, it is tried again only with the next size.
    const bool stays =
        m_canvas.IsIn(D3D7Memory::kSystem) && KivIsSameRect(m_canvas.GetArea(), {0, 0, width, height});
    // Only kNone matters: the canvas is composed anew in each pass, so lost pixels cost nothing.
    return m_canvas.Prepare(m_device, stays ? D3D7Memory::kSystem : D3D7Memory::kVideo, width, height,
                            has_pictures) != D3D7Content::kNone;
}

// Video memory is the only choice here. If there is no room, the caller does without a kept frame,
// and changed pictures will then need a new frame. The pixels may be undefined on success, because
// RefreshImage fills the surface next. The area starts at 0,0, so its right and bottom are the
// width and height.
bool CDirect3D7Draw::PrepareKeptFrame(const RECT& area) {
    if (m_kept_frame && !KivIsSameRect(area, m_kept_area)) {
        KivLog(2, "Raw size change! (", m_kept_area.right, ",", m_kept_area.bottom, ")->(", area.right, ",",
               area.bottom, ")");
    } else if (m_kept_frame && KivRestoreSurface(*m_kept_frame, "Raw ") != D3D7Content::kNone) {
        return true;
    }
    const HRESULT hr =
        m_device.CreateSurface(static_cast<DWORD>(area.right), static_cast<DWORD>(area.bottom),
                               {DDSCAPS_OFFSCREENPLAIN | DDSCAPS_VIDEOMEMORY, 0, 0, {}}, nullptr, m_kept_frame);
    if (FAILED(hr)) return false;
    m_kept_area = area;
    KivLog(2, "Raw Surface is created! dwWidth = ", area.right, ",dwHeight = ", area.bottom,
           ",dwFourCC = BI_RGB");
    return true;
}

HRESULT CDirect3D7Draw::RefreshImage(const Frame* frame, const RECT& part) {
    const RECT area = m_image.GetArea();
    if (frame) {
        // A frame is kept apart only if pictures will cover it and the image is in video memory.
        // Otherwise it goes straight into the image, and an older kept frame is dropped so that it
        // can't be copied over the new one below.
        if (!HasPictures(true) || !m_image.IsIn(D3D7Memory::kVideo) || !PrepareKeptFrame(area))
            m_kept_frame.Reset();
        IDirectDrawSurface7& surface = m_kept_frame ? *m_kept_frame : m_image.Get();
        const HRESULT hr = KivFillSurface(surface, m_image.GetFormat(), frame->rows, *frame->description, part);
        if (FAILED(hr)) {
            KivLog(0, "CDirect3D7Draw::Draw() ", m_kept_frame ? "FillRawSurface" : "FillSurface_BGR(Image)",
                   " failed! errorcode = ", hr);
            return hr;
        }
    }
    // Covers the whole image, which also wipes out the pictures drawn on it before. On a redraw
    // this is the only source, and Compose has checked that it is there.
    if (m_kept_frame) {
        const HRESULT hr = KivBlit(m_image.Get(), area, *m_kept_frame, area);
        if (FAILED(hr)) {
            KivLog(0, "Blt failed(Raw->Image)! errorcode = ", hr);
            return hr;
        }
    }
    const HRESULT hr = DrawPictures(m_image, true);
    if (FAILED(hr)) return hr;
    // Set only after the last step. If a redraw fails earlier, m_pictures_changed stays true and
    // the next one rebuilds the image again.
    m_image_part = part;
    m_has_image = true;
    m_pictures_changed = false;
    return hr;
}

HRESULT CDirect3D7Draw::PlaceImage(const RECT& placed) {
    // Mirroring is left to the blitter. A device that can't do it makes the draw fail instead of
    // showing the frame unmirrored.
    if (m_effects != 0 && !m_device.CanMirror(m_effects)) {
        KivLog(0, "CDirect3D7Draw::Do_Image2BackBuffer(), Image use texture was not implemeted:)");
        return E_NOTIMPL;
    }
    const HRESULT hr = KivBlit(m_canvas.Get(), placed, m_image.Get(), m_image.GetArea(), m_effects);
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::Do_Image2BackBuffer(), Blt failed(Image->BackBuffer)! errorcode = ", hr);
    }
    return hr;
}

HRESULT CDirect3D7Draw::FillBackground() {
    RECT whole = m_canvas.GetArea();
    HRESULT hr;
    if (m_background.bktype == KivBackground::kColor) {
        DDBLTFX fill{};
        fill.dwSize = sizeof(fill);
        fill.dwFillColor = KivGetPixelValue(m_canvas.GetFormat(), m_background.color);
        hr = m_canvas.Get().Blt(&whole, nullptr, nullptr, DDBLT_COLORFILL | DDBLT_WAIT, &fill);
        if (FAILED(hr)) KivLog(0, "CDirect3D7Draw::FillBkgnd(),Blt failed(DDBLT_COLORFILL)! errorcode = ", hr);
        return hr;
    }
    D3D7Texture& texture = m_background_resource;
    // The texture has to suit the device that draws it. When the canvas moves from system to video
    // memory, is_managed is false while the canvas now wants true, so the texture is made again.
    if (!texture.surface || texture.is_managed != m_canvas.NeedsManagedTextures())
        texture = KivMakeTexture(m_device, m_canvas, m_background.picture, kKivNoColorKey);
    if (!texture.surface) {
        KivLog(0, "CDirect3D7Draw::FillBkgnd(),m_bk.pRef is empty!");
        // Not an error, so that the pictures and Show still follow.
        return DD_OK;
    }
    hr = m_canvas.GetDevice().BeginScene();
    if (FAILED(hr)) return hr;
    hr = KivDrawTexture(m_canvas.GetDevice(), texture, whole);
    // A scene that was begun has to be ended even if drawing failed; the first failure is the one
    // reported.
    const HRESULT end = m_canvas.GetDevice().EndScene();
    return FAILED(hr) ? hr : end;
}

// What can't be drawn is left out, so that it doesn't cost the others, or the frame.
HRESULT CDirect3D7Draw::DrawPictures(const CD3D7Surface& surface, bool on_frame) {
    // Also guards the next line: the surface is sure to have a device only if it was prepared for
    // pictures.
    if (!HasPictures(on_frame)) return DD_OK;
    IDirect3DDevice7& device = surface.GetDevice();
    // Textures are made before the scene begins. One that already suits this device is used again;
    // one that can't be made is tried again at the next drawing.
    for (auto& [id, picture] : m_pictures) {
        D3D7Texture& texture = picture.resource;
        if (picture.IsOnFrame() != on_frame ||
            (texture.surface && texture.is_managed == surface.NeedsManagedTextures()))
            continue;
        texture = KivMakeTexture(m_device, surface, picture.description.picture, picture.description.color_key);
        if (!texture.surface)
            KivLogEvery(300, 0, "CDirect3D7Draw::PrepareTextures(), CreateTextureByDesc failed!");
    }
    HRESULT hr = device.BeginScene();
    if (FAILED(hr)) {
        KivLog(0, "CDirect3D7Draw::Do_Effect(),BeginScene failed! errorcode = ", hr);
        return hr;
    }
    // Later pictures cover earlier ones. One without a texture is skipped, but a failed draw ends
    // the loop, and EndScene is still called.
    for (const auto& [id, picture] : m_pictures) {
        const D3D7Texture& texture = picture.resource;
        if (picture.IsOnFrame() != on_frame || !texture.surface) continue;
        const RECT place =
            CalcPictureRect(surface.GetArea(), picture.description, texture.width, texture.height);
        if (KivIsEmpty(place)) continue;
        hr = KivDrawTexture(device, texture, place);
        if (FAILED(hr)) break;
    }
    const HRESULT end = device.EndScene();
    if (FAILED(end)) KivLog(0, "CDirect3D7Draw::Do_Effect(),EndScene failed! errorcode = ", end);
    if (SUCCEEDED(hr)) hr = end;
    if (FAILED(hr)) KivLog(0, on_frame ? "Do_Effect_OnSrc" : "Do_Effect_OnDest", " failed! errorcode = ", hr);
    return hr;
}

HRESULT CDirect3D7Draw::Show() {
    // The canvas has the target's size. PrepareDevice must have set m_on_screen, which is in
    // desktop coordinates and is converted to the device's own here.
    const HRESULT hr = KivBlit(*m_primary, m_device.ToDevice(m_on_screen), m_canvas.Get(), m_canvas.GetArea());
    if (FAILED(hr)) KivLog(0, "Blt failed(BackBuffer->Primary)! errorcode = ", hr);
    return hr;
}

}  // namespace torva
