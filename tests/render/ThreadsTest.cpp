/*
 * Runs renderers from several threads, and from within their own calls, to find deadlocks, long
 * waits and drawers that are used while busy. ResettingDrawer makes its device only on the
 * window's thread and sends the window a message meanwhile; the host's listener answers by calling
 * the renderer again. Drawers counts what happened, Longest keeps the slowest call, and the tests
 * judge by these at the end. The host's lock is held across calls and taken in callbacks, so a
 * renderer that waits for another thread under a lock of its own can get stuck.
 */
#include <atomic>
#include <chrono>
#include <mutex>
#include <random>
#include <thread>

#include "CDelivererMgr.h"
#include "DrawGeometry.h"
#include "RenderHost.h"

namespace kivtest {
namespace {

constexpr UINT kDeviceReset = WM_APP + 1;
constexpr double kGateOpens = 1200;  // ms; who waits for each other waits as long, others less on any machine

// Shared by all drawers of a test, which run on several threads; hence atomics. A fault is noted
// here and checked at the end.
struct Drawers {
    std::atomic<int> alive{0}, drawn{0}, resets{0}, faults{0};
    std::atomic<int> shown{-1};  // the first byte of the last picture; goes with its drawer
    std::atomic<const void*> shown_by{nullptr};
    std::atomic<bool> fails{false};  // the next reset
};

// Has a device that fits the target, and makes it anew on the window's thread alone. The window is told of
// that.
class ResettingDrawer final : public CDraw2<int> {
public:
    ResettingDrawer(Drawers& drawers, HWND window, IDrawHelper* helper)
        : m_drawers(drawers), m_window(window), m_helper(helper) {
        ++m_drawers.alive;
    }
    ~ResettingDrawer() override {
        // Deleted in the middle of its own reset.
        if (m_busy) ++m_drawers.faults;
        --m_drawers.alive;
        // Only the drawer that showed the picture takes it away. One that goes later than its
        // successor's first picture must leave that alone.
        if (m_drawers.shown_by == this) m_drawers.shown = -1;
    }
    bool Init(HWND, IDrawHelper*) override { return true; }
    void UnInit() override {}
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC, const RECT*,
                 const RECT* target) override {
        if (!description) {
            if (m_picture < 0) return KIV_DRAW_NEEDS_PICTURE;
            // If the device doesn't fit yet, the action posted to the window's thread makes it fit
            // later, and this still counts as drawn.
            if (Fit(*target)) Show();
            return KIV_DRAWN;
        }
        // Forgotten before the reset, so that an old picture isn't repainted if this draw comes to
        // nothing.
        m_picture = -1;
        // The last byte of a picture with 12 bits a pixel and no gaps: 64x32 has 3072 bytes, so
        // this is 3071.
        const size_t last = static_cast<size_t>(description->biWidth * description->biHeight) * 3 / 2 - 1;
        // Copied before Fit, which lets the host run. If the host's calls changed the buffer under
        // this draw, the comparison below finds it.
        const uint8_t bytes[] = {frame[0], frame[last]};
        if (!Fit(*target)) return KIV_DRAWN;
        if (m_failed) return KIV_DRAW_FAILED;
        if (frame[0] != bytes[0] || frame[last] != bytes[1]) ++m_drawers.faults;
        ++m_drawers.drawn;
        m_picture = bytes[0];
        Show();
        return KIV_DRAWN;
    }
    bool DrawBkgnd(HDC, const RECT* target) override {
        Fit(*target);
        return true;
    }
    bool UpdateDrawTargetRectangle(const RECT* target) override {
        Fit(*target);
        return true;
    }
    // Catches up on the window's thread with the target that was wanted last on another one.
    void WindowThreadAction() override { Fit(m_wanted); }
    void ReleaseFrameResources() override {
        m_drawers.faults += m_busy;
        m_picture = -1;
    }
    bool NeedReleaseInWindowThread() override { return true; }
    bool IsBusy() const override { return m_busy; }

private:
    void Show() {
        m_drawers.shown = m_picture;
        m_drawers.shown_by = this;
    }
    // False: not yet.
    bool Fit(const RECT& target) {
        // Every way into a drawer that fits the device comes through here, so a call during a
        // reset is noticed.
        if (m_busy) ++m_drawers.faults;
        m_wanted = target;
        // The device starts out empty, so an empty target fits at once and needs neither window
        // nor helper.
        if (KivIsSameRect(m_device, target)) return true;
        if (GetWindowThreadProcessId(m_window, nullptr) != GetCurrentThreadId()) {
            m_helper->PostWindowThreadAction();
            return false;
        }
        ++m_drawers.resets;
        m_busy = true;
        // On the window's own thread this calls the window procedure directly. The listener
        // therefore runs before the next line, with this drawer busy and the renderer's call still
        // on the stack.
        SendMessageW(m_window, kDeviceReset, 0, 0);
        m_busy = false;
        // Set only now: until the reset is over, the device doesn't fit.
        m_device = target;
        m_failed = m_drawers.fails.exchange(false);
        return true;
    }

