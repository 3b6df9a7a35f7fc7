/*
 * Breaks single graphics calls, takes libraries away or moves the window, and checks that the
 * picture still appears and which renderer mode has drawn it. Suffer plays one row of kMishaps: it
 * shows an old picture, arms the faults, delivers a new one, and then turns the clock forward to
 * see the first drawer's mode return after half an hour. The other tests cover the automatic
 * choice of a drawer, painting without a window, and a device that stays lost. Faults are armed in
 * KivTesting, not in a renderer, so one that wasn't met can strike a later case.
 */
#include "KivFaults.h"
#include "ScreenTest.h"
#include "d3d11.h"
#include "d3d9.h"
#include "ddraw.h"

namespace kivtest {
namespace {

// An HRESULT is signed and its failures are negative; as unsigned, E_FAIL is 0x80004005.
constexpr uint32_t Code(HRESULT result) {
    return static_cast<uint32_t>(result);
}

// What happens while a picture comes, and which drawer, by its renderer mode, has drawn it in the end.
struct Mishap {
    const char* name;
    size_t drawn_by;  // of kWindowed
    Faults faults;    // of the next call each
    uint32_t then;
    RECT moved{};           // where the window goes then
    Faults lasting{};       // of all calls until the picture is there
    bool repaints = false;  // the window is told to paint when it has passed
};

constexpr char kPresent11[] = "IDXGISwapChain::Present", kPresent9[] = "IDirect3DDevice9Ex::PresentEx";
// Levels rather than single drawers: the rows for Direct3D 9Ex, Direct3D 9 and DirectDraw 7 that
// recover all expect kSecond, so the mode alone can't tell these three apart.
constexpr uint32_t kBest = KIV_RENDERER_DIRECT3D11, kSecond = KIV_RENDERER_AUTOMATIC, kLast = KIV_RENDERER_GDI;
// Indexes into kWindowed, so the order here has to be the order there.
enum : size_t { kD3D11, kD3D9Ex, kD3D9, kDirectDraw7, kGdi };
// The second monitor begins at 1000 across. kOtherSize stays on the first with 144 by 120,
// kOtherAdapter keeps the 128 by 96 of the window but lies on the second, and kBoth changes to 160
// by 128 there.
constexpr RECT kOtherSize{10, 10, 10 + 144, 10 + 120}, kOtherAdapter{1100, 20, 1100 + 128, 20 + 96},
    kBoth{1200, 20, 1200 + 160, 20 + 128};

// The code decides how far a renderer falls. After a removed device Direct3D 11 is expected back
// at once, while E_FAIL from the same Present gives way to kSecond; if D3D11CreateDevice goes on
// failing, the removed device ends at kSecond too. Direct3D 9Ex keeps its level when lost or hung,
// but a removed device drops to kLast.
const Mishap kMishaps[]{
    {"removed", kD3D11, {{kPresent11, Code(DXGI_ERROR_DEVICE_REMOVED)}}, kBest},
    {"reset", kD3D11, {{kPresent11, Code(DXGI_ERROR_DEVICE_RESET)}}, kBest},
    {"covered", kD3D11, {{kPresent11, Code(DXGI_STATUS_OCCLUDED)}}, kBest, {}, {}, true},
    {"refuses to show", kD3D11, {{kPresent11, Code(E_FAIL)}}, kSecond},
    {"refuses a texture", kD3D11, {{"ID3D11Device::CreateShaderResourceView", Code(E_FAIL)}}, kSecond},
    {"removed for good",
     kD3D11,
     {{kPresent11, Code(DXGI_ERROR_DEVICE_REMOVED)}},
     kSecond,
     {},
     {{"D3D11CreateDevice", Code(E_FAIL)}}},
    {"neither Direct3D",
     kD3D11,
     {{kPresent11, Code(E_FAIL)}},
     kLast,
     {},
     {{"d3d9.dll", 126}, {"DirectDrawEnumerateExA", Code(E_FAIL)}, {"DirectDrawCreateEx", Code(E_FAIL)}}},
    {"removed, and the window isn't told",
     kD3D11,
     {{kPresent11, Code(DXGI_ERROR_DEVICE_REMOVED)}, {"PostMessageW", 1816}},
     kBest,
     {},
     {},
     true},
    {"another size", kD3D11, {}, kBest, kOtherSize},
    {"another adapter", kD3D11, {}, kBest, kOtherAdapter},
    {"removed while resized",
     kD3D11,
     {{"IDXGISwapChain::ResizeBuffers", Code(DXGI_ERROR_DEVICE_REMOVED)}},
     kBest,
     kOtherSize},
    {"another adapter that refuses", kD3D11, {{"D3D11CreateDevice", Code(E_FAIL)}}, kSecond, kBoth},
    {"lost", kD3D9Ex, {{kPresent9, Code(D3DERR_DEVICELOST)}}, kSecond},
    {"hung", kD3D9Ex, {{kPresent9, Code(D3DERR_DEVICEHUNG)}}, kSecond},
    {"removed", kD3D9Ex, {{kPresent9, Code(D3DERR_DEVICEREMOVED)}}, kLast},
    {"covered", kD3D9Ex, {{kPresent9, Code(S_PRESENT_OCCLUDED)}}, kSecond, {}, {}, true},
    {"mode changed", kD3D9Ex, {{kPresent9, Code(S_PRESENT_MODE_CHANGED)}}, kSecond},
    {"lost, and the window isn't told",
     kD3D9Ex,
     {{kPresent9, Code(D3DERR_DEVICELOST)}, {"PostMessageW", 1816}},
     kSecond,
     {},
     {},
     true},
    {"refuses to scale", kD3D9Ex, {{"IDirect3DDevice9::StretchRect", Code(E_FAIL)}}, kLast},
    {"another size", kD3D9Ex, {}, kSecond, kOtherSize},
    {"another adapter", kD3D9Ex, {}, kSecond, kOtherAdapter},
    {"lost while resized",
     kD3D9Ex,
     {{"IDirect3DDevice9Ex::ResetEx", Code(D3DERR_DEVICELOST)}},
     kSecond,
     kOtherSize},
    {"another adapter that refuses",
     kD3D9Ex,
     {{"IDirect3D9Ex::CreateDeviceEx", Code(E_FAIL)}},
     kLast,
     kBoth,
     {{"IDirect3D9Ex::CreateDeviceEx", Code(E_FAIL)}, {"DirectDrawCreateEx", Code(E_FAIL)}}},
    {"lost", kD3D9, {{"IDirect3DDevice9::Present", Code(D3DERR_DEVICELOST)}}, kSecond},
    {"not reset", kD3D9, {{"IDirect3DDevice9::TestCooperativeLevel", Code(D3DERR_DEVICENOTRESET)}}, kSecond},
    {"another size", kD3D9, {}, kSecond, kOtherSize},
    {"lost", kDirectDraw7, {{"IDirectDrawSurface7::Blt", Code(DDERR_SURFACELOST)}}, kSecond},
    {"refused", kDirectDraw7, {{"IDirectDrawSurface7::Lock", Code(DDERR_UNSUPPORTED)}}, kLast},
    {"mode changed", kDirectDraw7, {{"IDirectDraw7::TestCooperativeLevel", Code(DDERR_WRONGMODE)}}, kSecond},
    {"another owner",
     kDirectDraw7,
     {{"IDirectDraw7::TestCooperativeLevel", Code(DDERR_EXCLUSIVEMODEALREADYSET)}},
     kSecond,
     {},
     {},
     true},
    {"another size", kDirectDraw7, {}, kSecond, kOtherSize},
    {"another adapter", kDirectDraw7, {}, kSecond, kOtherAdapter},
    {"another size", kGdi, {}, kLast, kOtherSize},
    {"another adapter", kGdi, {}, kLast, kBoth},
};

// One overlay near each corner. Where flags are set, the numbers count from the right or bottom
// edge: 26 to 6 is 102 to 122 in a window 128 wide, so these have to move along when the window is
// resized.
const std::vector<RenderOverlay> kOverlays{{4, 5, 24, 17, false, false, false, false, 0x123456},
                                           {26, 5, 6, 17, true, true, false, false, 0x654321},
                                           {4, 24, 24, 5, false, false, true, true, 0xABCDEF},
                                           {26, 24, 6, 5, true, true, true, true, 0xFEDCBA}};

class Mishaps : public ScreenTest {
protected:
    Mishaps() {
        KivTesting::SetMonitors({{0, 0, 1000, 800, 0}, {1000, 0, 1000, 800, 1}}, {"First card", "Second card"});
    }

