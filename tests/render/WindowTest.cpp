#include <atomic>
#include <thread>

#include "RenderHost.h"

namespace kivtest {
namespace {

constexpr UINT kNote = WM_APP + 1;

class QuietDrawer : public CDraw2<int> {
public:
    bool Init(HWND, IDrawHelper*) override { return true; }
    void UnInit() override {}
    int32_t Draw(const uint8_t*, const BITMAPINFOHEADER*, HDC, const RECT*, const RECT*) override {
        return KIV_DRAWN;
    }
    bool DrawBkgnd(HDC, const RECT*) override { return true; }
    void ReleaseFrameResources() override {}
};

class Window : public RenderTest {
protected:
    Window() {
        GetDrawerFactories().make = [](DrawerKind, HWND, IDrawHelper*) {
            return std::make_unique<QuietDrawer>();
        };
    }
};

TEST_F(Window, GetsItsOwnProcedureBackWithTheLastRenderer) {
    for (const bool in_order : {true, false}) {
        for (const bool elsewhere : {true, false}) {
            std::string told;
            const HostWindow window(10, 10, [&](UINT message, WPARAM what) {
                if (message == kNote) told += std::to_string(what);
            });
            KivPtr<IKivVideoRenderer> renderers[] = {MakeRenderer(window.Get()), MakeRenderer(window.Get())};
            EXPECT_FALSE(window.HasOwnProcedure());
            SendMessageW(window.Get(), kNote, 1, 0);
            const auto release = [&](size_t index) {
                if (elsewhere) {
                    std::thread([&] { renderers[index].Reset(); }).join();
                } else {
                    renderers[index].Reset();
                }
            };
            release(in_order ? 0 : 1);
            EXPECT_FALSE(window.HasOwnProcedure());
            SendMessageW(window.Get(), kNote, 2, 0);
            release(in_order ? 1 : 0);
            EXPECT_TRUE(window.HasOwnProcedure());
            SendMessageW(window.Get(), kNote, 3, 0);
            EXPECT_EQ(told, "123");
        }
    }
}

WNDPROC g_below = nullptr;
int g_above_calls = 0;
LRESULT Above(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    g_above_calls += message == kNote;
    return CallWindowProcW(g_below, window, message, wparam, lparam);
}

// Somebody else's procedure was put in front of the renderer's, and goes on calling that one for good.
TEST_F(Window, OthersInFrontKeepTheirPlace) {
    int told = 0;
    g_above_calls = 0;
    const HostWindow window(10, 10, [&](UINT message, WPARAM) { told += message == kNote; });
    KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window.Get());
    g_below = reinterpret_cast<WNDPROC>(
        SetWindowLongPtrW(window.Get(), GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(&Above)));
    renderer.Reset();
    SendMessageW(window.Get(), kNote, 0, 0);
    EXPECT_EQ(g_above_calls, 1);
    EXPECT_EQ(told, 1);
    renderer = MakeRenderer(window.Get());
    SendMessageW(window.Get(), kNote, 0, 0);
    EXPECT_EQ(told, 2);
    renderer.Reset();
    SetWindowLongPtrW(window.Get(), GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(g_below));
}

TEST_F(Window, MayGoBeforeItsRenderer) {
    auto window = std::make_unique<HostWindow>();
    const KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window->Get());
    window.reset();
    EXPECT_EQ(renderer->DeliverImage(MakeSample(*m_pool, MakeRenderFrame(zel::ZelI420, 32, 16)).Get()),
              ZEL_S_OK);
    EXPECT_EQ(KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->OnWindowPositionChange(), ZEL_S_OK);
}

