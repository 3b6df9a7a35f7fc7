#include <atomic>
#include <mutex>
#include <random>
#include <thread>

#include "Direct3D11Test.h"

using namespace torva;

namespace kivtest {
namespace {

class Direct3D11Device : public Direct3D11Test {
protected:
    // As frames come: on a thread of their producer's.
    int32_t DrawElsewhere(CDraw& drawer, const RenderFrame& frame) {
        int32_t result = 0;
        std::thread([&] { result = Draw(drawer, frame); }).join();
        return result;
    }
};

TEST_F(Direct3D11Device, IsMadeWithWhatTheSystemHas) {
    KivTesting::SetSystemValue("VmrGetOSVersion", "12");
    EXPECT_EQ(MakeDrawer(), nullptr);
    KivTesting::SetSystemValue("VmrGetOSVersion", nullptr);

    const RenderCase scene{64, 48, 64, 48};
    const RenderFrame frame = MakeRenderFrame(zel::ZelI420, 64, 48);
    const struct {
        const char* call;
        uint32_t code;
        bool works;
    } cases[] = {
        {"D3D11CreateDevice", Code(E_INVALIDARG), true},  // level 11.1 is unknown
        {"IDXGIFactory2", 1, true},
        {"CreateDXGIFactory", Code(E_FAIL), true},   // which only the log wants
        {"CreateDXGIFactory1", Code(E_FAIL), true},  // the system chooses the adapter
        {"D3D11CreateDevice", Code(E_FAIL), false},
        {"IDXGIAdapter::GetParent", Code(E_FAIL), false},
        {"ID3D11Device1", 1, false},
        {"IDXGIFactory2::CreateSwapChainForHwnd", Code(E_FAIL), false},
        {"ID3D11Device::CreateVertexShader", Code(E_FAIL), false},
        {"ID3D11Device::CreateInputLayout", Code(E_FAIL), false},
        {"ID3D11Device::CreatePixelShader", Code(E_FAIL), false},
        {"ID3D11Device::CreateBuffer", Code(E_FAIL), false},
        {"ID3D11Device::CreateSamplerState", Code(E_FAIL), false},
        {"IDXGISwapChain::ResizeBuffers", Code(E_FAIL), false},
        {"IDXGISwapChain::GetBuffer", Code(E_FAIL), false},
        {"ID3D11Device::CreateRenderTargetView", Code(E_FAIL), false},
        {"ID3D11Device::CreateTexture2D", Code(E_FAIL), false},
        {"ID3D11Device::CreateDepthStencilView", Code(E_FAIL), false},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.call);
        KivTesting::FailNext(one.call, one.code);
        const auto drawer = MakeDrawer();
        ASSERT_EQ(drawer != nullptr, one.works);
        if (!drawer) {
            EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u);
            continue;
        }
        Erase();
        Arrange(*drawer, scene);
        ASSERT_EQ(Draw(*drawer, frame), KIV_DRAWN);
        EXPECT_TRUE(ShowsScene(TakePicture(), scene));
    }
}

// Whatever fails while the window and the frames change: soon the picture is right, or the renderer is told.
TEST_F(Direct3D11Device, FailuresPassOrAreReported) {
    const RenderCase before{64, 48, 64, 48}, after{96, 48, 120, 60};
    const RenderFrame old_frame = MakeRenderFrame(zel::ZelI420, 64, 48),
                      frame = MakeRenderFrame(zel::ZelI420, 96, 48);
    const struct {
        const char* call;
        uint32_t code;
        bool passes;
    } cases[] = {
        {"IDXGISwapChain::Present", Code(DXGI_ERROR_DEVICE_REMOVED), true},
        {"IDXGISwapChain::Present", Code(DXGI_ERROR_DEVICE_RESET), true},
        {"IDXGISwapChain::Present", Code(DXGI_STATUS_OCCLUDED), true},
        {"IDXGISwapChain::Present", Code(E_FAIL), false},
        {"IDXGISwapChain::ResizeBuffers", Code(DXGI_ERROR_DEVICE_REMOVED), true},
        {"IDXGISwapChain::ResizeBuffers", Code(DXGI_ERROR_DEVICE_RESET), true},
        {"IDXGISwapChain::ResizeBuffers", Code(E_FAIL), true},
        {"IDXGISwapChain::GetBuffer", Code(E_FAIL), true},
        {"IDXGISwapChain::GetBuffer", Code(DXGI_ERROR_DEVICE_REMOVED), true},
        {"ID3D11Device::CreateRenderTargetView", Code(E_FAIL), true},
        {"ID3D11Device::CreateDepthStencilView", Code(E_FAIL), true},
        {"ID3D11Device::CreateShaderResourceView", Code(DXGI_ERROR_DEVICE_REMOVED), true},
        {"ID3D11Device::CreateShaderResourceView", Code(E_FAIL), false},
    };
    for (const auto& one : cases) {
        for (const bool elsewhere : {false, true}) {
            SCOPED_TRACE(std::string(one.call) + " " + std::to_string(one.code) +
                         (elsewhere ? ", frames on another thread" : ""));
            const auto drawer = MakeDrawer();
            const auto draw = [&](const RenderFrame& drawn) {
                m_asked = 0;
                const int32_t result = elsewhere ? DrawElsewhere(*drawer, drawn) : Draw(*drawer, drawn);
                if (m_asked != 0) drawer->WindowThreadAction();
                return result;
            };
            Arrange(*drawer, before);
            ASSERT_EQ(draw(old_frame), KIV_DRAWN);
            ASSERT_TRUE(ShowsScene(TakePicture(), before));

            KivTesting::FailNext(one.call, one.code);
            Arrange(*drawer, after);
            int32_t result = KIV_DRAWN;
            for (int i = 0; i < 3 && result == KIV_DRAWN; ++i) result = draw(frame);
            ASSERT_EQ(result, one.passes ? KIV_DRAWN : KIV_DRAW_FAILED);
            if (one.passes) {
                EXPECT_TRUE(ShowsScene(TakePicture(), after, 3, GetBlur(after)));
            }
        }
    }
}

