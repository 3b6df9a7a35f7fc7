/*
 * Puts the device through lost, hung, occluded and reset states and checks that the right picture
 * returns. FollowTheDevice works on CD3D9Device alone, and the other tests go through the drawer.
 * Faults are queued for the calls that present, check or reset, the window is moved or resized,
 * and calls come from the window's thread and from others. Recovery is shared between the two: a
 * redraw finds that the device needs work, and pumping messages on the window's thread gets it
 * done, so the tests pump before they compare.
 */
#include <atomic>
#include <functional>
#include <random>
#include <thread>

#include "CD3D9Device.h"
#include "Direct3D9Renderer.h"

using namespace torva;

namespace kivtest {
namespace {

constexpr char kPresent[] = "IDirect3DDevice9Ex::PresentEx", kCheck[] = "IDirect3DDevice9Ex::CheckDeviceState",
               kReset[] = "IDirect3DDevice9Ex::ResetEx", kCreate[] = "IDirect3D9Ex::CreateDeviceEx";

void FailNext(const char* call, HRESULT result, uint32_t count = 1) {
    KivTesting::FailNext(call, static_cast<uint32_t>(result), count);
}

class Direct3D9States : public Direct3D9Renderer {
protected:
    // The second monitor begins at x 800, so a window placed at 900 lies on it.
    Direct3D9States() {
        KivTesting::SetMonitors({{0, 0, 800, 600, 0}, {800, 0, 800, 600, 1}}, {"First card", "Second card"});
    }

    // It waits until the call has ended, so the caller must not hold the renderer's lock when the
    // call needs it.
    static void OnThread(const std::function<void()>& call) { std::thread(call).join(); }

    // A host that repaints whenever its window gets another size, also while the device is reset.
    void OnMessage(UINT message) override {
        if (message != WM_SIZE) return;
        if (m_during_reset) {
            // The function is taken out before it runs, so it runs once. A size message that comes
            // while the drawer isn't busy is dropped and leaves it in place.
            if (m_drawer->IsBusy()) std::exchange(m_during_reset, nullptr)();
            return;
        }
        // The host's lock is taken first and the renderer's second, the same order as in the host
        // thread of NobodyWaitsForever. With the order reversed, two threads could wait for each
        // other.
        const std::lock_guard lock(m_host_lock);
        const Hold hold(*this);
        m_target = GetClient();
        EXPECT_TRUE(m_drawer->UpdateDrawTargetRectangle(&m_target));
        Redraw();
    }