// Renderers come and go on two threads while a third sends messages: each reaches the host once.
TEST_F(Window, NoMessageIsLostWhileRenderersComeAndGo) {
    constexpr int kMessages = 20'000;
    int told = 0;
    const HostWindow window(10, 10, [&](UINT message, WPARAM) { told += message == kNote; });
    KivTesting::KeepLog(-1);  // nobody is on the right thread
    std::atomic<bool> ends{false};
    const auto renew = [&] {
        while (!ends) MakeRenderer(window.Get());
    };
    std::thread one(renew), other(renew);
    std::atomic<bool> sent{false};
    std::thread sender([&] {
        for (int i = 0; i < kMessages; ++i)
            while (!PostMessageW(window.Get(), kNote, 0, 0)) std::this_thread::yield();
        sent = true;
    });
    while (!sent) KivTesting::PumpMessages();
    KivTesting::PumpMessages();
    sender.join();
    ends = true;
    one.join();
    other.join();
    EXPECT_EQ(told, kMessages);
    EXPECT_TRUE(window.HasOwnProcedure());
}

// A drawer whose device belongs to the window's thread.
class ThreadBoundDrawer final : public QuietDrawer {
public:
    struct State {
        IDrawHelper* helper = nullptr;
        bool has_device = false;
        int drawn = 0, skipped = 0, deleted = 0;
        DWORD thread = 0;  // that deleted it
    };
    ThreadBoundDrawer(State& state, IDrawHelper* helper) : m_state(state) { state.helper = helper; }
    ~ThreadBoundDrawer() override {
        ++m_state.deleted;
        m_state.thread = GetCurrentThreadId();
    }
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER*, HDC, const RECT*, const RECT*) override {
        if (!frame && m_state.drawn == 0) return KIV_DRAW_NEEDS_PICTURE;
        if (m_state.has_device) {
            ++m_state.drawn;
        } else {
            ++m_state.skipped;
            m_posted = m_state.helper->PostWindowThreadAction();
        }
        return KIV_DRAWN;
    }
    void WindowThreadAction() override { m_state.has_device = true; }
    bool NeedReleaseInWindowThread() override { return true; }

    static inline BOOL m_posted = FALSE;

private:
    State& m_state;
};

TEST_F(Window, WorkOfItsThreadIsAskedForOnceAndThePictureFollows) {
    KivTesting::SetTime(1'000'000'000);
    ThreadBoundDrawer::State state;
    GetDrawerFactories().make = [&](DrawerKind kind, HWND, IDrawHelper* helper) -> std::unique_ptr<CDraw> {
        if (kind == DrawerKind::kDirect3D9Ex) return std::make_unique<ThreadBoundDrawer>(state, helper);
        return std::make_unique<QuietDrawer>();
    };
    const HostWindow window;
    const KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window.Get());
    const auto profile = KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
    const KivPtr<IKivVideoSample> sample = MakeSample(*m_pool, MakeRenderFrame(zel::ZelI420, 32, 16));
    const auto deliver = [&] { std::thread([&] { renderer->DeliverImage(sample.Get()); }).join(); };
    const auto count_messages = [&] {
        int count = 0;
        MSG message;
        while (PeekMessageW(&message, window.Get(), 0, 0, PM_REMOVE)) ++count;  // and they are lost
        return count;
    };
    KivTesting::FailNext("PostMessageW", 8);
    deliver();
    EXPECT_FALSE(ThreadBoundDrawer::m_posted);
    EXPECT_EQ(count_messages(), 0);
    for (int i = 0; i < 10; ++i) deliver();
    EXPECT_TRUE(ThreadBoundDrawer::m_posted);
    EXPECT_EQ(count_messages(), 1);
    KivTesting::AdvanceTime(1'000'000);
    profile->UpdateOnlyViaReDraw(1);
    profile->UpdateOnlyViaReDraw(0);
    deliver();
    EXPECT_EQ(state.drawn, 0);
    KivTesting::PumpMessages();
    EXPECT_EQ(state.drawn, 1) << "no other picture follows";

    // Given back elsewhere, it waits for its own thread.
    std::thread([&] { profile->SetRendererMode(KIV_RENDERER_GDI); }).join();
    EXPECT_EQ(state.deleted, 0);
    KivTesting::PumpMessages();
    EXPECT_EQ(state.deleted, 1);
    EXPECT_EQ(state.thread, GetCurrentThreadId());
}

}  // namespace
}  // namespace kivtest
