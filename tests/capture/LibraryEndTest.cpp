#include <future>
#include <thread>

#include "CameraHost.h"
#include "KivClient.h"
#include "KoThread.h"
#include "LoadedLibrary.h"
#include "ScreenHost.h"

namespace kivtest {
namespace {

// The engine of a host that loads it itself, and may unload it after its end. What keeps it loaded does so for
// good, so each suite has one test.
class HostedEngine {
public:
    HostedEngine() { Start(); }

    void Start() { EXPECT_EQ(m_init(1), ZEL_S_OK); }
    void End() { EXPECT_EQ(m_uninit(), ZEL_S_OK); }
    // Returns whether it is still there.
    bool Unload() {
        End();
        FreeLibrary(m_library);
        return IsLibraryLoaded("libkivclient.so");
    }
    template <class Function>
    Function* Find(const char* name) const {
        return reinterpret_cast<Function*>(GetProcAddress(m_library, name));
    }

private:
    const KivTestScope m_scope;
    const HMODULE m_library = LoadLibraryW(u"libkivclient.so");
    decltype(TorvaKivInit)* const m_init = Find<decltype(TorvaKivInit)>("TorvaKivInit");
    decltype(TorvaKivUninit)* const m_uninit = Find<decltype(TorvaKivUninit)>("TorvaKivUninit");
};

TEST(LibraryEndTest, ASlowDriverKeepsTheLibrary) {
    HostedEngine engine;
    const std::string camera = KivTesting::Camera{}.instance;
    {
        KivPtr<torva::IKivEnumVideoCapDevice> cameras;
        const auto list =
            engine.Find<decltype(TorvaKivCreateEnumVideoCapDevice)>("TorvaKivCreateEnumVideoCapDevice");
        ASSERT_EQ(list(0, cameras.Out()), ZEL_S_OK);
        Device device;
        ASSERT_EQ(cameras->Next(device.Out()), ZEL_S_OK);
        KivTesting::HangCamera(camera, true);
        torva::KivCameraCapability format;
        EXPECT_EQ(device->GetCapCapabilities(0, &format), ZEL_E_VIDEO_CAMERA_QUERY);
    }
    ASSERT_TRUE(engine.Unload());

    // The engine's next end waits for the camera: the leak checker would report one that is still closing.
    KivTesting::HangCamera(camera, false);
    engine.Start();
    engine.End();
}

// Another thread has let go of the notifier, and the window's hasn't looked for messages since.
TEST(NotifierEndTest, AWindowThatIsToCloseKeepsTheLibrary) {
    HostedEngine engine;
    struct : torva::IKivVideoCapDevicesNotifierSink {
        void OnCameraNotify(const char*, uint32_t, uint32_t) override {}
    } sink;
    KivPtr<torva::IPnUnknown> notifier;
    const auto make =
        engine.Find<decltype(TorvaKivCreateVideoCapDevicesNotifier)>("TorvaKivCreateVideoCapDevicesNotifier");
    ASSERT_EQ(make(0, &sink, notifier.Out()), ZEL_S_OK);
    std::thread([&] { notifier.Reset(); }).join();
    ASSERT_TRUE(engine.Unload());
    KivTesting::PumpMessages();
}

// Also where the host has put its window's own procedure back.
TEST(UnloadingTest, AHostThatHasLetGoOfItsRendererUnloadsTheLibrary) {
    HostedEngine engine;
    const HostWindow window(10, 10);
    const LONG_PTR own = GetWindowLongPtrW(window.Get(), GWLP_WNDPROC);
    KivPtr<torva::IKivVideoRenderer> renderer;
    const auto make = engine.Find<decltype(TorvaKivCreateVideoRenderer)>("TorvaKivCreateVideoRenderer");
    ASSERT_EQ(make(window.Get(), renderer.Out()), ZEL_S_OK);
    SetWindowLongPtrW(window.Get(), GWLP_WNDPROC, own);
    renderer.Reset();
    EXPECT_FALSE(engine.Unload());
}

// Nobody waits for a thread that is busy with the host's work, unless a camera has just ended there.
TEST(BusyThreadTest, AHostThatHasEndedItsCamerasUnloadsTheLibrary) {
    HostedEngine engine;
    KivPtr<torva::IKivEnumVideoCapDevice> cameras;
    const auto list =
        engine.Find<decltype(TorvaKivCreateEnumVideoCapDevice)>("TorvaKivCreateEnumVideoCapDevice");
    ASSERT_EQ(list(0, cameras.Out()), ZEL_S_OK);
    for (Device device; cameras->Next(device.Out()) == ZEL_S_OK;) device.Reset();
    cameras.Reset();
    std::this_thread::sleep_for(std::chrono::milliseconds(1300));
    std::promise<void> done;
    KoPostInvoke(GetThread(0), [end = done.get_future().share()] { end.wait(); });
    EXPECT_FALSE(engine.Unload());
    done.set_value();
}

WNDPROC g_below = nullptr;

// Somebody has put a procedure in front of the renderer's, and goes on calling that one.
TEST(RendererEndTest, AWindowThatOthersWatchKeepsTheLibrary) {
    HostedEngine engine;
    const HostWindow window(10, 10);
    KivPtr<torva::IKivVideoRenderer> renderer;
    const auto make = engine.Find<decltype(TorvaKivCreateVideoRenderer)>("TorvaKivCreateVideoRenderer");
    ASSERT_EQ(make(window.Get(), renderer.Out()), ZEL_S_OK);
    const WNDPROC in_front = [](HWND told, UINT message, WPARAM wparam, LPARAM lparam) {
        return CallWindowProcW(g_below, told, message, wparam, lparam);
    };
    g_below = reinterpret_cast<WNDPROC>(
        SetWindowLongPtrW(window.Get(), GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(in_front)));
    renderer.Reset();
    ASSERT_TRUE(engine.Unload());
}

}  // namespace
}  // namespace kivtest
