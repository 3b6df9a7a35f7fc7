/*
 * Tests the drawer that shows frames through DirectDraw 7 and Direct3D 7: what is seen, what it
 * answers, and how it copes when the display, the monitors or the memory change or fail. The
 * fixture makes one drawer for the window of DrawerTest. A test hands it a frame with Draw, may
 * ask for the same frame again with Redraw, and compares the window with a scene or with single
 * pixels. KivTesting plays the display: it sets modes, capabilities and monitors and lets chosen
 * calls fail. Tests that change capabilities make a new drawer afterwards.
 */
#include <random>

#include "AllocationCount.h"
#include "CDraw.h"
#include "DrawerTest.h"
#include "KivFaults.h"
#include "ddraw.h"

using namespace torva;

namespace kivtest {
namespace {

constexpr auto kLost = static_cast<uint32_t>(DDERR_SURFACELOST);

class Direct3D7Draw : public DrawerTest {
protected:
    // The last frame again.
    int32_t Redraw(int width, int height) {
        // No picture data goes in, so the drawer has to use what it kept. It answers
        // KIV_DRAW_NEEDS_PICTURE when it has nothing that fits.
        const RECT source{0, 0, width, height}, target = GetClient();
        return m_drawer->Draw(nullptr, nullptr, nullptr, &source, &target);
    }
    testing::AssertionResult Shows(const RenderCase& scene, int tolerance = 3) const {
        return ShowsScene(TakePicture(), scene, tolerance, GetBlur(scene));
    }

    // All that a drawer needs, but for the bits that are changed in one of the four words.
    static void SetCapabilities(size_t word, DWORD changed) {
        DWORD words[] = {
            DDCAPS_3D | DDCAPS_COLORKEY | DDCAPS_BLT | DDCAPS_BLTSTRETCH | DDCAPS_BLTCOLORFILL,
            DDCAPS2_CANRENDERWINDOWED, DDCKEYCAPS_SRCBLT,
            DDFXCAPS_BLTSHRINKX | DDFXCAPS_BLTSHRINKY | DDFXCAPS_BLTSTRETCHX | DDFXCAPS_BLTSTRETCHY};
        // XOR serves both ways: DDCAPS_3D is in word 0 and goes, DDCAPS_NOHARDWARE isn't and
        // comes, and 0 leaves all as it is.
        words[word] ^= changed;
        std::string text;
        for (const DWORD value : words) text += std::to_string(value) + " ";
        KivTesting::SetSystemValue("IDirectDraw7::GetCaps", text.c_str());
    }

