/*
 * Gives renderer tests a window to draw in, samples to draw and overlay bitmaps to lay over them.
 * A test takes a row of one of the drawer tables, has its calls fail through SetLacking, then
 * makes a HostWindow and asks MakeRenderer for a renderer in that row's mode. MakeRenderer also
 * hands the renderer to the window, whose procedure from then on passes size, move, display and
 * paint messages on to it. What was drawn is read back with TakePicture, and an Erase beforehand
 * keeps older drawing from being taken for new.
 */
#pragma once

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "IKivVideoRenderer.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivClientExports.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "RenderScene.h"
#include "wingdi.h"

namespace kivtest {

using namespace torva;

// Calls that are to fail for as long as a test wants.
using Faults = std::vector<std::pair<const char*, uint32_t>>;

// What may draw, from the best down, and what a machine lacks that has nothing better.
struct DrawnBy {
    const char* name;
    uint32_t wanted;    // of KivRendererMode
    uint32_t reported;  // by GetRendererMode
    // Each entry pairs a call with the error code that it fails with; an empty list leaves the
    // machine as it is.
    Faults lacks;
};
// Three rows ask for the automatic mode and differ just in what is made to fail: nothing for
// direct3d 9ex, the lookup of Direct3DCreate9Ex for direct3d 9, and the whole of d3d9.dll for
// directdraw 7.
inline const DrawnBy kWindowed[]{
    {"direct3d 11", KIV_RENDERER_DIRECT3D11, KIV_RENDERER_DIRECT3D11, {}},
    {"direct3d 9ex", KIV_RENDERER_AUTOMATIC, KIV_RENDERER_AUTOMATIC, {}},
    {"direct3d 9", KIV_RENDERER_AUTOMATIC, KIV_RENDERER_AUTOMATIC, {{"GetProcAddress Direct3DCreate9Ex", 127}}},
    {"directdraw 7", KIV_RENDERER_AUTOMATIC, KIV_RENDERER_AUTOMATIC, {{"d3d9.dll", 126}}},
    {"gdi", KIV_RENDERER_GDI, KIV_RENDERER_GDI, {}},
};
inline const DrawnBy kWindowLess[]{
    {"direct2d", KIV_RENDERER_DIRECT2D, KIV_RENDERER_DIRECT2D, {}},
    {"gdi plus", KIV_RENDERER_GDI, KIV_RENDERER_GDI, {}},
};

// The count of 1'000'000 serves as "until told otherwise", and a count of 0 takes the failure
// back. Call it again with the same list and false, or the failures reach into later tests.
inline void SetLacking(const Faults& faults, bool lacking) {
    for (const auto& [call, code] : faults) KivTesting::FailNext(call, code, lacking ? 1'000'000 : 0);
}

// A window whose owner does what a renderer asks of its host. On the thread that makes it.
class HostWindow {
public:
    HostWindow(int width, int height) {
        WNDCLASSW description{};
        description.lpfnWndProc = Procedure;
        description.lpszClassName = kClass;
        RegisterClassW(&description);  // once for the program
        m_window = CreateWindowExW(0, kClass, u"", 0, 0, 0, width, height, nullptr, nullptr, nullptr, nullptr);
        // Procedure finds its object through this pointer, so the object must stay at its address,
        // which is why it can't be copied. Messages that arrive during CreateWindowExW come before
        // this line and find null.
        SetWindowLongPtrW(m_window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
    }
    // Runs before the members go, so messages sent while the window is being destroyed still find
    // a live m_renderer.
    ~HostWindow() { DestroyWindow(m_window); }
    HostWindow(const HostWindow&) = delete;
    HostWindow& operator=(const HostWindow&) = delete;

    HWND Get() const { return m_window; }
    void SetRenderer(const KivPtr<IKivVideoRenderer>& renderer) { m_renderer = renderer; }

    std::vector<uint32_t> TakePicture() const {
        int32_t width = 0, height = 0;
        return KivTesting::TakeWindowPicture(m_window, &width, &height);
    }
    // So that what is seen afterwards was drawn afterwards.
    void Erase() const {
        RECT area;
        GetClientRect(m_window, &area);
        const HDC dc = GetDC(m_window);
        SetBkColor(dc, 0x8060A0);
        // With ETO_OPAQUE and no text, this fills the rectangle with the background colour and
        // draws nothing else.
        ExtTextOutW(dc, 0, 0, ETO_OPAQUE, &area, nullptr, 0, nullptr);
        ReleaseDC(m_window, dc);
    }

private:
    static constexpr LPCWSTR kClass = u"screen host";

    static LRESULT Procedure(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
        const auto* const self = reinterpret_cast<HostWindow*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        if (self && self->m_renderer) {
            // A reference of its own keeps the renderer alive until the message is dealt with,
            // even if SetRenderer replaces it meanwhile.
            const KivPtr<IKivVideoRenderer> renderer = self->m_renderer;
            const auto profile = KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
            if (message == WM_SIZE || message == WM_MOVE) profile->OnWindowPositionChange();
            if (message == WM_DISPLAYCHANGE) profile->OnDisplayChange();
            // Comes after OnDisplayChange, so the renderer knows of the new display before it has
            // to draw on it.
            if (message == WM_DISPLAYCHANGE || message == WM_PAINT) renderer->Redraw();
        }
        // Paint messages get here too: the default procedure validates the window, without which
        // WM_PAINT would come again and again.
        return DefWindowProcW(window, message, wparam, lparam);
    }

    KivPtr<IKivVideoRenderer> m_renderer;
    HWND m_window;
};

// With the drawer that is wanted, if it is to be had. Null: there is none.
inline KivPtr<IKivVideoRenderer> MakeRenderer(HostWindow& window, uint32_t mode) {
    KivPtr<IKivVideoRenderer> renderer;
    if (TorvaKivCreateVideoRenderer(window.Get(), renderer.Out()) != ZEL_S_OK) return nullptr;
    // The mode is set before the window learns of the renderer, so no message can make it draw in
    // another mode first.
    KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->SetRendererMode(mode);
    window.SetRenderer(renderer);
    return renderer;
}

inline KivPtr<IKivVideoSample> MakeSample(IKivVideoSampleAllocator& pool, const RenderFrame& frame,
                                          uint32_t rotation = 0) {
    const KivVideoFormat format{
        frame.type, static_cast<uint32_t>(frame.width), static_cast<uint32_t>(frame.height), 30, 0, rotation,
        0};
    KivPtr<IKivVideoSample> sample;
    uint8_t* data = nullptr;
    pool.GetSample(&format, sample.Out(), true);
    sample->GetDataPointer(&data);
    // Copies the frame as one block, so the pool's buffer for this format must be at least that
    // long and have its planes laid out in the same way.
    std::memcpy(data, frame.data.data(), frame.data.size());
    return sample;
}

// Bitmaps of one colour each, as a host shows them over the video.
class HostPictures {
public:
    HostPictures() = default;
    ~HostPictures() {
        for (const HBITMAP bitmap : m_bitmaps) DeleteObject(bitmap);
    }
    HostPictures(const HostPictures&) = delete;
    HostPictures& operator=(const HostPictures&) = delete;

