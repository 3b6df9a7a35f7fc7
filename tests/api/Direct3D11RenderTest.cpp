/*
 * Checks what a Direct3D 11 renderer leaves in a window against the scene it was given: in several
 * aspect modes, after a lost device, and with a picture that reaches past the window's monitor.
 * The fixture keeps a window, its renderer and a pool; a test sizes the window, delivers frames
 * and compares. At the end it also asks that the renderer still draws by Direct3D 11, so a test
 * can't pass by falling back to another mode, and that no drawing object is left.
 */
#include <cstring>
#include <thread>

#include "IKivVideoRenderer.h"
#include "IKivVideoSample.h"
#include "KivClient.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "MakeAllocator.h"
#include "RenderScene.h"

namespace kivtest {
namespace {

using namespace torva;

constexpr uint32_t kTypes[] = {zel::ZelI420,  zel::ZelYV12,      zel::ZelNV12,   zel::ZelYUY2,
                               zel::ZelBGR24, zel::ZelBGR24Flip, zel::ZelBGRA32, zel::ZelBGRA32Flip};
constexpr uint32_t kDeviceRemoved = 0x887A0005;

// A host whose window is drawn by Direct3D 11.
class Direct3D11Render : public testing::Test {
protected:
    Direct3D11Render() {
        WNDCLASSW description{};
        description.lpfnWndProc = DefWindowProcW;
        description.lpszClassName = u"direct3d11 host";
        RegisterClassW(&description);  // once for the program
        m_window = CreateWindowExW(0, description.lpszClassName, nullptr, 0, 0, 0, 64, 48, nullptr, nullptr,
                                   nullptr, nullptr);
        EXPECT_EQ(TorvaKivCreateVideoRenderer(m_window, m_renderer.Out()), ZEL_S_OK);
        m_profile = KivQuery<IKivVideoRendererWinProfile>(m_renderer.Get());
        EXPECT_EQ(m_profile->SetRendererMode(KIV_RENDERER_DIRECT3D11), ZEL_S_OK);
    }
    ~Direct3D11Render() override {
        uint32_t mode = 0;
        EXPECT_EQ(m_profile->GetRendererMode(&mode), ZEL_S_OK);
        EXPECT_EQ(mode, KIV_RENDERER_DIRECT3D11) << "it had to step down";
        // Released by hand while the window still exists, and because members would go only after
        // the body, too late for the count below.
        m_profile.Reset();
        m_renderer.Reset();
        DestroyWindow(m_window);
        KivTesting::PumpMessages();
        EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u);
    }