    Drawers& m_drawers;
    const HWND m_window;
    IDrawHelper* const m_helper;
    RECT m_wanted{}, m_device{};
    bool m_busy = false, m_failed = false;
    int m_picture = -1;
};

// The longest that any call took.
class Longest {
public:
    template <class Function>
    void Measure(Function function) {
        const auto begin = std::chrono::steady_clock::now();
        function();
        const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - begin;
        double longest = m_ms;
        // A failed exchange loads the current value, so the loop ends once another thread has
        // stored a longer time. With 5 stored and 7 and 9 arriving together, 9 remains in either
        // order.
        while (took.count() > longest && !m_ms.compare_exchange_weak(longest, took.count())) {
        }
    }
    double GetMs() const { return m_ms; }

private:
    std::atomic<double> m_ms{0};
};

// One host with one lock, which it holds while it calls and takes whenever it is called.
struct Host final : IKivRenderNotifySink {
    void OnRenderSizeChanged(int32_t, int32_t, int32_t width, int32_t, IKivVideoRenderer* renderer) override {
        // May be called while this thread already holds the lock, so the mutex has to be
        // recursive.
        const std::lock_guard guard(lock);
        uint32_t size[2];
        // Calls back into the renderer from its own notification, which must not block.
        renderer->GetRenderSize(&size[0], &size[1]);
        widest = std::max(widest, width);
    }
    std::recursive_mutex lock;
    int32_t widest = 0;
};

class Threads : public RenderTest {
protected:
    Threads() {
        KivTesting::KeepLog(-1);
        GetDrawerFactories().make = [this](DrawerKind kind, HWND window,
                                           IDrawHelper* helper) -> std::unique_ptr<CDraw> {
            // Two kinds can't be had, so the renderer has to go on to others.
            if (kind == DrawerKind::kDirect3D11 || kind == DrawerKind::kDirect3D7) return nullptr;
            return std::make_unique<ResettingDrawer>(m_drawers, window, helper);
        };
    }

    // The life of one window: resized, told, repainted.
    void RunWindow(uint32_t seed) {
        // Declared before the window, whose listener refers to it. It is null while the window is
        // made and destroyed, and the listener then does nothing.
        KivPtr<IKivVideoRenderer> renderer;
        const HostWindow window(100, 100, [&](UINT message, WPARAM) {
            const std::lock_guard guard(m_host.lock);
            if (!renderer) return;
            if (message == WM_SIZE)
                KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->OnWindowPositionChange();
            if (message == kDeviceReset) renderer->Redraw();
        });
        renderer = MakeRenderer(window.Get());
        renderer->SetRenderSink(&m_host);
        m_producer.AppendVideoDeliverer(renderer.Get());
        {
            const std::lock_guard guard(m_host.lock);
            m_shown.push_back(renderer);
        }
        std::mt19937 random(seed);
        // Both numbers are shared by the two windows, and the checks at the end rely on them. A
        // slow machine goes on past 1000 rounds, but not past a million.
        const auto saw_enough = [&] { return m_drawers.drawn >= 1000 && m_drawers.resets > 100; };
        for (int i = 0; i < 1000 || (!saw_enough() && i < 1'000'000); ++i) {
            m_longest.Measure([&] {
                // From 20 to 39, so the widest that the host may hear of is 39.
                const int width = 20 + static_cast<int>(random() % 20);
                // MoveWindow sends WM_SIZE before it returns, so the renderer is told sometimes
                // with the lock held outside and sometimes with the lock taken in the listener
                // only.
                if (random() % 4 == 0) {
                    const std::lock_guard guard(m_host.lock);
                    MoveWindow(window.Get(), 0, 0, width, 30, TRUE);
                } else {
                    MoveWindow(window.Get(), 0, 0, width, 30, TRUE);
                }
            });
            m_longest.Measure([&] {
                const std::lock_guard guard(m_host.lock);
                renderer->Redraw();
            });
            // Another one on the same window, for a short while.
            if (i % 8 == 0) {
                m_longest.Measure([&] {
                    // The producer may be delivering to the guest just when it is taken out and
                    // let go.
                    const KivPtr<IKivVideoRenderer> guest = MakeRenderer(window.Get());
                    m_producer.AppendVideoDeliverer(guest.Get());
                    std::this_thread::yield();
                    m_producer.RemoveVideoDeliverer(guest.Get());
                });
            }
            // Lets the actions run that drawers posted from other threads.
            m_longest.Measure([] { KivTesting::PumpMessages(); });
        }
        {
            const std::lock_guard guard(m_host.lock);
            // Taken from the list first, so the user's thread can't reach it any more; then from
            // the producer. The sink is cleared before the renderer goes, and that happens on the
            // window's own thread.
            std::erase(m_shown, renderer);
        }
        m_producer.RemoveVideoDeliverer(renderer.Get());
        renderer->SetRenderSink(nullptr);
        renderer.Reset();
    }