    // Made before the test's body runs, so before the test can change the display. When a test
    // assigns another, the new drawer is made before the old one goes, and for a moment the window
    // has two.
    std::unique_ptr<CDraw> m_drawer = CreateDirect3D7Draw(m_window, nullptr);
};

TEST_F(Direct3D7Draw, ShowsTheSceneInEveryPlacement) {
    for (RenderCase scene : ListPlacements()) {
        scene.overlays = ListCornerOverlays();
        for (const uint32_t type : {zel::ZelBGR24, zel::ZelBGR24Flip}) {
            SCOPED_TRACE(Tell(scene) + ", type " + std::to_string(type));
            SetUp(*m_drawer, scene);
            const RenderFrame frame = MakeRenderFrame(type, scene.frame_width, scene.frame_height);
            EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
            EXPECT_TRUE(Shows(scene));
            EXPECT_EQ(Redraw(scene.frame_width, scene.frame_height), KIV_DRAWN);
            EXPECT_TRUE(Shows(scene)) << "drawn again";
            if (HasFailure()) return;
        }
    }
}

TEST_F(Direct3D7Draw, FollowsEveryChange) {
    ExpectFollowsEveryChange(*m_drawer, false);
}

// The mode changes under the drawer, which starts afresh.
TEST_F(Direct3D7Draw, ShowsTheSceneInEveryDisplayMode) {
    RenderCase scene{64, 48, 200, 90, RenderMode::kFit};
    // The frame becomes 120 x 90 in a window of 200 x 90, so 40 columns of background are seen on
    // each side.
    scene.background = 0x2040A0;
    scene.overlays = ListCornerOverlays();
    SetUp(*m_drawer, scene);
    // The tolerance is about one step of the coarsest channel: 255 / 31 is 8 for five bits, 255 /
    // 15 is 17 for four.
    const struct {
        const char* mode;
        int tolerance;
    } modes[] = {{"565", 8}, {"555", 8}, {"444", 17}, {"24", 3}, {"32", 3}};
    for (const auto& [mode, tolerance] : modes) {
        SCOPED_TRACE(mode);
        KivTesting::SetSystemValue("IDirectDraw7::GetDisplayMode", mode);
        for (const uint32_t type : {zel::ZelBGR24, zel::ZelBGR24Flip}) {
            EXPECT_EQ(Draw(*m_drawer, MakeRenderFrame(type, 64, 48), GetClient()), KIV_DRAWN);
            EXPECT_TRUE(Shows(scene, tolerance));
        }
    }
    KivTesting::SetSystemValue("IDirectDraw7::GetDisplayMode", "8");
    EXPECT_EQ(Draw(*m_drawer, MakeRenderFrame(zel::ZelBGR24, 64, 48), GetClient()), KIV_DRAW_FAILED);
    KivTesting::SetSystemValue("IDirectDraw7::GetDisplayMode", "32");
    EXPECT_EQ(Draw(*m_drawer, MakeRenderFrame(zel::ZelBGR24, 64, 48), GetClient()), KIV_DRAWN);
    EXPECT_TRUE(Shows(scene));
}

TEST_F(Direct3D7Draw, IsNoneWhereTheDisplayCantDoAll) {
    // The name is both the text looked for in the log and the verdict: where there is none, a
    // drawer is expected.
    const struct {
        size_t word;
        DWORD changed;
        const char* name;
    } cases[] = {{0, 0, nullptr},
                 {0, DDCAPS_NOHARDWARE, "has DDCAPS_NOHARDWARE"},
                 {0, DDCAPS_3D, "not has DDCAPS_3D"},
                 {0, DDCAPS_COLORKEY, "not has DDCAPS_COLORKEY"},
                 {2, DDCKEYCAPS_SRCBLT, "not has DDCKEYCAPS_SRCBLT"},
                 {0, DDCAPS_BLT, "not has DDCAPS_BLT"},
                 {0, DDCAPS_BLTCOLORFILL, "not has DDCAPS_BLTCOLORFILL"},
                 {0, DDCAPS_BLTSTRETCH, "not has DDCAPS_BLTSTRETCH"},
                 {3, DDFXCAPS_BLTSHRINKX, "not has DDFXCAPS_BLTSHRINKX"},
                 {3, DDFXCAPS_BLTSHRINKY, "not has DDFXCAPS_BLTSHRINKY"},
                 {3, DDFXCAPS_BLTSTRETCHX, "not has DDFXCAPS_BLTSTRETCHX"},
                 {3, DDFXCAPS_BLTSTRETCHY, "not has DDFXCAPS_BLTSTRETCHY"},
                 {1, DDCAPS2_CANRENDERWINDOWED, "not has DDCAPS2_CANRENDERWINDOWED"}};
    for (const auto& c : cases) {
        SetCapabilities(c.word, c.changed);
        KivTesting::KeepLog(0);
        EXPECT_EQ(CreateDirect3D7Draw(m_window, nullptr) != nullptr, !c.name) << (c.name ? c.name : "all");
        const std::string log = KivTesting::TakeLog();
        EXPECT_TRUE(!c.name || log.find(c.name) != std::string::npos) << log;
    }
    KivTesting::SetSystemValue("IDirectDraw7::GetCaps", nullptr);
    for (const char* call : {"DirectDrawCreateEx", "IDirectDraw7::GetCaps", "IDirectDraw7::GetDisplayMode",
                             "IDirectDraw7::SetCooperativeLevel", "IDirectDraw7::QueryInterface"}) {
        KivTesting::FailNext(call, 0x80004005);
        EXPECT_FALSE(CreateDirect3D7Draw(m_window, nullptr)) << call;
    }
}

TEST_F(Direct3D7Draw, FollowsTheWindowToAnotherMonitor) {
    // The second monitor takes x from 640 to 1440. At 610 the window, 64 wide, lies across the
    // edge, with 30 columns on the first and 34 on the second.
    KivTesting::SetMonitors({{0, 0, 640, 480, 0}, {640, -100, 800, 600, 1}}, {"one", "two"});
    const RenderCase scene{64, 48, 64, 48};
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, 64, 48);
    for (const int x : {0, 700, 610, 900, 10}) {
        MoveWindow(m_window, x, 20, 64, 48, FALSE);
        ASSERT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
        EXPECT_TRUE(Shows(scene)) << x;
        EXPECT_EQ(Redraw(64, 48), KIV_DRAWN);
    }
    MoveWindow(m_window, 700, 20, 64, 48, FALSE);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAW_NEEDS_PICTURE) << "the other monitor has none";
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    // The top of the second monitor goes from -100 to 0, so a window at y = 20 is 20 rows below it
    // and no longer 120. The mirror makes the new picture differ from the one that is already
    // there.
    KivTesting::SetMonitors({{0, 0, 640, 480, 0}, {640, 0, 800, 600, 1}}, {"one", "two"});
    m_drawer->SetEffect(KIV_DRAW_MIRROR);
    RenderCase mirrored = scene;
    mirrored.mirror = true;
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    EXPECT_TRUE(Shows(mirrored)) << "the monitor was moved";
    MoveWindow(m_window, 5000, 20, 64, 48, FALSE);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN) << "nobody sees it";
}