    void Resize(int width, int height) {
        // MoveWindow is told not to repaint, so the renderer learns of the new size by the call
        // after it.
        MoveWindow(m_window, 0, 0, width, height, FALSE);
        EXPECT_EQ(m_profile->OnWindowPositionChange(), ZEL_S_OK);
    }
    void Deliver(int width, int height, uint32_t type = zel::ZelI420) {
        const RenderFrame frame = MakeRenderFrame(type, width, height);
        const KivVideoFormat format{
            .video_type = type, .width = static_cast<uint32_t>(width), .height = static_cast<uint32_t>(height)};
        KivPtr<IKivVideoSample> sample;
        ASSERT_EQ(m_pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        uint8_t* data = nullptr;
        uint32_t length = 0;
        sample->GetDataPointer(&data);
        sample->GetDataLength(&length);
        ASSERT_EQ(length, frame.data.size());
        std::memcpy(data, frame.data.data(), length);
        ASSERT_EQ(m_renderer->DeliverImage(sample.Get()), ZEL_S_OK);
    }
    testing::AssertionResult Shows(const RenderCase& scene) const {
        int32_t width = 0, height = 0;
        // How many frame pixels fall on one in the window, at least 1: 160x96 in 80x150 gives 2 by
        // its width, hence a blur of 2.6, or 8.6 where the picture fills the window.
        const double shrunk = scene.mode == RenderMode::kNative
                                  ? 1
                                  : std::max({1.0, double(scene.frame_width) / scene.window_width,
                                              double(scene.frame_height) / scene.window_height});
        // The part that fills a window begins and ends at multiples of four pixels.
        const double blur = (scene.mode == RenderMode::kFill ? 4.3 : 1.3) * shrunk;
        return ShowsScene(KivTesting::TakeWindowPicture(m_window, &width, &height), scene, 3, blur);
    }

    const KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    HWND m_window = nullptr;
    KivPtr<IKivVideoRenderer> m_renderer;
    KivPtr<IKivVideoRendererWinProfile> m_profile;
};

TEST_F(Direct3D11Render, EveryAspectModeShowsWithTheNextPictureOrRedraw) {
    // Red comes lowest here, while the scene's background has it highest: both are red 0x20, green
    // 0x40 and blue 0x60.
    m_renderer->SetBKColor(0x604020);
    const KivRenderRect source{8, 4, 48, 32}, target{10, 6, 50, 36};
    size_t frames = 0;
    RenderCase scene{};
    scene.background = 0x204060;
    // Left, top, right and bottom, where the renderer takes width and height: 8 + 48 = 56 and 4 +
    // 32 = 36.
    scene.user_source = {8, 4, 56, 36};
    scene.user_target = {10, 6, 60, 42};
    for (const auto& [window_width, window_height] : {std::pair{200, 120}, {80, 150}, {100, 60}}) {
        scene.window_width = window_width;
        scene.window_height = window_height;
        Resize(window_width, window_height);
        for (const auto& [frame_width, frame_height] : {std::pair{160, 96}, {96, 64}, {64, 128}}) {
            scene.frame_width = frame_width;
            scene.frame_height = frame_height;
            // Native size comes last, since the wider window below is checked in whatever mode is
            // left.
            for (const uint32_t mode : {KIV_ASPECT_STRETCH, KIV_ASPECT_FIT, KIV_ASPECT_FILL,
                                        KIV_ASPECT_NATIVE_SIZE, KIV_ASPECT_USER, KIV_ASPECT_NATIVE_SIZE}) {
                SCOPED_TRACE(testing::Message() << frame_width << "x" << frame_height << " in " << window_width
                                                << "x" << window_height << ", mode " << mode);
                scene.mode = static_cast<RenderMode>(mode);
                ASSERT_EQ(m_renderer->SetAspectRatioMode(mode), ZEL_S_OK);
                m_renderer->SetRectForUserScalingMode(&source, &target);  // draws
                // At the first mode there is no picture yet or one of another size, so only the
                // later modes can be compared before a delivery.
                if (mode != KIV_ASPECT_STRETCH) {
                    EXPECT_TRUE(Shows(scene)) << "the last picture";
                }
                // 54 pictures go through the 8 types; with 6 modes to a size the next size starts
                // at another type, so a mode meets different ones.
                Deliver(frame_width, frame_height, kTypes[frames++ % std::size(kTypes)]);
                EXPECT_TRUE(Shows(scene));
            }
            Resize(window_width + 20, window_height);
            scene.window_width += 20;
            EXPECT_TRUE(Shows(scene)) << "a wider window, of native size";
            Resize(window_width, window_height);
            scene.window_width = window_width;
        }
    }
}

// A page that is shared changes seldom, and the next picture may come much later.
TEST_F(Direct3D11Render, APictureThatFindsTheDeviceGoneIsShown) {
    Resize(160, 96);
    m_renderer->SetAspectRatioMode(KIV_ASPECT_NATIVE_SIZE);
    for (const bool elsewhere : {false, true}) {
        for (const char* call : {"IDXGISwapChain::Present", "ID3D11Device::CreateTexture2D"}) {
            SCOPED_TRACE(testing::Message() << call << (elsewhere ? " on another thread" : ""));
            // Another size and type than the picture that meets the failure, so it couldn't pass
            // for that one if it stayed on the window.
            Deliver(96, 64, zel::ZelBGR24);
            KivTesting::FailNext(call, kDeviceRemoved);
            if (elsewhere) {
                // Joined at once, so the deliveries never overlap and only the thread differs.
                std::thread([&] { Deliver(160, 96); }).join();
            } else {
                Deliver(160, 96);
            }
            KivTesting::PumpMessages();
            EXPECT_TRUE(Shows({160, 96, 160, 96}));
        }
    }
}

// A picture larger than the window reaches over to a monitor that the window doesn't touch.
TEST_F(Direct3D11Render, TheWindowsMonitorCounts) {
    KivTesting::SetMonitors({{0, 0, 100, 1000, 0}, {100, 0, 1000, 1000, 1}}, {"First", "Second"});
    m_profile->OnDisplayChange();
    Resize(80, 50);
    m_renderer->SetAspectRatioMode(KIV_ASPECT_NATIVE_SIZE);
    KivTesting::KeepLog(2);
    // The window ends at x = 80 and the first monitor at 100, so a picture 640 wide goes beyond
    // both; that alone must not make the renderer give up its device.
    for (int i = 0; i < 3; ++i) Deliver(640, 96);
    EXPECT_EQ(KivTesting::TakeLog().find("UnInitD3D11DeviceChain"), std::string::npos) << "it has a device";
    EXPECT_TRUE(Shows({640, 96, 80, 50, RenderMode::kNative}));
}

}  // namespace
}  // namespace kivtest