    std::recursive_mutex m_host_lock;      // of the host's own
    std::function<void()> m_during_reset;  // in place of a repaint
};

// What the device says when it shows a picture, and what becomes of it.
TEST_F(Direct3D9States, FollowTheDevice) {
    const struct {
        HRESULT result;
        bool goes_on;
        uint32_t state;
        CD3D9Device::Obstacle obstacle;  // with the next picture
    } cases[] = {
        {S_OK, true, StateCode_Ready, CD3D9Device::Obstacle::kNone},
        {S_PRESENT_MODE_CHANGED, true, StateCode_NeedReset, CD3D9Device::Obstacle::kNotReady},
        {S_PRESENT_OCCLUDED, true, StateCode_Occluded, CD3D9Device::Obstacle::kOccluded},
        {D3DERR_DEVICELOST, true, StateCode_NeedRecreate, CD3D9Device::Obstacle::kNotReady},
        {D3DERR_DEVICEHUNG, true, StateCode_NeedRecreate, CD3D9Device::Obstacle::kNotReady},
        {D3DERR_DEVICEREMOVED, false, StateCode_Invalid, CD3D9Device::Obstacle::kBroken},
        {E_FAIL, false, StateCode_Ready, CD3D9Device::Obstacle::kNone},
    };
    const RECT client = GetClient();
    const auto monitor = MonitorFromWindow(m_window, MONITOR_DEFAULTTONEAREST);
    const RECT elsewhere{900, 0, 950, 50};
    const auto other = MonitorFromRect(&elsewhere, MONITOR_DEFAULTTONEAREST);
    for (const auto& expected : cases) {
        for (const bool by_present : {true, false}) {
            SCOPED_TRACE(testing::Message()
                         << std::hex << expected.result << (by_present ? " by presenting" : ""));
            CD3D9Device device(this);
            ASSERT_TRUE(device.Init(m_window, monitor));
            EXPECT_EQ(device.FindObstacle(monitor, 64, 48), CD3D9Device::Obstacle::kNotReady);
            EXPECT_EQ(device.GetState(), StateCode_Uncreated);
            device.Create(monitor, 64, 48);
            ASSERT_EQ(device.GetState(), StateCode_Ready);
            if (by_present) {
                FailNext(kPresent, expected.result);
                EXPECT_EQ(device.Present(&client, &client), expected.goes_on);
                EXPECT_EQ(device.GetState(), expected.state);
                // The obstacle is looked for twice below, so the device has to answer twice that
                // it is still occluded.
                if (expected.result == S_PRESENT_OCCLUDED) FailNext(kCheck, S_PRESENT_OCCLUDED, 2);
                for (int i = 0; i < 2; ++i) EXPECT_EQ(device.FindObstacle(monitor, 64, 48), expected.obstacle);
            } else if (expected.result != S_OK) {
                FailNext(kPresent, S_PRESENT_OCCLUDED);  // so that the device is asked
                EXPECT_TRUE(device.Present(&client, &client));
                FailNext(kCheck, expected.result);
                // A plain failure counts differently by where it comes from: from presenting it
                // leaves the device ready, from the check it is an obstacle for good.
                const auto obstacle =
                    expected.result == E_FAIL ? CD3D9Device::Obstacle::kBroken : expected.obstacle;
                EXPECT_EQ(device.FindObstacle(monitor, 64, 48), obstacle);
            }
            if (device.GetState() == StateCode_Invalid) continue;
            const bool resets = device.GetState() == StateCode_NeedReset;
            // Only a device in the state NeedReset can be reset. One that waits to be made again
            // goes through Create instead.
            EXPECT_EQ(device.Reset(64, 48), resets);
            if (device.IsWaiting()) device.Create(monitor, 64, 48);
            EXPECT_EQ(device.FindObstacle(monitor, 64, 48), CD3D9Device::Obstacle::kNone);
            // One pixel more in width is enough to need a reset. The other monitor then raises
            // that to a new device, although a reset was already due.
            EXPECT_EQ(device.FindObstacle(monitor, 65, 48), CD3D9Device::Obstacle::kNotReady);
            EXPECT_EQ(device.GetState(), StateCode_NeedReset);
            EXPECT_EQ(device.FindObstacle(other, 65, 48), CD3D9Device::Obstacle::kNotReady);
            EXPECT_EQ(device.GetState(), StateCode_NeedRecreate);
            device.Create(other, 65, 48);
            EXPECT_EQ(device.FindObstacle(other, 65, 48), CD3D9Device::Obstacle::kNone);
            // A count of 0 takes back what is left of a fault, so that it can't strike in the next
            // case.
            KivTesting::FailNext(kPresent, 0, 0);
            KivTesting::FailNext(kCheck, 0, 0);
        }
    }
}

// Only a device that can't be made any more costs the level.
TEST_F(Direct3D9States, ThePictureComesBack) {
    constexpr HRESULT kResults[] = {S_PRESENT_MODE_CHANGED, S_PRESENT_OCCLUDED, D3DERR_DEVICELOST,
                                    D3DERR_DEVICEHUNG};
    constexpr uint32_t kTypes[] = {zel::ZelI420, zel::ZelNV12, zel::ZelYUY2, zel::ZelBGR24};
    for (uint32_t seed = 0; seed < 60 && !HasFailure(); ++seed) {
        // This generator treats a seed of 0 as 1, so without the addition the first two runs would
        // be the same.
        std::minstd_rand random(seed + 1);
        // Each draw moves the generator on, so one more or one less changes all that follows under
        // the same seed.
        const auto choose = [&](size_t count) { return random() / 64 % count; };
        RenderCase scene{96, 64, 64, 48, RenderMode::kFit};
        scene.overlays = {{5, 5, 25, 20, false, false, false, false, 0xFF8000},
                          {22, 20, 2, 4, true, true, true, true, 0x00FF40}};
        std::string story = "seed " + std::to_string(seed);
        ASSERT_TRUE(MakeDrawer());
        Place(0, 0, 64, 48);
        SetUp(*m_drawer, scene);
        // The frame of the last seed would still be there. Without it the redraw shows only the
        // background, and no picture is compared until this run has delivered a frame.
        m_frame.reset();
        OnThread([&] { Redraw(); });
        for (int step = 0; step < 12; ++step) {
            const HRESULT result = kResults[choose(std::size(kResults))];
            const size_t action = choose(9);
            story += " " + std::to_string(action);
            const auto deliver = [&] {
                EXPECT_EQ(Deliver(kTypes[choose(std::size(kTypes))], scene.frame_width, scene.frame_height),
                          KIV_DRAWN);
            };
            switch (action) {
                case 0:
                    scene.window_width = 50 + static_cast<int>(choose(100));
                    scene.window_height = 40 + static_cast<int>(choose(80));
                    Place(choose(2) == 0 ? 0 : 900, 0, scene.window_width, scene.window_height);
                    break;
                case 1:
                    FailNext(kPresent, result);
                    break;
                case 2:
                    FailNext(kCheck, result);
                    break;
                case 3:
                    FailNext(kReset, D3DERR_DEVICELOST);
                    break;
                case 4:
                    deliver();
                    break;
                case 5:
                    scene.mirror = !scene.mirror;
                    scene.mode = choose(2) == 0 ? RenderMode::kFit : RenderMode::kFill;
                    SetUp(*m_drawer, scene);
                    break;
                case 6:
                    m_drawer->ReleaseFrameResources();
                    break;
                case 7:
                    KivTesting::PumpMessages();
                    break;
                default:
                    // The sizes are swapped only together with a delivery, so that the scene goes
                    // on describing the kept frame.
                    std::swap(scene.frame_width, scene.frame_height);
                    OnThread(deliver);
            }
            // About one step in three is checked, so faults and changes can pile up in between.
            if (!m_frame || choose(3) != 0) continue;
            for (const char* call : {kPresent, kCheck, kReset}) KivTesting::FailNext(call, 0, 0);
            // What this redraw has to leave to the window's thread is done by PumpMessages. After
            // that the picture must be right, whatever the steps before have done.
            OnThread([&] { EXPECT_EQ(Redraw(), KIV_DRAWN); });
            KivTesting::PumpMessages();
            EXPECT_EQ(Redraw(), KIV_DRAWN);
            EXPECT_TRUE(ShowsKeptFrame(scene)) << Tell(scene) << ": " << story;
        }
    }
}

// What comes while the device is reset must not touch it, and isn't forgotten.
TEST_F(Direct3D9States, CallsMayComeDuringAReset) {
    const RenderCase scene{64, 96, 90, 70};
    ASSERT_TRUE(MakeDrawer());
    EXPECT_EQ(Deliver(MakeGreyFrame(64, 96)), KIV_DRAWN);
    // The size message of Place finds no busy drawer and is dropped, so this waits for the next
    // Deliver, which resets the device to the new size. The other thread can deliver in the middle
    // of that only because Procedure has released the lock.
    m_during_reset = [&] { OnThread([&] { EXPECT_EQ(Deliver(zel::ZelBGR24, 64, 96), KIV_DRAWN); }); };
    Place(0, 0, 90, 70);
    EXPECT_EQ(Deliver(MakeGreyFrame(64, 96)), KIV_DRAWN);
    KivTesting::PumpMessages();
    EXPECT_TRUE(ShowsKeptFrame(scene)) << "the newer frame";

    const RECT source{0, 0, 64, 96};
    m_drawer->WindowThreadAction();  // a late one
    // Draw is called directly, since Redraw would hide the loss of the kept picture by handing
    // over the frame again.
    EXPECT_EQ(m_drawer->Draw(nullptr, nullptr, nullptr, &source, &m_target), KIV_DRAWN) << "the same device";
    const KivBitmap red = KivMakeBitmap(KivBitmapBits{1, 1, false, {0xFFFF0000}});
    const KivDrawPicture picture{.picture = {KivPictureReference::kBitmap, red.get()}, .x2 = 9, .y2 = 9};
    m_drawer->AddPicture(1, picture);
    m_drawer->AddPicture(2, picture);
    EXPECT_EQ(m_drawer->Draw(nullptr, nullptr, nullptr, &source, &m_target), KIV_DRAWN);
    // The pictures, the background and the frame's resources are all taken away during the reset.
    // So the next Draw has to ask for the frame, and the red squares must be gone afterwards.
    m_during_reset = [&] {
        m_drawer->AddPicture(1, {});
        m_drawer->RemovePicture(2);
        m_drawer->SetBkgnd({});
        m_drawer->ReleaseFrameResources();
    };
    Place(0, 0, 64, 48);
    EXPECT_EQ(m_drawer->Draw(nullptr, nullptr, nullptr, &source, &m_target), KIV_DRAW_NEEDS_PICTURE);
    EXPECT_EQ(Redraw(), KIV_DRAWN);
    EXPECT_TRUE(ShowsKeptFrame({64, 96, 64, 48}));
}

// The same card may convert less for another desktop.
TEST_F(Direct3D9States, TheDesktopMayChangeItsColors) {
    ASSERT_TRUE(MakeDrawer());
    KivTesting::KeepLog(2);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Deliver(zel::ZelI420, 96, 64), KIV_DRAWN);
    EXPECT_EQ(CountInLog("UpdateFourCCList(), display format="), 1) << "asked once for each device";
    // The card now has a 16 bit display and converts nothing. The drawer learns of it by the mode
    // change that presenting reports. I420 is then refused, which the kept frame shows by becoming
    // RGB.
    KivTesting::SetDirect3D9Cards({.display = D3DFMT_R5G6B5, .conversions = {}});
    FailNext(kPresent, S_PRESENT_MODE_CHANGED);
    EXPECT_EQ(Redraw(), KIV_DRAWN);
    EXPECT_EQ(Redraw(), KIV_DRAWN);
    KivTesting::PumpMessages();
    EXPECT_EQ(Redraw(), KIV_DRAWN);
    EXPECT_EQ(m_frame->type, zel::ZelBGR24Flip);
    EXPECT_TRUE(ShowsKeptFrame({96, 64, 64, 48}, 11));
}

// A producer, a host that repaints under a lock of its own, and a window that is resized without pause.
TEST_F(Direct3D9States, NobodyWaitsForever) {
    ASSERT_TRUE(MakeDrawer());
    RenderCase scene{96, 64, 64, 48};
    std::atomic<bool> ends{false};
    std::thread producer([&] {
        // The producer reads only the frame's size, which stays the same while the loop below
        // changes the window's.
        for (int i = 0; !ends; ++i)
            Deliver(i % 2 == 0 ? zel::ZelI420 : zel::ZelBGR24, scene.frame_width, scene.frame_height);
    });
    std::thread host([&] {
        while (!ends) {
            const std::lock_guard lock(m_host_lock);
            Redraw();
        }
    });
    for (int i = 0; i < 200; ++i) {
        // Widths lie between 40 and 99 and heights between 30 and 65. The position goes through 0,
        // 400 and 800, and the last is on the second monitor.
        scene.window_width = 40 + i * 7 % 60;
        scene.window_height = 30 + i * 5 % 40;
        if (i % 8 == 0) FailNext(kPresent, i % 16 == 0 ? D3DERR_DEVICELOST : S_PRESENT_MODE_CHANGED);
        // Place isn't used, as OnMessage sets the target itself while it holds both locks.
        MoveWindow(m_window, i % 3 * 400, 0, scene.window_width, scene.window_height, FALSE);
        KivTesting::PumpMessages();
    }
    ends = true;
    // No messages are handled until both threads have ended, so neither may wait for the window's
    // thread, or the test would hang here.
    producer.join();
    host.join();
    KivTesting::FailNext(kPresent, 0, 0);
    KivTesting::PumpMessages();
    EXPECT_EQ(Deliver(zel::ZelI420, scene.frame_width, scene.frame_height), KIV_DRAWN);
    EXPECT_TRUE(ShowsKeptFrame(scene));
}

}  // namespace
}  // namespace kivtest