    Drawers m_drawers;
    Host m_host;
    std::vector<KivPtr<IKivVideoRenderer>> m_shown;  // guarded by the host's lock
    CDelivererMgr m_producer;
    Longest m_longest;
};

TEST_F(Threads, NobodyWaitsLongWhileTwoWindowsAreResized) {
    std::atomic<bool> ends{false};
    std::thread producer([&] {
        const RenderFrame frame = MakeRenderFrame(zel::ZelI420, 64, 32);
        const SampleLayout padded{.gap = 16};
        for (int i = 0; !ends; ++i) {
            // Turned every fifth time and padded every third: both at 0 and 15, padded alone at 3,
            // turned alone at 5.
            const KivPtr<IKivVideoSample> sample =
                MakeSample(*m_pool, frame, i % 5 == 0 ? 90 : 0, i % 3 == 0 ? padded : SampleLayout{});
            m_longest.Measure([&] { m_producer.DoDeliverImage(sample.Get()); });
        }
    });
    std::thread user([&] {
        for (uint32_t i = 0; !ends; ++i) {
            m_longest.Measure([&] {
                const std::lock_guard guard(m_host.lock);
                for (const auto& renderer : m_shown) {
                    const auto profile = KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
                    // GDI at 0, automatic at 16, GDI again at 32: drawers are replaced while
                    // others draw with them.
                    if (i % 16 == 0)
                        profile->SetRendererMode(i % 32 == 0 ? KIV_RENDERER_GDI : KIV_RENDERER_AUTOMATIC);
                    renderer->SetAspectRatioMode(i % 5);
                    // Colour and redraw happen under the renderer's lock as well, taken after the
                    // host's.
                    renderer->Lock();
                    renderer->SetBKColor(i);
                    renderer->Redraw();
                    renderer->UnLock();
                }
            });
            // Locks aren't fair: who takes one again at once may keep the others out for seconds.
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    });
    std::thread one([&] { RunWindow(1); }), other([&] { RunWindow(2); });
    one.join();
    other.join();
    // Not before both windows are done: they count drawn pictures, and without the producer they
    // would wait for them in vain.
    ends = true;
    producer.join();
    user.join();
    EXPECT_LT(m_longest.GetMs(), kGateOpens);
    EXPECT_EQ(m_drawers.faults, 0)
        << "drawers called or deleted while they were busy, or pictures that changed";
    EXPECT_EQ(m_drawers.alive, 0);
    EXPECT_GE(m_drawers.drawn, 1000);
    EXPECT_GT(m_drawers.resets, 100);
    EXPECT_EQ(m_host.widest, 39);
}

// Whatever the host does when its window is told of a reset: the newest picture shows at once, by the drawer
// that is left.
TEST_F(Threads, WhatCameDuringAResetShowsAfterIt) {
    const auto make = [&](uint8_t first_byte) {
        RenderFrame frame = MakeRenderFrame(zel::ZelI420, 64, 32);
        frame.data[0] = first_byte;
        return MakeSample(*m_pool, frame, 0, {.gap = 16});
    };
    const KivPtr<IKivVideoSample> old = make(10), next = make(20);
    KivPtr<IKivVideoRenderer> renderer;
    // Asked for anew each time, as every case has another renderer.
    const auto profile = [&] { return KivQuery<IKivVideoRendererWinProfile>(renderer.Get()); };
    // What the host does during the reset, and the first byte that must show afterwards: 20 if a
    // new picture came, 10 if the old one stays, -1 if the drawer is gone. The third case is found
    // by its position below.
    const struct {
        std::function<void()> act;
        int shown;
    } cases[] = {
        {[&] { renderer->DeliverImage(next.Get()); }, 20},
        {[&] { std::thread([&] { renderer->DeliverImage(next.Get()); }).join(); }, 20},
        {[&] { profile()->SetRendererMode(KIV_RENDERER_GDI); }, 10},
        {[&] { profile()->OnDisplayChange(); }, 10},
        {[&] { profile()->OnWindowPositionChange(); }, 10},
        {[&] { KivTesting::PumpMessages(); }, 10},
        {[&] { renderer->ClearStream(); }, 10},
        {[&] {
             profile()->OnDisplayChange();
             // The busy drawer takes this up when its reset returns and then fails to draw. As it
             // is being replaced, its failure must not lower the mode.
             m_drawers.fails = true;  // of the drawer that nobody wants any more
         },
         10},
        {[&] { renderer.Reset(); }, -1},
    };
    for (const bool only_redraw : {false, true}) {
        for (const auto& one : cases) {
            SCOPED_TRACE(testing::Message() << "case " << &one - cases << " only redraw " << only_redraw);
            bool acts = false;
            const HostWindow window(64, 32, [&](UINT message, WPARAM) {
                // Acts once only, since the act may itself bring another reset, of a new drawer.
                if (message == kDeviceReset && std::exchange(acts, false)) one.act();
            });
            renderer = MakeRenderer(window.Get());
            // Used for the calls below because the last case empties renderer in the middle of
            // one.
            IKivVideoRenderer* const given = renderer.Get();
            // On another thread the drawer can't reset and only posts an action. The reset itself
            // then happens in the first draw on this thread, with acts set.
            std::thread([&] { given->DeliverImage(old.Get()); }).join();  // asks for a device
            profile()->UpdateOnlyViaReDraw(only_redraw);
            acts = true;
            given->DeliverImage(old.Get());
            if (only_redraw) given->Redraw();
            // A picture that came during the reset waits for the host in this mode, so the cases
            // that expect 20 need one more redraw.
            if (only_redraw && renderer && one.shown != 10) renderer->Redraw();
            // Still true would mean that no reset took place and the case tested nothing.
            EXPECT_FALSE(acts);
            EXPECT_EQ(m_drawers.shown, one.shown);
            EXPECT_EQ(m_drawers.alive, renderer ? 1 : 0) << "without another message";
            uint32_t mode = KIV_RENDERER_AUTOMATIC;
            if (renderer) profile()->GetRendererMode(&mode);
            EXPECT_EQ(mode, &one == cases + 2 ? KIV_RENDERER_GDI : KIV_RENDERER_AUTOMATIC);
            renderer.Reset();
        }
    }
    EXPECT_EQ(m_drawers.faults, 0);
}

// Without a window the host paints under its lock, and takes it when a picture arrives. It lets go of the
// renderer in such a call.
TEST_F(Threads, AHostPaintsWhilePicturesArrive) {
    struct Painter final : IKivRenderWindowLessSink {
        void OnFrameArrived() override {
            const std::lock_guard guard(lock);
            // Lets go on the producer's thread, inside the renderer's own call. The count must
            // equal the deliveries below: with fewer of them the painting loop wouldn't end, with
            // more they would reach a renderer that is gone.
            if (++arrived == 1000) renderer.Reset();
        }
        std::recursive_mutex lock;
        int arrived = 0;
        KivPtr<IKivVideoRenderer> renderer;
    } host;
    GetDrawerFactories().make = [this](DrawerKind, HWND, IDrawHelper*) {
        // No window and no helper: the empty target below fits the empty device, so neither is
        // used.
        return std::make_unique<ResettingDrawer>(m_drawers, nullptr, nullptr);
    };
    ASSERT_EQ(CreateWindowLessVideoRenderer(host.renderer.Out()), ZEL_S_OK);
    KivQuery<IKivVideoRenderWindowLess>(host.renderer.Get())->SetSink(&host);
    IKivVideoRenderer* const given = host.renderer.Get();  // lives until it has told of the last picture
    std::thread producer([&] {
        const KivPtr<IKivVideoSample> sample = MakeSample(*m_pool, MakeRenderFrame(zel::ZelI420, 64, 32));
        for (int i = 0; i < 1000; ++i) m_longest.Measure([&] { given->DeliverImage(sample.Get()); });
    });
    const HDC dc = GetDC(nullptr);
    for (bool ends = false; !ends;) {
        m_longest.Measure([&] {
            const std::lock_guard guard(host.lock);
            const KivRenderRect none{};  // no device for it
            if (host.renderer) KivQuery<IKivVideoRenderWindowLess>(host.renderer.Get())->Draw(dc, &none);
            // Read under the lock, because the producer's thread empties it.
            ends = !host.renderer;
        });
        std::this_thread::yield();
    }
    producer.join();
    ReleaseDC(nullptr, dc);
    EXPECT_LT(m_longest.GetMs(), kGateOpens);
    // The drawer went with its renderer, though no window thread was there to release it on.
    EXPECT_EQ(m_drawers.alive, 0);
}

}  // namespace
}  // namespace kivtest
