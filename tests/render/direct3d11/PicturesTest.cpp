/*
 * Tests pictures that are laid over the video: where they lie, in what order, how they mix with it
 * and what happens to those that cannot be drawn. A test arranges a scene, adds pictures under
 * numbers, draws a frame and compares the window with what the scene predicts or with single
 * pixels. The bitmaps belong to the fixture and the drawer gets their bare handles, so they must
 * outlive it.
 */
#include "Direct3D11Test.h"

using namespace torva;

namespace kivtest {
namespace {

class Direct3D11Pictures : public Direct3D11Test {
protected:
    // The order matters: the drawer still refers to the bitmaps, and by default the members
    // declared later, the bitmaps, would end first.
    ~Direct3D11Pictures() override {
        m_drawer.reset();
        m_bitmaps.clear();
    }

    // Makes a bitmap of 2 by 2 equal pixels, so stretching it cannot change its colour. The result
    // does not own it; m_bitmaps does.
    KivDrawPicture MakePicture(uint32_t color, bool has_alpha = true) {  // 0xAARRGGBB
        m_bitmaps.push_back(KivMakeBitmap({2, 2, has_alpha, {color, color, color, color}}));
        return {.picture = {KivPictureReference::kBitmap, m_bitmaps.back().get()}};
    }

    std::unique_ptr<CDraw> m_drawer = MakeDrawer();
    std::vector<KivBitmap> m_bitmaps;
};

TEST_F(Direct3D11Pictures, LieAtTheirAnchorsTheLaterOnesAbove) {
    RenderCase scene{64, 48, 160, 120};
    Arrange(*m_drawer, scene);
    // The flags say which edges count from the right or the bottom. In the window of 160 by 120
    // the last one reaches from 30 to 160 - 40 = 120 across and from 20 to 120 - 20 = 100 down.
    scene.overlays = {{10, 10, 50, 40, false, false, false, false, 0x123456},
                      {50, 8, 10, 30, true, true, false, false, 0x654321},
                      {10, 40, 60, 10, false, false, true, true, 0xABCDEF},
                      {60, 50, 8, 12, true, true, true, true, 0xFEDCBA},
                      {30, 20, 40, 20, false, true, false, true, 0x0F0F0F}};  // over parts of all others
    std::vector<KivDrawPicture> pictures;
    for (uint32_t i = 0; i < scene.overlays.size(); ++i) {
        pictures.push_back(MakePicture(0xFF000000 | scene.overlays[i].color));
        m_drawer->AddPicture(i, PlacePicture(pictures[i], scene.overlays[i]));
    }
    const RenderFrame frame = MakeRenderFrame(zel::ZelI420, 64, 48);
    ASSERT_EQ(Draw(*m_drawer, frame), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene)));

    // A picture that moves keeps its texture.
    scene.overlays[0].x2 = 100;
    m_drawer->AddPicture(0, PlacePicture(pictures[0], scene.overlays[0]));
    // If moving made a new texture, this would fail and the picture would be missing. The failure
    // stays unspent and is withdrawn below, before a new device needs textures.
    KivTesting::FailNext("ID3D11Device::CreateTexture2D", static_cast<uint32_t>(E_OUTOFMEMORY));
    ASSERT_EQ(Draw(*m_drawer, frame), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene)));
    KivTesting::FailNext("ID3D11Device::CreateTexture2D", 0, 0);

    // They outlive their device, and lie on the background too.
    KivTesting::FailNext("IDXGISwapChain::Present", static_cast<uint32_t>(DXGI_ERROR_DEVICE_REMOVED));
    EXPECT_EQ(Draw(*m_drawer, frame), KIV_DRAWN);
    // Clears the window, so that what is compared next was surely drawn by the new device.
    Erase();
    ASSERT_EQ(Draw(*m_drawer, frame), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene)));
    // A COLORREF has blue on top: 0x00FF8040 is red 0x40, green 0x80, blue 0xFF, which GetPixel
    // gives as 0x4080FF.
    m_drawer->SetBkgnd({.color = 0x00FF8040});
    const RECT client = GetClient();
    ASSERT_TRUE(m_drawer->DrawBkgnd(nullptr, &client));
    EXPECT_EQ(GetPixel(2, 2), 0x4080FFu);
    EXPECT_EQ(GetPixel(12, 12), 0x123456u);

    for (uint32_t i = 0; i < scene.overlays.size(); ++i) m_drawer->RemovePicture(i);
    // Removing a number that was never added must do no harm.
    m_drawer->RemovePicture(77);
    scene.overlays.clear();
    ASSERT_EQ(Draw(*m_drawer, frame), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene)));
}