TEST_F(Direct3D11Device, LeavesAltAndEnterToTheHost) {
    const auto expect_left = [&] {
        EXPECT_TRUE(MakeDrawer());
        EXPECT_EQ(KivTesting::GetWindowAssociation(m_window),
                  DXGI_MWA_NO_WINDOW_CHANGES | DXGI_MWA_NO_ALT_ENTER);
    };
    expect_left();
    KivTesting::FailNext("IDXGIFactory2", 1);  // an older system
    expect_left();
    KivTesting::FailNext("IDXGIFactory::MakeWindowAssociation", Code(E_FAIL));
    EXPECT_TRUE(MakeDrawer());
}

TEST_F(Direct3D11Device, LostOnesAreLoggedWithTheirCode) {
    const auto drawer = MakeDrawer();
    Arrange(*drawer, {64, 48, 64, 48});
    KivTesting::KeepLog(1);
    KivTesting::FailNext("IDXGISwapChain::Present", Code(DXGI_ERROR_DEVICE_REMOVED));
    Draw(*drawer, MakeRenderFrame(zel::ZelI420, 64, 48));
    EXPECT_NE(KivTesting::TakeLog().find("CDirect3D11Draw::Present DXGI_ERROR_DEVICE_REMOVED or "
                                         "DXGI_ERROR_DEVICE_RESET. hr = -2005270523(0x887a0005) [this=0x"),
              std::string::npos);
}

TEST_F(Direct3D11Device, OnAnotherAdaptersMonitorItIsMadeAnewByTheWindowsThread) {
    KivTesting::SetMonitors({{0, 0, 1000, 1000, 0}, {1000, 0, 1000, 1000, 0}, {2000, 0, 1000, 1000, 1}},
                            {"First adapter", "Second adapter"});
    const RenderCase scene{64, 48, 64, 48};
    const RenderFrame frame = MakeRenderFrame(zel::ZelNV12, 64, 48);
    const auto drawer = MakeDrawer();
    Arrange(*drawer, scene);
    ASSERT_EQ(DrawElsewhere(*drawer, frame), KIV_DRAWN);
    MoveWindow(m_window, 1100, 10, 64, 48, FALSE);
    Erase();
    ASSERT_EQ(DrawElsewhere(*drawer, frame), KIV_DRAWN);
    EXPECT_EQ(m_asked, 0u) << "the same adapter drives it";
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));

    const auto place = [&](int width, int height) {
        MoveWindow(m_window, 2100, 10, width, height, FALSE);
        const RECT client = GetClient();
        drawer->UpdateDrawTargetRectangle(&client);
    };
    place(0, 0);  // as while it is minimized
    EXPECT_EQ(DrawElsewhere(*drawer, frame), KIV_DRAWN);
    EXPECT_EQ(m_asked, 0u) << "nothing lies there";
    place(64, 48);
    m_postWorks = FALSE;
    Erase();
    for (uint32_t i = 1; i < 4; ++i) {
        EXPECT_EQ(DrawElsewhere(*drawer, frame), KIV_DRAWN);  // skipped
        EXPECT_EQ(m_asked, i) << "it asks until the window can be told";
    }
    m_postWorks = TRUE;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(DrawElsewhere(*drawer, frame), KIV_DRAWN);
    EXPECT_EQ(m_asked, 4u);
    EXPECT_FALSE(ShowsScene(TakePicture(), scene));
    drawer->WindowThreadAction();
    EXPECT_EQ(Redraw(*drawer, frame), KIV_DRAW_NEEDS_PICTURE);
    ASSERT_EQ(DrawElsewhere(*drawer, frame), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));
    drawer->WindowThreadAction();  // a late message changes nothing
    Erase();
    EXPECT_EQ(Redraw(*drawer, frame), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));

    const auto monitor_at = [](LONG x) {
        const RECT place{x, 0, x + 10, 10};
        return MonitorFromRect(&place, MONITOR_DEFAULTTONEAREST);
    };
    EXPECT_EQ(KivAdapterNameOfMonitor(monitor_at(1500)), "First adapter");
    EXPECT_EQ(KivAdapterNameOfMonitor(monitor_at(2500)), "Second adapter");
    EXPECT_EQ(KivAdapterNameOfMonitor(nullptr), "");
}