TEST_F(Direct3D7Draw, AnswersWhatTheRendererHasToDo) {
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, 64, 48);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAW_NEEDS_PICTURE) << "there was none yet";
    EXPECT_EQ(Draw(*m_drawer, MakeRenderFrame(zel::ZelBGRA32, 64, 48), GetClient()), KIV_DRAW_TYPE_REFUSED);
    // An empty target, 0 wide, is answered as drawn, yet it leaves nothing to redraw.
    EXPECT_EQ(Draw(*m_drawer, frame, {5, 5, 5, 9}), KIV_DRAWN);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAW_NEEDS_PICTURE) << "it was never drawn";
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAWN);

    // Another part of the frame isn't there.
    m_drawer->SetAspectRatioMode(KIV_DRAW_FILL);
    // Filling 30 x 90 takes only 48 * 30 / 90 = 16 columns of the frame, which isn't the part that
    // was kept.
    Resize(30, 90);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAW_NEEDS_PICTURE);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    m_drawer->SetAspectRatioMode(KIV_DRAW_USER);
    m_drawer->SetRects({0, 0, 40, 30}, {});
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    m_drawer->SetRects({8, 0, 48, 30}, {});
    EXPECT_EQ(Redraw(64, 48), KIV_DRAW_NEEDS_PICTURE) << "nor one of the same size";
    // A refused redraw doesn't throw away what is kept: the part from 0 to 40 is still there.
    m_drawer->SetRects({0, 0, 40, 30}, {});
    EXPECT_EQ(Redraw(64, 48), KIV_DRAWN);
    m_drawer->ReleaseFrameResources();
    EXPECT_EQ(Redraw(64, 48), KIV_DRAW_NEEDS_PICTURE);

    // The first two states are answered as drawn, though the test of the cooperative level fails;
    // the caller hears only of the third.
    const struct {
        HRESULT state;
        int32_t result;
    } states[] = {
        {DDERR_EXCLUSIVEMODEALREADYSET, KIV_DRAWN}, {DDERR_WRONGMODE, KIV_DRAWN}, {E_FAIL, KIV_DRAW_FAILED}};
    for (const auto& [state, result] : states) {
        KivTesting::FailNext("IDirectDraw7::TestCooperativeLevel", static_cast<uint32_t>(state));
        EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), result);
    }

    const RECT client = GetClient();
    for (const uint32_t state : {kLost, 0x80004005u}) {
        KivTesting::FailNext("IDirectDrawSurface7::Blt", state);
        EXPECT_EQ(m_drawer->DrawBkgnd(nullptr, &client), state == kLost);
    }

    // The words of SetCapabilities hold no bit for mirroring. A drawer can still be made with
    // them, but it fails when it has to mirror.
    SetCapabilities(0, 0);
    m_drawer = CreateDirect3D7Draw(m_window, nullptr);
    ASSERT_TRUE(m_drawer);
    m_drawer->SetEffect(KIV_DRAW_MIRROR);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAW_FAILED) << "this display can't mirror";
}

