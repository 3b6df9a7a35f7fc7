#include <atomic>
#include <deque>
#include <random>

#include "ScreenTest.h"
#include "VideoWindow.h"
#include "d3d11.h"
#include "d3d9.h"

namespace kivtest {
namespace {

class Threads : public ScreenTest {};

// One producer for windows with threads of their own, whose host resizes them, chooses drawers and changes what
// lies over the video, while devices get lost. In the end each shows the picture.
TEST_F(Threads, WindowsLiveTheirOwnLives) {
    const std::vector<RenderOverlay> overlays{{4, 5, 24, 17, false, false, false, false, 0x123456},
                                              {26, 24, 6, 5, true, true, true, true, 0xFEDCBA}};
    HostPictures pictures;
    std::deque<VideoWindow> windows;
    for (int i = 0; i < 3; ++i) windows.emplace_back(128, 96);
    std::atomic<int> delivered{0}, refused{0};
    std::atomic<bool> ends{false};
    std::thread producer([&] {
        for (size_t i = 0; !ends; ++i, ++delivered) {
            const uint32_t type = kAcceptedTypes[i % std::size(kAcceptedTypes)];
            const auto sample = MakeSample(*m_pool, MakeRenderFrame(type, 96, 64));
            for (VideoWindow& window : windows)
                refused += window.GetRenderer()->DeliverImage(sample.Get()) != ZEL_S_OK;
        }
    });
    std::minstd_rand random(5);
    const auto choose = [&](uint32_t count) { return static_cast<uint32_t>(random() / 64 % count); };
    const std::pair<const char*, HRESULT> losses[]{{"IDirect3DDevice9Ex::PresentEx", D3DERR_DEVICELOST},
                                                   {"IDirect3DDevice9Ex::PresentEx", S_PRESENT_MODE_CHANGED},
                                                   {"IDXGISwapChain::Present", DXGI_ERROR_DEVICE_REMOVED}};
    for (int step = 0; step < 150; ++step) {
        VideoWindow& window = windows[choose(3)];
        IKivVideoRenderer& renderer = *window.GetRenderer();
        constexpr uint32_t kModes[]{KIV_RENDERER_AUTOMATIC, KIV_RENDERER_GDI, KIV_RENDERER_DIRECT3D11};
        switch (choose(5)) {
            case 0:
                window.Resize(60 + choose(100), 50 + choose(80));
                break;
            case 1:
                KivQuery<IKivVideoRendererWinProfile>(&renderer)->SetRendererMode(kModes[choose(3)]);
                break;
            case 2:
                pictures.AddTo(renderer, overlays);
                break;
            case 3:
                renderer.RemoveRenderPicture(choose(2));
                break;
            default:
                const auto& [call, result] = losses[choose(3)];
                KivTesting::FailNext(call, static_cast<uint32_t>(result));
        }
        for (const int seen = delivered; delivered < seen + 1;) std::this_thread::yield();
    }
    for (const auto& [call, result] : losses) KivTesting::FailNext(call, 0, 0);
    ends = true;
    producer.join();
    EXPECT_EQ(refused, 0);
    const auto last = MakeSample(*m_pool, MakeRenderFrame(zel::ZelI420, 64, 96));
    for (VideoWindow& window : windows) {
        pictures.AddTo(*window.GetRenderer(), overlays);
        window.Resize(128, 96);
        window.GetRenderer()->DeliverImage(last.Get());
        window.Resize(160, 120);  // returns when the window has drawn
        const RenderCase scene{64, 96, 160, 120, RenderMode::kFit, 0, false, false, 0, {}, {}, overlays};
        EXPECT_TRUE(ShowsScene(window.Take().pixels, scene, 3, 2));
    }
}

}  // namespace
}  // namespace kivtest