TEST_F(Direct3D11Device, MadeForAnEmptyWindowItWaitsForRoom) {
    const RenderCase scene{64, 48, 64, 48};
    Resize(0, 0);
    const auto drawer = MakeDrawer();
    ASSERT_TRUE(drawer);
    Arrange(*drawer, scene);
    ASSERT_EQ(Draw(*drawer, MakeRenderFrame(zel::ZelI420, 64, 48)), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));
}

TEST_F(Direct3D11Device, MadeOnAnotherThreadItWaitsForTheWindows) {
    const RenderCase scene{64, 48, 64, 48};
    const RenderFrame frame = MakeRenderFrame(zel::ZelI420, 64, 48);
    std::unique_ptr<CDraw> drawer;
    std::thread([&] { drawer = MakeDrawer(); }).join();
    ASSERT_TRUE(drawer);
    Arrange(*drawer, scene);
    EXPECT_EQ(DrawElsewhere(*drawer, frame), KIV_DRAWN);
    EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u);
    EXPECT_EQ(m_asked, 1u);
    drawer->WindowThreadAction();
    ASSERT_EQ(DrawElsewhere(*drawer, frame), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));
}

TEST_F(Direct3D11Device, WhatCameWhileNobodyLookedIsNotTakenForTheOldPicture) {
    const RenderCase scene{64, 48, 64, 48};
    const auto drawer = MakeDrawer();
    Arrange(*drawer, scene);
    RenderFrame first = MakeRenderFrame(zel::ZelBGRA32, 64, 48);
    std::fill(first.data.begin(), first.data.end(), 99);
    const RenderFrame second = MakeRenderFrame(zel::ZelBGRA32, 64, 48);
    ASSERT_EQ(Draw(*drawer, first), KIV_DRAWN);

    KivTesting::FailNext("IDXGISwapChain::Present", Code(DXGI_STATUS_OCCLUDED), 2);
    EXPECT_EQ(Draw(*drawer, first), KIV_DRAWN);
    EXPECT_EQ(Draw(*drawer, second), KIV_DRAWN);  // skipped
    EXPECT_EQ(Redraw(*drawer, second), KIV_DRAW_NEEDS_PICTURE);
    EXPECT_EQ(Draw(*drawer, second), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));

    Resize(0, 0);
    const RECT nothing = GetClient();
    EXPECT_TRUE(drawer->UpdateDrawTargetRectangle(&nothing));
    EXPECT_EQ(Draw(*drawer, first), KIV_DRAWN);
    EXPECT_TRUE(drawer->DrawBkgnd(nullptr, &nothing));
    Arrange(*drawer, scene);
    EXPECT_EQ(Redraw(*drawer, second), KIV_DRAW_NEEDS_PICTURE);
    EXPECT_EQ(Draw(*drawer, second), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));
}

// Frames on one thread, the window on another, one renderer's lock between them, and a device that gets lost.
TEST_F(Direct3D11Device, SurvivesFramesAndResizingOnTwoThreads) {
    const RenderFrame frame = MakeRenderFrame(zel::ZelI420, 64, 48);
    const auto drawer = MakeDrawer();
    std::mutex renderer;  // guards the drawer and what it asked for
    std::atomic<bool> ends{false};
    std::atomic<int> frames{0}, failed{0};
    std::thread producer([&] {
        while (!ends) {
            {
                std::lock_guard lock(renderer);
                if (Draw(*drawer, frame) != KIV_DRAWN) ++failed;
            }
            ++frames;
            std::this_thread::yield();
        }
    });
    std::mt19937 random(7);
    const auto act_if_asked = [&] {
        if (std::exchange(m_asked, 0) != 0) drawer->WindowThreadAction();
    };
    for (int i = 0; i < 100; ++i) {
        if (i % 10 == 0) KivTesting::FailNext("IDXGISwapChain::Present", Code(DXGI_ERROR_DEVICE_REMOVED));
        {
            std::lock_guard lock(renderer);
            act_if_asked();
            Arrange(*drawer,
                    {64, 48, 20 + static_cast<int>(random() % 100), 20 + static_cast<int>(random() % 60)});
        }
        const int seen = frames;
        while (frames == seen) std::this_thread::yield();
    }
    ends = true;
    producer.join();
    KivTesting::FailNext("IDXGISwapChain::Present", 0, 0);
    EXPECT_EQ(failed, 0);
    const RenderCase scene{64, 48, 64, 48};
    Arrange(*drawer, scene);
    for (int i = 0; i < 2; ++i) {
        act_if_asked();
        EXPECT_EQ(Draw(*drawer, frame), KIV_DRAWN);
    }
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));
}

}  // namespace
}  // namespace kivtest