    static testing::AssertionResult Shows(const HostWindow& window, bool old = false) {
        // The area is read anew, as the mishap may have resized the window. The two pictures
        // differ in shape and rotation, so the old one can't pass for the new one.
        RECT area;
        GetClientRect(window.Get(), &area);
        return ShowsScene(window.TakePicture(),
                          {.frame_width = old ? 64 : 96,
                           .frame_height = old ? 96 : 64,
                           .window_width = static_cast<int>(area.right),
                           .window_height = static_cast<int>(area.bottom),
                           .mode = RenderMode::kFit,
                           .rotation = old ? 180 : 0,
                           .background = 0x302010,
                           .overlays = kOverlays},
                          3, 2);
    }

    // `follow`: pictures go on coming afterwards. Else it struck with the last one.
    void Suffer(const Mishap& mishap, uint32_t type, bool follow) {
        const DrawnBy& drawer = kWindowed[mishap.drawn_by];
        HostWindow window(128, 96);
        SetLacking(drawer.lacks, true);
        const KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window, drawer.wanted);
        ASSERT_TRUE(renderer);
        ASSERT_EQ(GetMode(*renderer), drawer.reported);
        renderer->SetAspectRatioMode(KIV_ASPECT_FIT);
        // A picture that fits leaves bars, so the background is checked too. Its colour has the
        // outer bytes swapped here: 0x102030 is the 0x302010 of Shows.
        renderer->SetBKColor(0x102030);
        HostPictures overlays;
        overlays.AddTo(*renderer, kOverlays);
        const auto before = MakeSample(*m_pool, MakeRenderFrame(type, 64, 96), 180),
                   picture = MakeSample(*m_pool, MakeRenderFrame(type, 96, 64));
        // The faults must hit a drawer already at work, not one being set up, so it shows the old
        // picture first.
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(Deliver(*renderer, before.Get()), ZEL_S_OK);
            KivTesting::PumpMessages();
        }
        ASSERT_TRUE(Shows(window, true));
        ASSERT_EQ(GetMode(*renderer), drawer.reported);