TEST_F(Direct3D7Draw, MakesDoWithSystemMemory) {
    RenderCase scene{64, 48, 64, 48};
    scene.overlays = ListCornerOverlays();
    SetUp(*m_drawer, scene);
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, 64, 48);
    // The first makes the surface that is seen.
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    // The new size calls for a new back buffer, which is thus the next surface to be created and
    // the one that fails.
    Resize(80, 60);
    scene.window_width = 80;
    scene.window_height = 60;
    KivTesting::KeepLog(2);
    KivTesting::FailNext("IDirectDraw7::CreateSurface", 0x8876017C);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    EXPECT_NE(KivTesting::TakeLog().find("CreateOffScreenSurface(BackBuffer) on video memory failed!"),
              std::string::npos);
    EXPECT_TRUE(Shows(scene)) << "textures have to change their memory too";
    KivTesting::KeepLog(2);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    EXPECT_EQ(KivTesting::TakeLog().find("Surface is created"), std::string::npos) << "once is enough";
    Resize(64, 48);
    scene.window_width = 64;
    scene.window_height = 48;
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    EXPECT_TRUE(Shows(scene)) << "back in video memory";
    // Two failures in a row are survived and three aren't, so Draw gives up after the third device
    // at the latest.
    KivTesting::FailNext("IDirect3D7::CreateDevice", 0x80004005, 2);
    Resize(80, 60);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    KivTesting::FailNext("IDirect3D7::CreateDevice", 0x80004005, 3);
    Resize(64, 48);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAW_FAILED);
}

TEST_F(Direct3D7Draw, PicturesOnTheFrameSurviveARedraw) {
    const RenderFrame frame = MakeGreyFrame(64, 48);
    KivDrawPicture picture{.picture = {KivPictureReference::kBitmap, MakeBitmap(0xFF0000)},
                           .flags = KIV_ON_THE_FRAME,
                           .x2 = 10,
                           .y2 = 10};
    // The window is twice the frame and mirrored: x from 0 to 10 becomes 0 to 20, then 108 to 128,
    // with 118 in its middle. The later picture, from 20 to 30, becomes 40 to 60 and then 68 to
    // 88, with 78 in its middle.
    Resize(128, 96);
    m_drawer->SetEffect(KIV_DRAW_MIRROR);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    // Without a picture on the frame no clean copy is kept, so the first one needs the frame
    // again. From the next Draw on there is such a copy, and pictures can be changed, moved to the
    // window or removed with a Redraw alone.
    m_drawer->AddPicture(1, picture);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAW_NEEDS_PICTURE) << "the frame wasn't kept without it";
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    EXPECT_EQ(GetPixel(118, 10), 0xFF0000u) << "mirrored and enlarged with the frame";
    EXPECT_EQ(GetPixel(10, 10), 0x808080u);
    picture.picture.handle = MakeBitmap(0x00FF00);
    picture.x1 = 20;
    picture.x2 = 30;
    m_drawer->AddPicture(1, picture);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAWN);
    EXPECT_EQ(GetPixel(118, 10), 0x808080u);
    EXPECT_EQ(GetPixel(78, 10), 0x00FF00u);
    picture.flags = 0;  // on the window now
    m_drawer->AddPicture(1, picture);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAWN);
    EXPECT_EQ(GetPixel(78, 10), 0x808080u);
    EXPECT_EQ(GetPixel(25, 5), 0x00FF00u);
    m_drawer->RemovePicture(1);
    EXPECT_EQ(Redraw(64, 48), KIV_DRAWN);
    EXPECT_EQ(GetPixel(25, 5), 0x808080u);
}

