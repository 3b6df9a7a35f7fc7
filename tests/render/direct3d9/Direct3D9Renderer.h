/*
 * Plays the renderer for the tests of the Direct3D 9 drawer. Deliver keeps a frame and draws it,
 * while Redraw shows what the drawer has kept and hands over the frame again when asked; both hold
 * m_lock, so other threads may call them too. What the drawer wants done on the window's thread
 * goes through PostWindowThreadAction into a posted message, which Procedure answers with
 * WindowThreadAction and a redraw. Nothing of that happens until the test pumps messages.
 */
#pragma once

#include <memory>
#include <mutex>

#include "DrawerTest.h"
#include "KivDirect3D9.h"

namespace kivtest {

constexpr UINT kDrawerMessage = WM_APP + 1;

// What the drawer gets from a renderer: one lock around all calls, its messages on the window's thread, the
// kept frame, and that as RGB when it refuses its type. While the drawer is busy the host's procedure is called
// without the lock.
class Direct3D9Renderer : public DrawerTest, protected torva::IDrawHelper {
protected:
    Direct3D9Renderer() {
        SetWindowLongPtrW(m_window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
        SetWindowLongPtrW(m_window, GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(&Procedure));
    }
    // The window loses this object before the drawer goes, so messages that come meanwhile are
    // ignored. The refusals are looked at last, to include what happens while the drawer is
    // destroyed.
    ~Direct3D9Renderer() override {
        SetWindowLongPtrW(m_window, GWLP_USERDATA, 0);
        m_drawer.reset();
        EXPECT_EQ(KivTesting::TakeDirect3D9Refusals(), std::vector<std::string>{});
    }

    bool MakeDrawer() {
        m_drawer = torva::CreateDirect3D9ExDraw(m_window, this);
        return m_drawer != nullptr;
    }

    int32_t Deliver(RenderFrame frame) {
        const Hold hold(*this);
        m_frame = std::make_unique<RenderFrame>(std::move(frame));
        return DrawFrame();
    }
    int32_t Deliver(uint32_t type, int width, int height) {
        return Deliver(MakeRenderFrame(type, width, height));
    }
    int32_t Redraw() {
        const Hold hold(*this);
        if (!m_frame)
            return m_drawer->DrawBkgnd(nullptr, &m_target) ? torva::KIV_DRAWN : torva::KIV_DRAW_FAILED;
        const RECT source{0, 0, m_frame->width, m_frame->height};
        const int32_t result = m_drawer->Draw(nullptr, nullptr, nullptr, &source, &m_target);
        return result == torva::KIV_DRAW_NEEDS_PICTURE ? DrawFrame() : result;
    }
    static int CountInLog(std::string_view text) {
        const std::string log = KivTesting::TakeLog();
        int count = 0;
        for (size_t at = log.find(text); at != log.npos; at = log.find(text, at + 1)) ++count;
        return count;
    }
    // Of the window, on its thread.
    void Place(int left, int top, int width, int height) {
        // This comes before the lock, as the move may call Procedure, and an OnMessage there may
        // have to take a lock of the host's first.
        MoveWindow(m_window, left, top, width, height, FALSE);
        const Hold hold(*this);
        m_target = GetClient();
    }

    // Parts of YUV frames begin and end at multiples of four pixels, too far from the scene's own to compare.
    testing::AssertionResult ShowsKeptFrame(const RenderCase& scene, int tolerance = 3) const {
        RenderCase cut = scene;
        // A 96x64 frame that fills a 150x40 window would show 96 * 40 / 150 = 25.6 inverted to 64
        // rows at most, so its part has to be rounded. AdjustRectsForAspectRatio gives the rounded
        // part, and the scene is compared as kUser with it. RGB frames are compared as they are.
        if (scene.mode == RenderMode::kFill && m_frame->type != zel::ZelBGR24 &&
            m_frame->type != zel::ZelBGR24Flip) {
            const uint32_t fourcc = torva::KivFourCC(m_frame->type == zel::ZelYUY2 ? "YUY2" : "I420");
            const RECT part = torva::AdjustRectsForAspectRatio(
                                  {.mode = torva::KIV_DRAW_FILL}, {0, 0, scene.frame_width, scene.frame_height},
                                  {0, 0, scene.window_width, scene.window_height}, fourcc)
                                  .source;
            cut.mode = RenderMode::kUser;
            cut.user_source = {double(part.left), double(part.top), double(part.right), double(part.bottom)};
            cut.user_target = {0, 0, double(scene.window_width), double(scene.window_height)};
        }
        return ShowsScene(TakePicture(), cut, tolerance, GetBlur(scene));
    }

    // The renderer's lock, which a thread may take again.
    class Hold {
    public:
        explicit Hold(Direct3D9Renderer& renderer) : m_renderer(renderer) {
            m_renderer.m_lock.lock();
            m_renderer.m_depth++;
        }
        ~Hold() {
            m_renderer.m_depth--;
            m_renderer.m_lock.unlock();
        }

    private:
        Direct3D9Renderer& m_renderer;
    };

    // The host's own procedure.
    virtual void OnMessage(UINT) {}

    BOOL PostWindowThreadAction() override {
        // While one message is on its way no second is posted. Procedure clears the mark before it
        // calls WindowThreadAction, so a request made in there is posted again.
        return std::exchange(m_is_posted, true) || PostMessageW(m_window, kDrawerMessage, 0, 0);
    }

    // Declared before the drawer, so that it is made first and outlives it.
    const KivDirect3D9Scope m_cards;
    std::unique_ptr<torva::CDraw> m_drawer;
    std::unique_ptr<RenderFrame> m_frame;  // as RGB once its type was refused
    RECT m_target{0, 0, 64, 48};

private:
    int32_t DrawFrame() {
        const RenderFrame& frame = *m_frame;
        BITMAPINFOHEADER description = DescribeFrame(frame);
        constexpr std::pair<uint32_t, uint32_t> kLetters[] = {{zel::ZelI420, torva::KivFourCC("I420")},
                                                              {zel::ZelYV12, torva::KivFourCC("YV12")},
                                                              {zel::ZelNV12, torva::KivFourCC("NV12")},
                                                              {zel::ZelYUY2, torva::KivFourCC("YUY2")}};
        for (const auto& [type, letters] : kLetters) {
            if (frame.type != type) continue;
            description.biHeight = frame.height;
            // A YUY2 pixel takes 16 bits, and one of the other three types 12 on average: 96x64
            // pixels are 12288 or 9216 bytes.
            description.biBitCount = frame.type == zel::ZelYUY2 ? 16 : 12;
            description.biCompression = letters;
        }
        const RECT source{0, 0, frame.width, frame.height};
        const int32_t result = m_drawer->Draw(frame.data.data(), &description, nullptr, &source, &m_target);
        // Only a frame with letters is replaced, so the call below goes just one level deeper. The
        // new frame is made by MakeRenderFrame and not converted from the old bytes, so a frame
        // with contents of its own has to come as RGB.
        if (result != torva::KIV_DRAW_TYPE_REFUSED || description.biCompression == 0) return result;
        m_frame =
            std::make_unique<RenderFrame>(MakeRenderFrame(zel::ZelBGR24Flip, source.right, source.bottom));
        return DrawFrame();
    }

    static LRESULT Procedure(HWND window, UINT message, WPARAM, LPARAM) {
        auto* const self = reinterpret_cast<Direct3D9Renderer*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        if (!self || !self->m_drawer) return 0;
        if (message == kDrawerMessage) {
            const Hold hold(*self);
            self->m_is_posted = false;
            self->m_drawer->WindowThreadAction();
            self->Redraw();
        }
        // Only this thread makes it busy, and then has the lock.
        const int depth = self->m_drawer->IsBusy() ? std::exchange(self->m_depth, 0) : 0;
        for (int i = 0; i < depth; ++i) self->m_lock.unlock();
        self->OnMessage(message);
        for (int i = 0; i < depth; ++i) self->m_lock.lock();
        if (depth > 0) self->m_depth = depth;
        return 0;
    }

    std::recursive_mutex m_lock;  // guards all but the scope
    int m_depth = 0;              // how often its holder has it
    bool m_is_posted = false;
};

}  // namespace kivtest