        SetLacking(mishap.lasting, true);
        for (const auto& [call, code] : mishap.faults) KivTesting::FailNext(call, code);
        if (const RECT& to = mishap.moved; to.right != 0)
            MoveWindow(window.Get(), to.left, to.top, to.right - to.left, to.bottom - to.top, TRUE);
        // The host isn't to notice: delivery succeeds even when the drawing behind it fails.
        ASSERT_EQ(Deliver(*renderer, picture.Get()), ZEL_S_OK);
        KivTesting::PumpMessages();
        // SendMessageW calls the window procedure directly, so it doesn't depend on PostMessageW,
        // which some rows make fail.
        if (mishap.repaints) SendMessageW(window.Get(), WM_PAINT, 0, 0);
        for (int i = 0; i < 3 && follow; ++i) {
            ASSERT_EQ(Deliver(*renderer, picture.Get()), ZEL_S_OK);
            KivTesting::PumpMessages();
        }
        EXPECT_TRUE(Shows(window));
        EXPECT_EQ(GetMode(*renderer), mishap.then);
        SetLacking(mishap.lasting, false);
        // A fault still armed here was never met: the row would have passed without its mishap.
        for (const auto& [call, code] : mishap.faults)
            EXPECT_EQ(KivTakeFault(call), 0u) << "never called " << call;

        // Half an hour after the level was lost it is tried again, whoever draws then.
        for (const int minutes : {29, 1}) {
            // The clock counts microseconds. The steps add up, so the checks fall at 29 and 30
            // minutes, just before the retry and at it.
            KivTesting::AdvanceTime(uint64_t{60'000'000} * static_cast<uint64_t>(minutes));
            window.Erase();
            if (follow) {
                EXPECT_EQ(Deliver(*renderer, picture.Get()), ZEL_S_OK);
            } else {
                // With no new picture, a paint message alone must bring back the last one.
                SendMessageW(window.Get(), WM_PAINT, 0, 0);
            }
            KivTesting::PumpMessages();
            EXPECT_TRUE(Shows(window)) << "after " << minutes;
            EXPECT_EQ(GetMode(*renderer), minutes == 29 ? mishap.then : drawer.reported);
        }
        window.SetRenderer(nullptr);
        SetLacking(drawer.lacks, false);
    }
};

