/*
 * Runs the Direct3D 9 drawer on cards set up through KivTesting and checks the pixels that reach
 * the window. The tests cover which cards are accepted, when a frame must come as RGB, drawing
 * without the extended interface, pictures and backgrounds over the video, failing calls, and
 * surfaces that another device shares. Monitors, cards and faults have to be set before the step
 * that should meet them; then a frame is delivered and the window is compared. A refusal that a
 * test doesn't take itself fails it when the fixture is destroyed.
 */
#include <thread>

#include "Direct3D9Renderer.h"
#include "KivPtr.h"
#include "SharedSurfaceDesc.h"

using namespace torva;

namespace kivtest {
namespace {

class Direct3D9Cards : public Direct3D9Renderer {
protected:
    // Compares with the scene itself and doesn't round the shown part as ShowsKeptFrame does. So a
    // scene of mode kFill fits here only with RGB frames, such as the shared surfaces below.
    void ExpectScene(const RenderCase& scene, const char* what) {
        EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene))) << what;
    }
};

// Each row sets up its card before the drawer is made, as MakeDrawer tells only whether there is
// one. The two VMware rows differ just in the second group of the version, 0x000E against 0x000F,
// and that decides. Without d3d9.dll there is no drawer, while a failure of the extended interface
// alone still leaves the plain one.
TEST_F(Direct3D9Cards, SomeAreLeftToOtherDrawers) {
    const struct {
        const char* name;
        uint64_t version;
        const char* fault;
        bool taken;
    } cases[] = {
        {"Some card", 0, nullptr, true},
        {"VMware SVGA 3D", 0x0008'000E'0001'0000, nullptr, false},
        {"VMware SVGA 3D", 0x0008'000F'0001'0000, nullptr, true},
        {"Some card", 0, "d3d9.dll", false},
        {"Some card", 0, "GetProcAddress Direct3DCreate9Ex", true},
        {"Some card", 0, "Direct3DCreate9Ex", true},
    };
    for (const auto& expected : cases) {
        KivTesting::SetMonitors({{}}, {expected.name});
        KivTesting::SetDirect3D9Cards({.driver_version = expected.version});
        if (expected.fault) KivTesting::FailNext(expected.fault, ERROR_PROC_NOT_FOUND | 0x80070000);
        EXPECT_EQ(MakeDrawer(), expected.taken) << expected.name << (expected.fault ? expected.fault : "");
    }
    for (const char* call : {"Direct3DCreate9", "Direct3DCreate9Ex"}) KivTesting::FailNext(call, 0x80004005);
    EXPECT_FALSE(MakeDrawer());
}

TEST_F(Direct3D9Cards, SomeWantRgb) {
    KivTesting::SetMonitors({{}}, {"Intel(R) Q35 Express Chipset Family"});
    ASSERT_TRUE(MakeDrawer());
    EXPECT_EQ(Deliver(zel::ZelYV12, 64, 48), KIV_DRAWN);
    // DrawFrame replaces the kept frame when its type is refused, so the type of m_frame tells
    // what was drawn in the end.
    EXPECT_EQ(m_frame->type, zel::ZelBGR24Flip);

    // It doesn't matter beside another.
    KivTesting::SetMonitors({{}, {1920, 0, 800, 600, 1}}, {"Some card", "Intel(R) Q35 Express Chipset Family"});
    ASSERT_TRUE(MakeDrawer());
    EXPECT_EQ(Deliver(zel::ZelYV12, 64, 48), KIV_DRAWN);
    EXPECT_EQ(m_frame->type, zel::ZelYV12);

    // This one only while a screen is shared, only of one type, and only on its own monitor.
    KivTesting::SetMonitors({{}, {1920, 0, 800, 600, 1}}, {"Some card", "nVidia something"});
    // Left 0 is on the first monitor and 2000 on the second, which begins at 1920 and is 800 wide.
    for (const int left : {0, 2000}) {
        for (const bool shares : {true, false}) {
            for (const uint32_t type : {zel::ZelI420, zel::ZelYV12}) {
                Place(left, 0, 64, 48);
                ASSERT_TRUE(MakeDrawer());
                m_drawer->SetImmersiveShare(shares);
                EXPECT_TRUE(m_drawer->UpdateDrawTargetRectangle(&m_target));
                EXPECT_EQ(Deliver(type, 64, 48), KIV_DRAWN);
                // One of the eight combinations changes the type: I420 on the second monitor while
                // a screen is shared.
                EXPECT_EQ(m_frame->type == type, left == 0 || !shares || type == zel::ZelYV12);
                ExpectScene({64, 48, 64, 48}, "any way");
            }
        }
    }
}

// Without the extended interface a device is made anew for each size and asked before each picture.
TEST_F(Direct3D9Cards, PlainDirect3D9Draws) {
    KivTesting::FailNext("GetProcAddress Direct3DCreate9Ex", ERROR_PROC_NOT_FOUND);
    ASSERT_TRUE(MakeDrawer());
    EXPECT_FALSE(m_drawer->IsSharedSurfaceSupported());
    EXPECT_EQ(Deliver(zel::ZelI420, 64, 48), KIV_DRAWN);
    ExpectScene({64, 48, 64, 48}, "at first");
    Place(0, 0, 90, 70);
    EXPECT_EQ(Redraw(), KIV_DRAWN);
    ExpectScene({64, 48, 90, 70}, "in another size");
    KivTesting::FailNext("IDirect3DDevice9::TestCooperativeLevel", 0x88760869);  // lost, and back
    // The size stays as it was, so only the failed test of the device can call for another one.
    Place(0, 0, 90, 70);
    EXPECT_EQ(Redraw(), KIV_DRAWN);
    ExpectScene({64, 48, 90, 70}, "on another device");
}

TEST_F(Direct3D9Cards, PicturesLieOnTheVideo) {
    ASSERT_TRUE(MakeDrawer());
    Place(0, 0, 128, 96);
    // Its red is multiplied by the alpha of 0x80 already. Over grey 0x808080 the red becomes 0x40
    // + 0x80 * 0x7F / 0xFF, about 0x80, and green and blue become about 0x40, which gives the
    // 0x804040 expected below.
    KivBitmap half = KivMakeBitmap(KivBitmapBits{1, 1, true, {0x80400000}});
    KivBitmap two = KivMakeBitmap(KivBitmapBits{2, 1, false, {0xFFFF0000, 0xFF0000FF}});
    const KivBitmap rows = KivMakeBitmap(KivBitmapBits{1, 2, false, {0xFF112233, 0xFF445566}});
    const auto reference = [](const KivBitmap& bitmap) {
        return KivPictureReference{KivPictureReference::kBitmap, bitmap.get()};
    };
    // Red fills x 0 to 10 and blue 10 to 20. The key has blue in its high byte, as a COLORREF
    // does, so 0xFF0000 leaves out the blue half and the video shows at x 15.
    m_drawer->AddPicture(1, {.picture = reference(two), .color_key = 0xFF0000, .x2 = 20, .y2 = 10});
    m_drawer->AddPicture(2, {.picture = reference(half), .x1 = 20, .x2 = 40, .y2 = 10});
    m_drawer->AddPicture(3, {.picture = {}, .x2 = 128, .y2 = 96});                      // can't be read
    m_drawer->AddPicture(4, {.picture = reference(two), .x1 = 90, .x2 = 60, .y2 = 9});  // the wrong way round
    // These are pixels of the frame. The window doubles them to x 0 to 40 and y 48 to 68, and the
    // mirror turns that into x 88 to 128 with red on the right: x 124 is red, x 92 blue.
    m_drawer->AddPicture(
        5, {.picture = reference(two), .flags = KIV_ON_THE_FRAME, .x1 = 0, .y1 = 24, .x2 = 20, .y2 = 34});
    // The key is RGB 0x123456, which this bitmap doesn't contain, so nothing is left out. But with
    // a key the alpha no longer counts, and the stored 0x400000 comes out opaque.
    m_drawer->AddPicture(6, {.picture = reference(half), .color_key = 0x563412, .x1 = 42, .x2 = 52, .y2 = 10});
    m_drawer->AddPicture(7, {.picture = reference(rows), .x1 = 54, .x2 = 64, .y2 = 20});
    m_drawer->SetEffect(KIV_DRAW_MIRROR);
    EXPECT_EQ(Deliver(MakeGreyFrame(64, 48)), KIV_DRAWN);
    EXPECT_EQ(GetPixel(5, 5), 0xFF0000u);
    EXPECT_EQ(GetPixel(15, 5), 0x808080u) << "of the colour that isn't drawn";
    EXPECT_EQ(GetPixel(30, 5), 0x804040u) << "half transparent, its colours multiplied already";
    EXPECT_EQ(GetPixel(47, 5), 0x400000u) << "a colour is left out in place of the alpha";
    EXPECT_EQ(GetPixel(59, 5), 0x112233u);
    EXPECT_EQ(GetPixel(59, 15), 0x445566u) << "the lower row";
    EXPECT_EQ(GetPixel(70, 5), 0x808080u);
    EXPECT_EQ(GetPixel(124, 60), 0xFF0000u) << "enlarged and mirrored with the frame";
    EXPECT_EQ(GetPixel(92, 60), 0x0000FFu);

    // A redraw shows what changed, without the frame.
    const auto redraw = [&] {
        const RECT source{0, 0, 64, 48};
        // The drawer is called directly, as Redraw would hand over the frame again when asked. So
        // KIV_DRAWN shows that what it had kept was enough.
        EXPECT_EQ(m_drawer->Draw(nullptr, nullptr, nullptr, &source, &m_target), KIV_DRAWN);
    };
    // The same number replaces the earlier picture. Without KIV_ON_THE_FRAME the rectangle is in
    // pixels of the window and isn't mirrored.
    m_drawer->AddPicture(5, {.picture = reference(two), .x1 = 70, .y1 = 80, .x2 = 80, .y2 = 90});
    redraw();
    EXPECT_EQ(GetPixel(124, 60), 0x808080u) << "no longer on the frame";
    m_drawer->AddPicture(
        5, {.picture = reference(two), .flags = KIV_ON_THE_FRAME, .x1 = 0, .y1 = 24, .x2 = 20, .y2 = 34});
    redraw();
    EXPECT_EQ(GetPixel(124, 60), 0xFF0000u);
    m_drawer->RemovePicture(5);
    m_drawer->AddPicture(2, {.picture = reference(half), .x1 = 100, .x2 = 120, .y2 = 10});
    half.reset();  // what only moves isn't read again
    redraw();
    EXPECT_EQ(GetPixel(124, 60), 0x808080u);
    EXPECT_EQ(GetPixel(30, 5), 0x808080u);
    EXPECT_EQ(GetPixel(110, 5), 0x804040u);

    m_drawer->SetBkgnd({KivBackground::kPicture, 0, reference(two)});
    m_drawer->SetAspectRatioMode(KIV_DRAW_FIT);
    // Fitted into 200x40 the 64x48 frame is about 53 pixels wide, from x 73 to 127. The background
    // shows beside it, spread over the whole window and not mirrored: red at x 10, blue at x 190.
    Place(0, 0, 200, 40);
    redraw();
    EXPECT_EQ(GetPixel(10, 20), 0xFF0000u);
    EXPECT_EQ(GetPixel(100, 20), 0x808080u);
    EXPECT_EQ(GetPixel(190, 20), 0x0000FFu);
}

// A drawer that can't draw a frame says so, and gives back all that it had made.
TEST_F(Direct3D9Cards, EveryCallMayFail) {
    const struct {
        const char* call;
        // So many calls in a row fail. For the offscreen surface that walks down the fallbacks:
        // after two failures the type is refused and DrawFrame comes with RGB, and a third leaves
        // nothing to try.
        uint32_t count;
        int32_t result;
    } cases[] = {
        {"IDirect3D9::GetAdapterDisplayMode", 1, KIV_DRAW_FAILED},
        {"IDirect3D9Ex::CreateDeviceEx", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::GetDeviceCaps", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::GetBackBuffer", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::CreateOffscreenPlainSurface", 1, KIV_DRAWN},  // there is another type
        {"IDirect3DDevice9::CreateOffscreenPlainSurface", 2, KIV_DRAWN},  // it comes as RGB
        {"IDirect3DDevice9::CreateOffscreenPlainSurface", 3, KIV_DRAW_FAILED},
        {"IDirect3DSurface9::LockRect", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::CreateTexture", 1, KIV_DRAW_FAILED},  // the image's
        {"GetDIBits", 1, KIV_DRAWN},                              // one picture less
        {"IDirect3DDevice9::UpdateTexture", 1, KIV_DRAWN},
        {"IDirect3DDevice9::StretchRect", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::ColorFill", 1, KIV_DRAWN},
        {"IDirect3DDevice9::SetRenderTarget", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::BeginScene", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::SetFVF", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::DrawPrimitiveUP", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9::EndScene", 1, KIV_DRAW_FAILED},
        {"IDirect3DDevice9Ex::PresentEx", 1, KIV_DRAW_FAILED},
    };
    for (const auto& expected : cases) {
        // Each case gets a new drawer, so that no device or surface of an earlier one spares it
        // the call that should fail.
        ASSERT_TRUE(MakeDrawer());
        RenderCase scene{64, 48, 64, 48, RenderMode::kFit};
        scene.mirror = true;
        scene.overlays = {{5, 5, 25, 20, false, false, false, false, 0xFF8000}};
        SetUp(*m_drawer, scene);
        KivTesting::FailNext(expected.call, 0x8876017C, expected.count);
        EXPECT_EQ(Deliver(zel::ZelI420, 64, 48), expected.result) << expected.call << " " << expected.count;
        // Takes back a fault that wasn't met, which could otherwise strike in a later case.
        KivTesting::FailNext(expected.call, 0, 0);
    }
}

// Frames that another device made.
TEST_F(Direct3D9Cards, SharedSurfacesAreDrawn) {
    KivPtr<IDirect3D9Ex> direct3d;
    ASSERT_EQ(KivCreateDirect3D9Ex(direct3d.Out()), S_OK);
    D3DPRESENT_PARAMETERS parameters{};
    parameters.BackBufferFormat = D3DFMT_X8R8G8B8;
    parameters.hDeviceWindow = m_window;
    KivPtr<IDirect3DDevice9Ex> device;
    ASSERT_EQ(direct3d->CreateDeviceEx(0, D3DDEVTYPE_HAL, nullptr, 0, &parameters, nullptr, device.Out()),
              S_OK);
    HANDLE handle = nullptr;
    KivPtr<IDirect3DSurface9> surface;
    ASSERT_EQ(
        device->CreateOffscreenPlainSurface(96, 64, D3DFMT_X8R8G8B8, D3DPOOL_DEFAULT, surface.Out(), &handle),
        S_OK);
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGRA32, 96, 64);
    D3DLOCKED_RECT locked{};
    ASSERT_EQ(surface->LockRect(&locked, nullptr, 0), S_OK);
    // Copied row by row, since Pitch may be more than the 96 * 4 = 384 bytes of a row.
    for (size_t y = 0; y < 64; ++y)
        std::copy_n(&frame.data[y * 96 * 4], 96 * 4,
                    static_cast<uint8_t*>(locked.pBits) + y * static_cast<size_t>(locked.Pitch));
    surface->UnlockRect();

    ASSERT_TRUE(MakeDrawer());
    EXPECT_TRUE(m_drawer->IsSharedSurfaceSupported());
    const SharedSurfaceDesc description{handle, 96, 64, D3DFMT_X8R8G8B8, D3DPOOL_DEFAULT};
    const RECT source{0, 0, 96, 64}, nowhere{};
    // There is no device yet and this isn't the window's thread, so the frame can't be shown. The
    // call still succeeds, and the device is made when the messages are pumped.
    std::thread([&] { EXPECT_TRUE(m_drawer->VADraw(&description, &source, &m_target)) << "skipped"; }).join();
    KivTesting::PumpMessages();  // now there is a device
    KivTesting::KeepLog(2);
    for (const RenderMode mode : {RenderMode::kStretch, RenderMode::kFill}) {
        // The list holds copies, and Place changes m_target afterwards. So the copy only chooses
        // the way, and the calls get m_target itself. With an empty target VADraw just keeps the
        // frame, and Draw then shows it.
        for (const RECT& target : {m_target, nowhere}) {
            const RenderCase scene{96, 64, 120, 48, mode};
            SetUp(*m_drawer, scene);
            Place(0, 0, 120, 48);
            EXPECT_TRUE(m_drawer->VADraw(&description, &source, KivIsEmpty(target) ? &nowhere : &m_target));
            if (KivIsEmpty(target)) {
                EXPECT_EQ(m_drawer->Draw(nullptr, nullptr, nullptr, &source, &m_target), KIV_DRAWN);
            }
            ExpectScene(scene, KivIsEmpty(target) ? "kept for later" : "at once");
        }
    }
    EXPECT_EQ(CountInLog("Shared Surface is created!"), 1) << "it stays open";
    // The other part of the frame, from what is kept.
    for (const RenderMode mode : {RenderMode::kFill, RenderMode::kStretch}) {
        RenderCase scene{96, 64, 120, 48, mode};
        scene.mirror = true;
        SetUp(*m_drawer, scene);
        EXPECT_EQ(m_drawer->Draw(nullptr, nullptr, nullptr, &source, &m_target), KIV_DRAWN);
        ExpectScene(scene, "drawn again");
    }
    EXPECT_EQ(Deliver(zel::ZelBGR24, 96, 64), KIV_DRAWN) << "from memory again";
    const SharedSurfaceDesc unknown{&handle, 96, 64, D3DFMT_X8R8G8B8, D3DPOOL_DEFAULT};
    EXPECT_FALSE(m_drawer->VADraw(&unknown, &source, &m_target));
    // The address of a local variable isn't a shared handle, so opening it is refused once. The
    // refusal is taken here because the fixture's destructor expects none.
    EXPECT_EQ(KivTesting::TakeDirect3D9Refusals().size(), 1u);
}

}  // namespace
}  // namespace kivtest