TEST_F(Direct3D7Draw, PicturesLookAsTheirKindSays) {
    KivTesting::SetSystemValue("IDirect3DDevice7::GetCaps", "32");  // square textures only
    m_drawer = CreateDirect3D7Draw(m_window, nullptr);
    // None of these three is square, so each leaves part of its square texture unfilled, which
    // must not be seen.
    const KivBitmap half = KivMakeBitmap(KivBitmapBits{3, 1, true, {0x80FF0000, 0x80FF0000, 0x00FF0000}});
    const KivBitmap two = KivMakeBitmap(KivBitmapBits{2, 1, false, {0xFF0000FF, 0xFF00FF00}});
    const KivBitmap rows = KivMakeBitmap(KivBitmapBits{1, 2, false, {0xFF112233, 0xFF445566}});
    const auto place = [](HBITMAP bitmap, float x, float width, COLORREF key) {
        return KivDrawPicture{{KivPictureReference::kBitmap, bitmap}, key, 0, x, 0, x + width, 10};
    };
    KivBitmap gone = KivMakeBitmap(KivBitmapBits{1, 1, false, {0}});
    m_drawer->AddPicture(0, place(gone.get(), 0, 64, kKivNoColorKey));
    m_drawer->AddPicture(1, place(half.get(), 0, 30, kKivNoColorKey));
    // A COLORREF has red in its lowest byte, so 0xFF0000 is blue, the left pixel of this bitmap,
    // and 0x00FF00 further down is green, the right one.
    m_drawer->AddPicture(2, place(two.get(), 30, 20, 0xFF0000));
    m_drawer->AddPicture(3, place(rows.get(), 50, 10, kKivNoColorKey));
    // Deleted before the first Draw: the drawer has to pass over it and still draw the others. It
    // alone would reach x = 62.
    gone.reset();
    const RenderFrame frame = MakeGreyFrame(64, 48);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    // The colour isn't multiplied by its alpha beforehand: red is 255 * 128 / 255 + 128 * 127 /
    // 255, about 192 or 0xC0, and green 128 * 127 / 255, about 64 or 0x40.
    EXPECT_EQ(GetPixel(5, 5), 0xC04040u) << "half transparent";
    EXPECT_EQ(GetPixel(25, 5), 0x808080u) << "wholly transparent";
    EXPECT_EQ(GetPixel(35, 5), 0x808080u) << "of the colour that isn't drawn";
    EXPECT_EQ(GetPixel(45, 5), 0x00FF00u);
    EXPECT_EQ(GetPixel(55, 2), 0x112233u);
    EXPECT_EQ(GetPixel(55, 7), 0x445566u) << "the lower row";
    EXPECT_EQ(GetPixel(62, 5), 0x808080u) << "the deleted one costs nobody anything";
    m_drawer->AddPicture(2, place(two.get(), 30, 20, 0x00FF00));
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    EXPECT_EQ(GetPixel(35, 5), 0x0000FFu);
    EXPECT_EQ(GetPixel(45, 5), 0x808080u) << "now this is the colour that isn't drawn";

    m_drawer = CreateDirect3D7Draw(m_window, nullptr);

    m_drawer->SetBkgnd(
        {.bktype = KivBackground::kPicture, .picture = {KivPictureReference::kBitmap, two.get()}});
    const RECT target = GetClient();
    EXPECT_TRUE(m_drawer->DrawBkgnd(nullptr, &target));
    EXPECT_EQ(GetPixel(10, 40), 0x0000FFu);
    EXPECT_EQ(GetPixel(50, 40), 0x00FF00u);
    m_drawer->SetBkgnd(
        {.bktype = KivBackground::kPicture, .picture = {KivPictureReference::kBitmap, MakeBitmap(0xABCDEF)}});
    EXPECT_TRUE(m_drawer->DrawBkgnd(nullptr, &target));
    EXPECT_EQ(GetPixel(10, 40), 0xABCDEFu);
    m_drawer->SetBkgnd({.color = 0x332211});
    EXPECT_TRUE(m_drawer->DrawBkgnd(nullptr, &target));
    EXPECT_EQ(GetPixel(10, 40), 0x112233u);
}

TEST_F(Direct3D7Draw, TakesNoMemoryForAFurtherPicture) {
    KivTesting::SwitchDrawing(false);
    Resize(1280, 720);
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, 1280, 720);
    EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    // Counted after the first Draw, which may still make its surfaces and buffers; the three that
    // follow may not add a large one.
    const uint64_t before = GetLargeAllocationCount();
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Draw(*m_drawer, frame, GetClient()), KIV_DRAWN);
    EXPECT_EQ(GetLargeAllocationCount(), before);
}