TEST_F(Mishaps, PassAndThePictureIsBack) {
    for (const Mishap& mishap : kMishaps) {
        for (const uint32_t type : {zel::ZelI420, zel::ZelBGRA32}) {
            for (const bool follow : {true, false}) {
                SCOPED_TRACE(testing::Message() << kWindowed[mishap.drawn_by].name << ", " << mishap.name
                                                << ", type " << type << (follow ? "" : ", the last picture"));
                Suffer(mishap, type, follow);
            }
        }
    }
}

// Which drawer a window gets where something is missing, and when it is there again.
TEST_F(Mishaps, AWindowIsDrawnOnWithWhatThereIs) {
    const Faults no_direct3d9{{"d3d9.dll", 126}}, no_direct_draw{{"DirectDrawCreateEx", Code(E_FAIL)}},
        neither{no_direct3d9[0], no_direct_draw[0]}, no_direct3d11{{"D3D11CreateDevice", Code(E_FAIL)}};
    const struct {
        const char* adapter;
        Faults lacks;
        uint32_t mode;
        // What the log must contain, since 9Ex and DirectDraw 7 both report kSecond.
        const char* logged;
        // The mode after the lack has ended and half an hour has passed. kBest appears only with
        // the nVidia card: the other stays at kSecond even with nothing missing.
        uint32_t later;
    } cases[]{
        {"Some card", {}, kSecond, "CDirect3D9ExDraw::CDirect3D9ExDraw()", kSecond},
        {"Some card", no_direct3d9, kSecond, "CDirect3D7Draw::CDirect3D7Draw()", kSecond},
        {"Some card", neither, kLast, "", kSecond},
        {"Some nVidia card", {}, kBest, "CDirect3D11Draw::CDirect3D11Draw()", kBest},
        {"Some nVidia card", no_direct3d11, kSecond, "CDirect3D9ExDraw::CDirect3D9ExDraw()", kBest},
    };
    const auto picture = MakeSample(*m_pool, MakeRenderFrame(zel::ZelNV12, 96, 64));
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.adapter << ", mode " << one.mode);
        KivTesting::SetMonitors({{}}, {one.adapter});
        SetLacking(one.lacks, true);
        HostWindow window(128, 96);
        KivTesting::KeepLog(7);
        const auto renderer = MakeRenderer(window, KIV_RENDERER_AUTOMATIC);
        ASSERT_TRUE(renderer);
        EXPECT_NE(KivTesting::TakeLog().find(one.logged), std::string::npos);
        KivTesting::KeepLog(0);
        // The first round runs with the lack, then lifts it and moves the clock, so the second
        // sees what a retry finds.
        for (const uint32_t mode : {one.mode, one.later}) {
            ASSERT_EQ(Deliver(*renderer, picture.Get()), ZEL_S_OK);
            KivTesting::PumpMessages();
            EXPECT_EQ(GetMode(*renderer), mode);
            EXPECT_TRUE(ShowsScene(window.TakePicture(), {96, 64, 128, 96}, 3, 2));
            SetLacking(one.lacks, false);
            // The product is an int before it is widened: 1,800,000,000 fits, 36 minutes would
            // not.
            KivTesting::AdvanceTime(uint64_t{30 * 60'000'000});
            window.Erase();
        }
        window.SetRenderer(nullptr);
    }
}

