/*
 * Delivers generated pictures to the client's video renderers and compares what a window then
 * shows with the expected scene. Window holds an HWND and the renderer made for it, and passes
 * WM_SIZE first to the renderer, then to the test's listener. A test changes window, mode or
 * picture, keeps a RenderCase in step and lets Shows compare the two. The Renderers tests run once
 * for each mode named at the end; the window-less test hands its renderer a device context
 * instead. The fixture names the adapter before a test makes its window and looks for leftover
 * drawing objects afterwards.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <random>
#include <thread>

#include "IKivVideoRenderer.h"
#include "IKivVideoSample.h"
#include "KivClientExports.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "MakeAllocator.h"
#include "RenderScene.h"
#include "windows.h"

namespace kivtest {
namespace {

using namespace torva;

// A host's window, which tells its renderer of each new size. So it does where a device is reset: the system
// tells the window then.
class Window {
public:
    explicit Window(std::function<void()> listener = {}) : m_listener(std::move(listener)) {
        WNDCLASSW description{};
        description.lpfnWndProc = Procedure;
        description.lpszClassName = u"renderers";
        RegisterClassW(&description);  // once for the program
        m_window = CreateWindowExW(0, u"renderers", nullptr, 0, 0, 0, kWidth, kHeight, nullptr, nullptr,
                                   nullptr, nullptr);
        // Messages sent while the window is being created find no pointer here, and until the next
        // line has run they find no renderer, so Procedure gives them default handling only.
        SetWindowLongPtrW(m_window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
        EXPECT_EQ(TorvaKivCreateVideoRenderer(m_window, renderer.Out()), ZEL_S_OK);
    }
    // The window goes while the renderer member is still held. A test may have destroyed the
    // window already, which is why Destroy asks first.
    ~Window() { Destroy(); }
    Window(const Window&) = delete;
    Window& operator=(const Window&) = delete;

    HWND Get() const { return m_window; }
    bool Exists() const { return IsWindow(m_window); }
    void Destroy() {
        if (Exists()) DestroyWindow(m_window);
    }
    void Resize(int width, int height) { MoveWindow(m_window, 0, 0, width, height, TRUE); }
    KivPtr<IKivVideoRendererWinProfile> GetProfile() const {
        return KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
    }
    testing::AssertionResult Shows(const RenderCase& scene) const {
        int32_t width = 0, height = 0;
        // Parts of frames begin and end at multiples of four pixels.
        return ShowsScene(KivTesting::TakeWindowPicture(m_window, &width, &height), scene, 3,
                          scene.mode == RenderMode::kFill ? 6 : 3);
    }

    static constexpr int kWidth = 200, kHeight = 120;
    // Tests may release it in the middle of a message, so code that runs after a listener has to
    // check it for null.
    KivPtr<IKivVideoRenderer> renderer;

private:
    static LRESULT Procedure(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
        auto* const self = reinterpret_cast<Window*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        // The renderer hears of the size before the listener does, because the listener may
        // release the renderer or destroy the window. After it, only the procedure's own
        // parameters are used.
        if (message == WM_SIZE && self && self->renderer) {
            self->GetProfile()->OnWindowPositionChange();
            if (self->m_listener) self->m_listener();
        }
        return DefWindowProcW(window, message, wparam, lparam);
    }

    const std::function<void()> m_listener;
    HWND m_window;
};

KivPtr<IKivVideoSample> MakeSample(IKivVideoSampleAllocator& pool, uint32_t type, int width, int height) {
    const RenderFrame frame = MakeRenderFrame(type, width, height);
    const KivVideoFormat format{.video_type = type, .width = uint32_t(width), .height = uint32_t(height)};
    KivPtr<IKivVideoSample> sample;
    EXPECT_EQ(pool.GetSample(&format, sample.Out(), true), ZEL_S_OK);
    uint8_t* data = nullptr;
    sample->GetDataPointer(&data);
    // The frame goes in as one block with no regard to strides, so MakeRenderFrame has to lay out
    // its planes just as the pool's samples do.
    std::memcpy(data, frame.data.data(), frame.data.size());
    return sample;
}

class Renderers : public testing::TestWithParam<KivRendererMode> {
protected:
    Renderers() {
        KivTesting::KeepLog(-1);
        const bool is_direct3d11 = GetParam() == KIV_RENDERER_DIRECT3D11;
        // Only the Direct3D 11 run gets an adapter called NVIDIA; the GDI and automatic runs get
        // another one.
        KivTesting::SetMonitors({{}}, {is_direct3d11 ? "NVIDIA" : "another"});
    }
    ~Renderers() override {
        // The test's body is over by now and its window is gone. What was still posted is handled
        // first, so that objects released by a message aren't counted.
        KivTesting::PumpMessages();
        EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u);
    }

    KivPtr<IKivVideoSample> MakeSample(uint32_t type, int width, int height) {
        return kivtest::MakeSample(*m_pool, type, width, height);
    }

    // Declared before the pool, so that the pool is released while the scope still stands.
    const KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

// Whatever draws, and whatever was asked for before.
TEST_P(Renderers, PlacePicturesAsAsked) {
    Window window;
    window.GetProfile()->SetRendererMode(GetParam());
    // A fixed seed gives the same steps in each run and each mode, so the step number in a failure
    // message is enough to find it again.
    std::mt19937 random(5);
    // The model of what the window should show. A step changes one part of it, and the rest stays
    // as earlier steps left it.
    RenderCase scene{96, 64, Window::kWidth, Window::kHeight};
    constexpr std::pair<int, int> kFrames[] = {{96, 64}, {160, 96}, {64, 96}, {320, 160}};
    for (int i = 0; i < 40; ++i) {
        const uint32_t what = random() % 3;
        if (what == 0) {
            // Widths run from 100 to 249 and heights from 60 to 159, so both wide and nearly
            // square windows occur.
            scene.window_width = 100 + int(random() % 150);
            scene.window_height = 60 + int(random() % 100);
            window.Resize(scene.window_width, scene.window_height);
        }
        if (what == 1) {
            scene.mode = RenderMode(random() % 4);
            window.renderer->SetAspectRatioMode(uint32_t(scene.mode));
        }
        // Width and height are taken as a pair, since the scene needs both of the same picture.
        if (what == 2) std::tie(scene.frame_width, scene.frame_height) = kFrames[random() % 4];
        const uint32_t type = random() % 2 == 0 ? zel::ZelI420 : zel::ZelBGRA32;
        window.renderer->DeliverImage(MakeSample(type, scene.frame_width, scene.frame_height).Get());
        // An extra drawing of the same picture mustn't change what is seen.
        if (random() % 2 == 0) window.renderer->Redraw();
        // Stops at the first difference, as later steps build on the same window and would only
        // repeat it.
        ASSERT_TRUE(window.Shows(scene)) << "step " << i << ", mode " << int(scene.mode);
    }
    uint32_t mode = 0;
    window.GetProfile()->GetRendererMode(&mode);
    // In the automatic run this has to be KIV_RENDERER_AUTOMATIC still: the host gets back what it
    // asked for.
    EXPECT_EQ(mode, GetParam());
}

// A shared screen may be at rest for long.
TEST_P(Renderers, RestoredWindowsShowWhatCameMeanwhile) {
    Window window;
    window.GetProfile()->SetRendererMode(GetParam());
    const auto deliver = [&](int width, int height) {
        window.renderer->DeliverImage(MakeSample(zel::ZelI420, width, height).Get());
    };
    deliver(96, 160);
    window.Resize(0, 0);
    // This picture comes while the window has no area, and nothing is delivered after the window
    // is restored. The upright 96 by 160 picture from before would be told apart from this one by
    // its shape.
    deliver(160, 96);
    window.Resize(Window::kWidth, Window::kHeight);
    EXPECT_TRUE(window.Shows({160, 96, Window::kWidth, Window::kHeight}));
}

// In the middle of a reset, too.
TEST_P(Renderers, HostsMayDoAnythingWhenTheirWindowIsTold) {
    const std::function<void(Window&)> kActs[] = {
        [](Window& window) { window.renderer.Reset(); },
        [](Window& window) { window.Destroy(); },
        [](Window& window) { window.renderer->ClearStream(); },
        [](Window& window) { window.GetProfile()->OnDisplayChange(); },
        [](Window& window) { window.GetProfile()->SetRendererMode(KIV_RENDERER_GDI); },
        [this](Window& window) { window.renderer->DeliverImage(MakeSample(zel::ZelI420, 64, 48).Get()); },
    };
    const KivPtr<IKivVideoSample> sample = MakeSample(zel::ZelI420, 160, 96);
    for (const auto& act : kActs) {
        for (int when = 1; when < 3; ++when) {
            SCOPED_TRACE(testing::Message() << "act " << &act - kActs << " at message " << when);
            // Counted before the act runs, so an act that causes another WM_SIZE isn't started
            // again from inside itself: with when at 1, the nested message makes told 2.
            int told = 0;
            Window* host = nullptr;
            Window window([&] {
                if (++told == when) act(*host);
            });
            // The listener needs the window, which exists only once its constructor is done. No
            // act can run before this, as the sizes change only further down.
            host = &window;
            window.GetProfile()->SetRendererMode(GetParam());
            const auto deliver = [&] {
                // Holds a reference of its own, because the listener may reset window.renderer
                // while DeliverImage is still running.
                if (const KivPtr<IKivVideoRenderer> renderer = window.renderer)
                    renderer->DeliverImage(sample.Get());
            };
            for (int i = 0; i < 2; ++i) {
                deliver();
                // The same picture from a thread other than the window's. It is joined at once, so
                // the two never deliver together, and pumping then handles what was posted to the
                // window's thread.
                std::thread(deliver).join();
                KivTesting::PumpMessages();
                // The first round asks for the size the window has already, the second for 199
                // pixels. The call after the loop goes back to 200.
                window.Resize(Window::kWidth - i, Window::kHeight);
            }
            window.Resize(Window::kWidth, Window::kHeight);
            // Replaces the 64 by 48 picture of the last act and what ClearStream took away, so one
            // expectation serves all acts that leave something to look at.
            deliver();
            if (window.renderer && window.Exists()) {
                EXPECT_TRUE(window.Shows({160, 96, Window::kWidth, Window::kHeight}));
            }
        }
    }
}

// Into their own device context, by GDI+ and Direct2D.
TEST(WindowLess, HostsPaintPicturesOfAllTypes) {
    const KivTestScope scope;
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    // Only lends its device context here; its own renderer gets no picture.
    const Window window;
    const HDC dc = GetDC(window.Get());
    KivPtr<IKivVideoRenderer> renderer;
    ASSERT_EQ(TorvaKivCreateWindowLessVideoRenderer(renderer.Out()), ZEL_S_OK);
    // One renderer serves both modes and all types, so each change of them happens to a renderer
    // in use.
    for (const uint32_t mode : {KIV_RENDERER_GDI, KIV_RENDERER_DIRECT2D}) {
        KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->SetRendererMode(mode);
        for (const uint32_t type : {zel::ZelI420, zel::ZelYV12, zel::ZelNV12, zel::ZelYUY2, zel::ZelBGR24,
                                    zel::ZelBGR24Flip, zel::ZelBGRA32, zel::ZelBGRA32Flip}) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << " type " << type);
            renderer->DeliverImage(MakeSample(*pool, type, 160, 96).Get());
            const KivRenderRect whole{0, 0, Window::kWidth, Window::kHeight};
            EXPECT_EQ(KivQuery<IKivVideoRenderWindowLess>(renderer.Get())->Draw(dc, &whole), ZEL_S_OK);
            EXPECT_TRUE(window.Shows({160, 96, Window::kWidth, Window::kHeight}));
            uint32_t used = 0;
            KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->GetRendererMode(&used);
            // Asked after drawing, so a renderer that had quietly turned to another mode for some
            // type would show.
            EXPECT_EQ(used, mode);
        }
    }
    ReleaseDC(window.Get(), dc);
}

// Three modes for three tests make nine runs.
INSTANTIATE_TEST_SUITE_P(Levels, Renderers,
                         testing::Values(KIV_RENDERER_GDI, KIV_RENDERER_AUTOMATIC, KIV_RENDERER_DIRECT3D11));

}  // namespace
}  // namespace kivtest