TEST_F(Direct3D7Draw, DoesntDisturbAnother) {
    ExpectNoneDisturbsAnother([](HWND window) { return CreateDirect3D7Draw(window, nullptr); }, false);
}

// Video memory loses its pixels before any call. A frame is shown all the same, and a redraw never shows junk.
TEST_F(Direct3D7Draw, LostSurfacesNeverShow) {
    constexpr const char* kCalls[] = {"IDirectDrawSurface7::IsLost", "IDirectDrawSurface7::Restore",
                                      "IDirectDrawSurface7::Blt",    "IDirectDrawSurface7::Lock",
                                      "IDirectDrawSurface7::Unlock", "IDirect3DDevice7::BeginScene",
                                      "IDirect3DDevice7::EndScene",  "IDirect3DDevice7::DrawPrimitive"};
    // The second one lies on its head.
    RenderFrame frames[] = {MakeRenderFrame(zel::ZelBGR24, 32, 24), MakeRenderFrame(zel::ZelBGR24Flip, 40, 24)};
    // The rows of this frame were made for the flipped type. Under the name of the other they are
    // read the other way round, so scene.flip goes with frame 1.
    frames[1].type = zel::ZelBGR24;
    const HBITMAP on_frame = MakeBitmap(0x456789);
    RenderCase scene{32, 24, 40, 30};
    scene.overlays = {{4, 14, 14, 5, false, false, true, true, 0xABCDEF}};
    SetUp(*m_drawer, scene);
    // A fixed seed gives the same choices on each run, which the counts at the end rely on.
    // Another call of random() anywhere in the loop shifts all that follow.
    std::mt19937 random(3);
    size_t frame = 0;
    float picture_width = 0;  // 0: there is none on the frame
    int redrawn = 0, refused = 0;
    for (int i = 0; i < 4000; ++i) {
        SCOPED_TRACE(i);
        const bool is_new = random() % 3 == 0;
        if (is_new) frame = random() % 2;
        scene.frame_width = frames[frame].width;
        scene.flip = frame == 1;
        if (random() % 8 == 0) {
            picture_width = 4 + static_cast<float>(random() % 5);
            m_drawer->AddPicture(9, {.picture = {KivPictureReference::kBitmap, on_frame},
                                     .flags = KIV_ON_THE_FRAME,
                                     .x2 = picture_width,
                                     .y2 = 4});
        }
        if (random() % 8 == 0) {
            m_drawer->RemovePicture(9);
            picture_width = 0;
        }
        // The first overlay stays; the picture on the frame is put in anew, scaled to the window.
        // At a frame width of 32, 4 pixels become 4 * 40 / 32 = 5, and its 4 rows become 4 * 30 /
        // 24 = 5.
        scene.overlays.resize(1);
        if (picture_width > 0)
            scene.overlays.push_back(
                {0, 0, picture_width * 40 / scene.frame_width, 5, false, false, false, false, 0x456789});
        const char* const call = kCalls[random() % std::size(kCalls)];
        const bool is_lost = random() % 4 == 0;
        if (is_lost) KivTesting::FailNext(call, kLost);
        const int32_t result = is_new ? Draw(*m_drawer, frames[frame], GetClient())
                                      : Redraw(frames[frame].width, frames[frame].height);
        KivClearFaults();  // a redraw may not come to that call
        // A new frame has to be drawn whatever fails. A Redraw may ask for the picture instead,
        // but has no other excuse.
        ASSERT_TRUE(result == KIV_DRAWN || (!is_new && result == KIV_DRAW_NEEDS_PICTURE)) << result << call;
        if (result != KIV_DRAWN) {
            ++refused;
            continue;
        }
        ASSERT_TRUE(Shows(scene)) << call;
        redrawn += !is_new;
    }
    EXPECT_GT(redrawn, 500);
    EXPECT_GT(refused, 100);

    // Those that never get their memory back are made anew.
    KivTesting::FailNext("IDirectDrawSurface7::IsLost", kLost);
    KivTesting::FailNext("IDirectDrawSurface7::Restore", 0x80004005, 100);
    EXPECT_EQ(Draw(*m_drawer, frames[frame], GetClient()), KIV_DRAWN);
    EXPECT_TRUE(Shows(scene));
}

}  // namespace
}  // namespace kivtest