// The host paints, and never sees that one way failed: the other takes over within the call.
TEST_F(Mishaps, WithoutAWindowTheOtherDrawerTakesOver) {
    const struct {
        const char* call;
        uint32_t then;
    } cases[]{
        {"d2d1.dll", KIV_RENDERER_GDI},
        {"GetProcAddress D2D1CreateFactory", KIV_RENDERER_GDI},
        {"ID2D1Factory::CreateDCRenderTarget", KIV_RENDERER_GDI},
        {"ID2D1DCRenderTarget::BindDC", KIV_RENDERER_GDI},
        {"ID2D1RenderTarget::CreateBitmap", KIV_RENDERER_GDI},
        {"ID2D1Bitmap::CopyFromMemory", KIV_RENDERER_GDI},
        {"ID2D1RenderTarget::EndDraw", KIV_RENDERER_GDI},
        {"GdipDrawImageRectRectI", KIV_RENDERER_DIRECT2D},  // which isn't asked
    };
    const HostWindow window(128, 96);
    const KivRenderRect whole{0, 0, 128, 96};
    for (const auto& one : cases) {
        for (const uint32_t type : kAcceptedTypes) {
            SCOPED_TRACE(testing::Message() << one.call << ", type " << type);
            // Armed before the renderer is made, because libraries and functions may be looked up
            // at creation as well as at the first draw.
            KivTesting::FailNext(one.call, Code(E_FAIL));
            KivPtr<IKivVideoRenderer> renderer;
            ASSERT_EQ(TorvaKivCreateWindowLessVideoRenderer(renderer.Out()), ZEL_S_OK);
            const auto painter = KivQuery<IKivVideoRenderWindowLess>(renderer.Get());
            ASSERT_EQ(Deliver(*renderer, MakeSample(*m_pool, MakeRenderFrame(type, 96, 64)).Get()), ZEL_S_OK);
            const HDC dc = GetDC(window.Get());
            // Where Direct2D fails, the other drawer takes over at 0 and still draws at 29; one
            // minute more gives Direct2D its turn again.
            for (const int minutes : {0, 29, 1}) {
                KivTesting::AdvanceTime(uint64_t{60'000'000} * static_cast<uint64_t>(minutes));
                window.Erase();
                EXPECT_EQ(painter->Draw(dc, &whole), ZEL_S_OK);
                EXPECT_TRUE(ShowsScene(window.TakePicture(), {96, 64, 128, 96}, 3, 2)) << minutes;
                EXPECT_EQ(GetMode(*renderer), minutes == 1 ? KIV_RENDERER_DIRECT2D : one.then);
            }
            ReleaseDC(window.Get(), dc);
            // In the last row the fault is still waiting, as Direct2D drew everything; it could
            // strike a later case if it weren't taken back.
            KivTesting::FailNext(one.call, 0, 0);
        }
    }
    // With both libraries gone there is nothing to fall back on, so creation itself fails and
    // hands out no renderer.
    SetLacking({{"d2d1.dll", 126}, {"gdiplus.dll", 126}}, true);
    KivPtr<IKivVideoRenderer> none;
    EXPECT_EQ(TorvaKivCreateWindowLessVideoRenderer(none.Out()), ZEL_E_FAIL);
    EXPECT_FALSE(none);
}

// It is made anew for every picture, but messages for the window come to an end.
TEST_F(Mishaps, ADeviceThatIsAlwaysLostLeavesTheWindowAlone) {
    const std::pair<size_t, Faults> cases[]{
        {kD3D11, {{kPresent11, Code(DXGI_ERROR_DEVICE_REMOVED)}}},
        {kD3D11, {{"IDXGISwapChain::ResizeBuffers", Code(DXGI_ERROR_DEVICE_REMOVED)}}},
        {kD3D9Ex, {{kPresent9, Code(D3DERR_DEVICELOST)}}},
    };
    const auto picture = MakeSample(*m_pool, MakeRenderFrame(zel::ZelI420, 96, 64));
    for (const auto& [drawn_by, faults] : cases) {
        HostWindow window(128, 96);
        const auto renderer = MakeRenderer(window, kWindowed[drawn_by].wanted);
        // Armed only now, so the renderer starts with a working device and loses it with the
        // pictures.
        SetLacking(faults, true);
        for (int i = 0; i < 5; ++i) {
            EXPECT_EQ(Deliver(*renderer, picture.Get()), ZEL_S_OK);
            // This returns only if a failed repaint stops asking for another one.
            KivTesting::PumpMessages();
        }
        SetLacking(faults, false);
        // Once the faults are lifted, two pictures must be enough for a right one in the window,
        // without waiting for the half hour.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(Deliver(*renderer, picture.Get()), ZEL_S_OK);
            KivTesting::PumpMessages();
        }
        EXPECT_TRUE(ShowsScene(window.TakePicture(), {96, 64, 128, 96}, 3, 2));
        window.SetRenderer(nullptr);
    }
}

}  // namespace
}  // namespace kivtest
