/*
 * Tests that a Direct3D 9 renderer keeps the right picture in its window while devices are lost,
 * monitors change and several threads call at once. Each Window owns a window, its renderer and
 * the scene that should be seen; the fixture holds the window class, the host's lock, the sample
 * pool and the longest time that a measured call took. Pictures go through DeliverImage, new sizes
 * through Move and Procedure, and ShowsScene compares the window with the scene. At the end the
 * fixture's destructor looks for leftover drawing objects and for calls that were stuck.
 */
#include <barrier>
#include <chrono>
#include <functional>
#include <mutex>
#include <random>
#include <thread>

#include "MakeAllocator.h"
#include "ScreenHost.h"

namespace kivtest {
namespace {

// The first has its top bit clear, so as an HRESULT it passes for a success; the other two are
// failures. Code that looks at FAILED alone would miss it.
constexpr uint32_t kModeChanged = 0x08760877, kLost = 0x88760868, kHung = 0x88760874;

// A host with one lock for all its windows, which it holds while it calls, and takes when one is told of its
// size: also while a device is reset.
class Direct3D9Host : public testing::Test {
protected:
    // On the thread that makes it.
    class Window {
    public:
        explicit Window(Direct3D9Host& host) : m_host(host) {
            m_handle = CreateWindowExW(0, kClass, u"", 0, 0, 0, scene.window_width, scene.window_height,
                                       nullptr, nullptr, nullptr, nullptr);
            SetWindowLongPtrW(m_handle, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
            EXPECT_EQ(TorvaKivCreateVideoRenderer(m_handle, renderer.Out()), ZEL_S_OK);
            renderer->SetAspectRatioMode(KIV_ASPECT_FIT);
            HostPictures().AddTo(*renderer, scene.overlays);
        }
        ~Window() {
            // The renderer goes first, while its window still exists, and what DestroyWindow sends
            // then finds none in Procedure. DestroyWindow works only on the thread that made the
            // window, so a Window has to end where it began.
            renderer.Reset();
            DestroyWindow(m_handle);
            KivTesting::PumpMessages();
        }

        void Move(int left, int width, int height) {
            scene.window_width = width;
            scene.window_height = height;
            // A new size sends WM_SIZE on this thread before MoveWindow returns, so Procedure
            // takes the host's lock within Move, and waits there while the painter holds it.
            MoveWindow(m_handle, left, 0, width, height, TRUE);
        }
        // After the messages that wait for it, and by the drawer that it is meant for.
        testing::AssertionResult ShowsScene(uint32_t mode = KIV_RENDERER_AUTOMATIC) const {
            KivTesting::PumpMessages();
            uint32_t drawn_by = 0;
            KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->GetRendererMode(&drawn_by);
            if (drawn_by != mode) return testing::AssertionFailure() << "drawn in mode " << drawn_by;
            int32_t width = 0, height = 0;
            return kivtest::ShowsScene(KivTesting::TakeWindowPicture(m_handle, &width, &height), scene, 3, 2.6);
        }

        KivPtr<IKivVideoRenderer> renderer;
        RenderCase scene{.frame_width = 96,
                         .frame_height = 64,
                         .window_width = 64,
                         .window_height = 48,
                         .mode = RenderMode::kFit,
                         .overlays = {{22, 4, 2, 20, true, true, false, false, 0xFF8000}}};

    private:
        friend class Direct3D9Host;

        Direct3D9Host& m_host;
        HWND m_handle;
    };

    Direct3D9Host() {
        WNDCLASSW description{};
        description.lpfnWndProc = Procedure;
        description.lpszClassName = kClass;
        RegisterClassW(&description);
    }
    ~Direct3D9Host() override {
        UnregisterClassW(kClass, nullptr);
        EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u);
        // Who waits for each other waits as long, others less on any machine.
        EXPECT_LT(m_longest, std::chrono::milliseconds(1200));
    }

    KivPtr<IKivVideoSample> MakePicture(uint32_t type, int width = 96, int height = 64) const {
        return MakeSample(*m_pool, MakeRenderFrame(type, width, height));
    }