    // An overlay's index becomes its picture id. The flags say which edges are counted from the
    // right or the bottom instead of from the left or the top.
    void AddTo(IKivVideoRenderer& renderer, const std::vector<RenderOverlay>& overlays) {
        for (uint32_t id = 0; id < overlays.size(); ++id) {
            const RenderOverlay& overlay = overlays[id];
            const auto flag = [](bool set, uint32_t value) { return set ? value : 0; };
            const KivRenderPicture picture{Make(overlay.color),
                                           flag(overlay.x1_from_right, KIV_PICTURE_X1_FROM_RIGHT) |
                                               flag(overlay.x2_from_right, KIV_PICTURE_X2_FROM_RIGHT) |
                                               flag(overlay.y1_from_bottom, KIV_PICTURE_Y1_FROM_BOTTOM) |
                                               flag(overlay.y2_from_bottom, KIV_PICTURE_Y2_FROM_BOTTOM),
                                           static_cast<float>(overlay.x1),
                                           static_cast<float>(overlay.y1),
                                           static_cast<float>(overlay.x2),
                                           static_cast<float>(overlay.y2)};
            renderer.AddRenderPicture(id, &picture);
        }
    }

private:
    // Makes a bitmap of 2 by 2 pixels at 32 bits, which is four values without row padding, and
    // sets the alpha byte of each to 255. Row order doesn't matter, as all the pixels are alike.
    HBITMAP Make(uint32_t color) {
        BITMAPINFO info{};
        info.bmiHeader.biSize = sizeof(info.bmiHeader);
        info.bmiHeader.biWidth = info.bmiHeader.biHeight = 2;
        info.bmiHeader.biPlanes = 1;
        info.bmiHeader.biBitCount = 32;
        void* bits = nullptr;
        m_bitmaps.push_back(CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &bits, nullptr, 0));
        std::fill_n(static_cast<uint32_t*>(bits), 4, color | 0xFF000000);
        return m_bitmaps.back();
    }

    // Owned here and deleted with the object, so keep it for as long as a renderer may still draw
    // from these handles.
    std::vector<HBITMAP> m_bitmaps;
};

}  // namespace kivtest
