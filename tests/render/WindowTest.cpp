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

struct SizeNote final : IKivRenderNotifySink {
    void OnRenderSizeChanged(int32_t left, int32_t top, int32_t width, int32_t height,
                             IKivVideoRenderer* renderer) override {
        uint32_t size[2]{};
        renderer->GetRenderSize(&size[0], &size[1]);
        told += std::to_string(width) + "x" + std::to_string(height) + " ";
        EXPECT_TRUE(left == 0 && top == 0 && int32_t(size[0]) == width && int32_t(size[1]) == height);
    }
    std::string told;
};

TEST_F(Window, TellsItsSizeToWhoeverListensNow) {
    const HostWindow window(10, 20);
    KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window.Get());
    auto holder = KivQuery<IKivRenderSinkHolder>(renderer.Get());
    const auto resize = [&](int width) {
        MoveWindow(window.Get(), 5, 5, width, 20, TRUE);
        KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->OnWindowPositionChange();
    };
    SizeNote first, next;
    renderer->SetRenderSink(&first);
    resize(30);
    renderer->SetRenderSink(&next);
    holder->RemoveRenderSink(&first);
    resize(0);
    holder->RemoveRenderSink(&next);
    holder.Reset();
    resize(50);
    EXPECT_EQ(first.told, "30x20 ");
    EXPECT_EQ(next.told, "0x20 ");

    struct Leaver final : IKivRenderNotifySink {
        void OnRenderSizeChanged(int32_t, int32_t, int32_t, int32_t, IKivVideoRenderer*) override {
            renderer->Reset();
        }
        KivPtr<IKivVideoRenderer>* renderer;
    } last;
    last.renderer = &renderer;
    renderer->SetRenderSink(&last);
    IKivVideoRendererWinProfile* const profile =
        KivQuery<IKivVideoRendererWinProfile>(renderer.Get()).Get();  // lives in this call
    EXPECT_EQ(profile->OnWindowPositionChange(), ZEL_S_OK);
    EXPECT_TRUE(window.HasOwnProcedure());
}

// The host's procedure may tell its window something even in the last message, and end the renderer there.
TEST_F(Window, ListensToItsLastMessageWhoeverEndsFirst) {
    for (const bool ends_renderer : {false, true}) {
        KivPtr<IKivVideoRenderer> renderer;
        HWND window = nullptr;
        int told = 0;
        auto host = std::make_unique<HostWindow>(10, 10, [&](UINT message, WPARAM) {
            told += message == kNote;
            if (message != WM_NCDESTROY) return;
            if (ends_renderer) renderer.Reset();
            SendMessageW(window, kNote, 0, 0);
        });
        window = host->Get();
        renderer = MakeRenderer(window);
        host.reset();
        EXPECT_EQ(told, 1);
    }
}

// A host that takes its window back, past all who stand in front of it, can have it drawn on again.
TEST_F(Window, IsListenedToAgainAfterTheHostTookItBack) {
    for (const bool has_renderer : {false, true}) {
        const HostWindow window;
        const LONG_PTR own = GetWindowLongPtrW(window.Get(), GWLP_WNDPROC);
        KivPtr<IKivVideoRenderer> first = MakeRenderer(window.Get());
        g_below = reinterpret_cast<WNDPROC>(
            SetWindowLongPtrW(window.Get(), GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(&Above)));
        if (!has_renderer) first.Reset();
        SetWindowLongPtrW(window.Get(), GWLP_WNDPROC, own);
        KivPtr<IKivVideoRenderer> second = MakeRenderer(window.Get());
        EXPECT_FALSE(window.HasOwnProcedure());
        second.Reset();
        first.Reset();
        EXPECT_TRUE(window.HasOwnProcedure());
    }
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
        bool fails = false;  // once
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
    void WindowThreadAction() override {
        if (std::exchange(m_state.fails, false)) throw std::bad_alloc();
        m_state.has_device = true;
    }
    bool NeedReleaseInWindowThread() override { return true; }

    static inline BOOL m_posted = FALSE;

private:
    State& m_state;
};

TEST_F(Window, WorkOfItsThreadIsAskedForOnceAndThePictureFollows) {
    KivTesting::SetTime(1'000'000'000);
    ThreadBoundDrawer::State state;
    bool has_direct3d11 = false;
    GetDrawerFactories().make = [&](DrawerKind kind, HWND, IDrawHelper* helper) -> std::unique_ptr<CDraw> {
        if (kind == DrawerKind::kDirect3D9Ex) return std::make_unique<ThreadBoundDrawer>(state, helper);
        if (kind == DrawerKind::kDirect3D11 && !has_direct3d11) return nullptr;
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
    state.fails = true;
    EXPECT_NO_THROW(KivTesting::PumpMessages()) << "out of the window's procedure";
    deliver();
    EXPECT_EQ(state.drawn, 0);
    KivTesting::PumpMessages();
    EXPECT_EQ(state.drawn, 1) << "no other picture follows";

    // Given back elsewhere, it waits for its own thread: by the host, and for a better one after half an hour.
    std::thread([&] { profile->SetRendererMode(KIV_RENDERER_GDI); }).join();
    EXPECT_EQ(state.deleted, 0);
    KivTesting::PumpMessages();
    EXPECT_EQ(state.deleted, 1);
    profile->SetRendererMode(KIV_RENDERER_DIRECT3D11);
    has_direct3d11 = true;
    KivTesting::AdvanceTime(uint64_t{30} * 60'000'000);
    deliver();
    EXPECT_EQ(state.deleted, 1);
    KivTesting::PumpMessages();
    EXPECT_EQ(state.deleted, 2);
    EXPECT_EQ(state.thread, GetCurrentThreadId());
}

}  // namespace
}  // namespace kivtest