    void Measure(const std::function<void()>& call) {
        const auto begin = std::chrono::steady_clock::now();
        call();
        // The time is taken before the lock, so that waiting for another measurement doesn't
        // count. The call itself runs outside it, so that measured threads don't hold each other
        // up.
        const auto took = std::chrono::steady_clock::now() - begin;
        const std::lock_guard lock(m_longest_lock);
        m_longest = std::max(m_longest, took);
    }

    // Recursive, because a WM_SIZE that is sent while OnWindowPositionChange runs comes back into
    // Procedure on the same thread.
    std::recursive_mutex m_lock;  // the host's

private:
    static constexpr LPCWSTR kClass = u"direct3d9 host";

    static LRESULT Procedure(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
        const auto* const window = reinterpret_cast<Window*>(GetWindowLongPtrW(handle, GWLP_USERDATA));
        if (window && window->renderer && message == WM_SIZE) {
            const std::lock_guard lock(window->m_host.m_lock);
            KivQuery<IKivVideoRendererWinProfile>(window->renderer.Get())->OnWindowPositionChange();
        }
        return DefWindowProcW(handle, message, wparam, lparam);
    }

    const KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    std::mutex m_longest_lock;  // guards the longest time that anybody had to wait
    std::chrono::steady_clock::duration m_longest{};
};

// Two windows on threads of their own, resized and moved to and fro while pictures arrive and the host
// repaints. Any call may find that the device is gone, also when no other picture comes.
TEST_F(Direct3D9Host, ThePictureIsBackWhateverBecomesOfTheDevices) {
    constexpr uint32_t kTypes[] = {zel::ZelI420, zel::ZelNV12, zel::ZelYUY2, zel::ZelBGR24, zel::ZelBGRA32};
    const std::vector<const char*> kCalls[] = {
        {"IDirect3DDevice9Ex::PresentEx", "IDirect3DDevice9Ex::CheckDeviceState", "IDirect3DDevice9Ex::ResetEx",
         "IDirect3DDevice9::GetBackBuffer", "IDirect3DDevice9::CreateRenderTarget"},
        {"IDirect3DDevice9::Present", "IDirect3DDevice9::TestCooperativeLevel",
         "IDirect3DDevice9::GetBackBuffer", "IDirect3DDevice9::CreateOffscreenPlainSurface"}};
    KivTesting::SetMonitors({{0, 0, 800, 600, 0}, {800, 0, 800, 600, 1}}, {"First card", "Second card"});
    for (const auto& calls : kCalls) {
        const bool is_extended = &calls == kCalls;
        // The first list is for the extended interface. In the second turn the lookup of
        // Direct3DCreate9Ex fails twice, for two windows, which leaves the plain interface with
        // its own calls.
        if (!is_extended) KivTesting::FailNext("GetProcAddress Direct3DCreate9Ex", ERROR_PROC_NOT_FOUND, 2);
        // One number picks both: with five calls, 13 gives call 13 % 5 = 3, GetBackBuffer, and
        // result 13 / 8 % 3 = 1, kHung. The fault is tied to a call's name and not to a window, so
        // either window may run into it.
        const auto lose = [&](uint32_t choice) {
            const uint32_t results[] = {kLost, kHung, is_extended ? kModeChanged : kLost};
            KivTesting::FailNext(calls[choice % calls.size()], results[choice / 8 % std::size(results)]);
        };
        constexpr int kRounds = 12;
        Window* windows[2]{};
        // Four take part: two windows, the painter and the test's own thread. Each waits once when
        // the windows exist and three times a round: after the turmoil, after the last picture and
        // after the checks. A wait left out, or an ASSERT that returns early from one of these
        // lambdas, would leave the others waiting for ever.
        std::barrier together(4);
        const auto run_window = [&](size_t number) {
            std::minstd_rand random(static_cast<uint32_t>(number) + 1);
            const auto choose = [&](int count) { return static_cast<int>(random() / 64) % count; };
            Window window(*this);
            windows[number] = &window;
            together.arrive_and_wait();
            // One move in four goes to x = 900, on the second monitor, which begins at 800. Sizes
            // run from 50 to 109 by 40 to 89.
            const auto move = [&] { window.Move(choose(4) == 0 ? 900 : 0, 50 + choose(60), 40 + choose(50)); };
            for (int round = 0; round < kRounds; ++round) {
                for (int i = 0; i < 10; ++i) {
                    Measure(move);
                    Measure([] { KivTesting::PumpMessages(); });
                }
                together.arrive_and_wait();
                together.arrive_and_wait();  // the last picture has come
                EXPECT_TRUE(window.ShowsScene()) << "round " << round;
                for (int i = 0; i < 3; ++i) {
                    // Nobody delivers or repaints now, so the picture has to come back from what
                    // the renderer still has, on the messages of the move alone.
                    lose(random() / 64);
                    move();
                    EXPECT_TRUE(window.ShowsScene()) << "round " << round << ", in another size";
                }
                together.arrive_and_wait();
            }
        };
        std::thread first([&] { run_window(0); }), second([&] { run_window(1); });
        std::thread painter([&] {
            together.arrive_and_wait();
            for (int round = 0; round < kRounds; ++round) {
                for (int i = 0; i < 10; ++i) {
                    Measure([&] {
                        const std::lock_guard lock(m_lock);
                        for (const Window* window : windows) window->renderer->Redraw();
                    });
                }
                for (int i = 0; i < 3; ++i) together.arrive_and_wait();
            }
        });
        std::minstd_rand random(3);
        const auto deliver = [&](int width, int height) {
            const auto picture = MakePicture(kTypes[random() / 64 % std::size(kTypes)], width, height);
            for (const Window* window : windows) {
                if (random() / 64 % 4 == 0) lose(random() / 64);
                Measure([&] { EXPECT_EQ(window->renderer->DeliverImage(picture.Get()), ZEL_S_OK); });
            }
        };
        together.arrive_and_wait();
        for (int round = 0; round < kRounds; ++round) {
            KivTesting::SwitchDrawing(false);  // which takes most of the time
            for (int i = 0; i < 20; ++i) deliver(i % 3 == 0 ? 64 : 96, 64);
            together.arrive_and_wait();
            KivTesting::SwitchDrawing(true);
            const int width = round % 2 == 0 ? 48 : 96;
            // The window threads are waiting at the barrier, so their scenes can be changed
            // without a lock.
            for (Window* window : windows) window->scene.frame_width = width;
            deliver(width, 64);
            together.arrive_and_wait();
            together.arrive_and_wait();
        }
        first.join();
        second.join();
        painter.join();
    }
}

// One that can't make a device, or loses each, isn't asked for ever.
TEST_F(Direct3D9Host, ACardThatFailsIsLeft) {
    for (const char* call : {"IDirect3D9Ex::CreateDeviceEx", "IDirect3DDevice9Ex::PresentEx"}) {
        Window window(*this);
        KivTesting::FailNext(call, kHung, 1000);
        // The join keeps this thread from its messages, so DeliverImage has to return without the
        // window's help.
        std::thread([&] { window.renderer->DeliverImage(MakePicture(zel::ZelI420).Get()); }).join();
        EXPECT_TRUE(window.ShowsScene(KIV_RENDERER_GDI)) << call;
        KivTesting::FailNext(call, 0, 0);
    }
}

// d3d9.dll goes with the last of them, and comes again.
TEST_F(Direct3D9Host, WindowsComeAndGo) {
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 2; ++thread) {
        threads.emplace_back([&] {
            for (int i = 0; i < 50; ++i) {
                // 100 windows in all, on two threads, so that one may let go of the last renderer
                // while the other makes a new one.
                const Window window(*this);
                EXPECT_EQ(window.renderer->DeliverImage(MakePicture(zel::ZelI420).Get()), ZEL_S_OK);
                EXPECT_TRUE(window.ShowsScene());
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace kivtest