TEST_F(Direct3D11Pictures, AlphaSaysHowMuchOfTheVideoShows) {
    const RenderCase scene{64, 48, 64, 48};
    Arrange(*m_drawer, scene);
    // Alpha 0x80 is 128 of 255, over red 200, green 100 and blue 50. On the red frame this gives
    // red (200 * 128 + 255 * 127) / 255 = 227, green 50 and blue 25.
    m_drawer->AddPicture(1, PlacePicture(MakePicture(0x80C86432), {0, 0, 8, 8, false, false, false, false, 0}));
    RenderFrame frame = MakeRenderFrame(zel::ZelBGRA32, 64, 48);
    for (size_t i = 3; i < frame.data.size(); i += 4) frame.data[i] = 0;  // as shared screens may have it
    // The second frame must look like the first: mixing starts from the video again, not from the
    // earlier result.
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(Draw(*m_drawer, frame), KIV_DRAWN);
        EXPECT_EQ(GetPixel(20, 4), 0x00FF00u) << "a frame's own alpha counts for nothing";
        const uint32_t mixed = GetPixel(3, 3);  // with the frame's 0xFF0000
        EXPECT_NEAR(mixed >> 16, (200 * 128 + 255 * 127) / 255, 1);
        EXPECT_NEAR(mixed >> 8 & 255, 100 * 128 / 255, 1);
        EXPECT_NEAR(mixed & 255, 50 * 128 / 255, 1);
    }
}

TEST_F(Direct3D11Pictures, ThoseThatCannotBeDrawnHideNoOthers) {
    const RenderCase scene{64, 48, 64, 48};
    Arrange(*m_drawer, scene);
    const RenderOverlay place{0, 0, 8, 8, false, false, false, false, 0};
    KivDrawPicture keyed = MakePicture(0xFF112233);
    // A colour key together with a bitmap of 32 bits is refused, and the log line below tells of
    // it.
    keyed.color_key = 0;
    m_drawer->AddPicture(2, PlacePicture(keyed, place));
    m_drawer->AddPicture(3, PlacePicture({}, place));  // no bitmap
    m_drawer->AddPicture(
        4, PlacePicture(MakePicture(0xFF112233), {30, 0, 20, 8, false, false, false, false, 0}));  // reversed
    // The one good picture comes after the three others and must still appear. Its bitmap has no
    // alpha, so it covers the video fully.
    m_drawer->AddPicture(
        5, PlacePicture(MakePicture(0xFF445566, false), {40, 40, 60, 46, false, false, false, false, 0}));
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGRA32, 64, 48);
    KivTesting::KeepLog(1);
    // Several frames, since the refused bitmap must not be tried again with each of them.
    for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(Draw(*m_drawer, frame), KIV_DRAWN);
        EXPECT_EQ(GetPixel(4, 4), 0xFF0000u);
        EXPECT_EQ(GetPixel(25, 4), 0x00FF00u);
        EXPECT_EQ(GetPixel(50, 43), 0x445566u);
    }
    const std::string log = KivTesting::TakeLog();
    const std::string refused =
        "CreateTextureFromHBITMAP  parameter error, ds.dsBm.bmBitsPixel = 32, clrkey = ";
    const size_t first = log.find(refused);
    EXPECT_NE(first, std::string::npos);
    EXPECT_EQ(log.find(refused, first + 1), std::string::npos) << "it is looked at once";
}

}  // namespace
}  // namespace kivtest
