/*
 * Checks that the window shows the right picture whatever surfaces and conversions a card offers.
 * Show sets the card first, then makes a drawer, delivers one frame and compares the window with
 * m_frame, which may have become RGB by then. The tests run it over display formats, letters,
 * frame types and placements; the others look at smoothing, at a part that wasn't shown before and
 * at a target smaller than the window.
 */
#include "Direct3D9Renderer.h"

using namespace torva;

namespace kivtest {
namespace {

class Direct3D9Pictures : public Direct3D9Renderer {
protected:
    // Everything that the scene asks for, with a new drawer on these cards.
    void Show(const KivTesting::Direct3D9Cards& cards, uint32_t type, const RenderCase& scene) {
        KivTesting::SetDirect3D9Cards(cards);
        ASSERT_TRUE(MakeDrawer());
        SetUp(*m_drawer, scene);
        Place(0, 0, scene.window_width, scene.window_height);
        EXPECT_EQ(Deliver(type, scene.frame_width, scene.frame_height), KIV_DRAWN);
        // Five bits a colour give steps of 255 / 31, about 8, so the tolerance grows from 3 to 11.
        const bool coarse = cards.display == D3DFMT_R5G6B5 || cards.display == D3DFMT_X1R5G5B5;
        EXPECT_TRUE(ShowsKeptFrame(scene, coarse ? 11 : 3))
            << Tell(scene) << ", type " << type << ", display " << cards.display << ", surfaces "
            << testing::PrintToString(cards.surfaces);
    }
};

constexpr uint32_t kTypes[] = {zel::ZelI420, zel::ZelYV12,  zel::ZelNV12,
                               zel::ZelYUY2, zel::ZelBGR24, zel::ZelBGR24Flip};
const std::vector<std::string> kAllLetters{"I420", "IYUV", "YV12", "NV12", "IMC1", "IMC2", "IMC3", "IMC4",
                                           "YUY2", "YUNV", "V422", "YUYV", "UYVY", "Y422", "UYNV", "HDYC"};

// By a surface of these letters, where the card can do all with it.
bool IsTaken(uint32_t type, const std::string& letters) {
    if (type == zel::ZelNV12) return letters == "NV12";
    // IMC1 and IMC3 aren't among these, and YUY2 doesn't go by them either, so a card with nothing
    // else gets RGB.
    const bool planar = letters == "I420" || letters == "IYUV" || letters == "YV12" || letters == "NV12" ||
                        letters == "IMC2" || letters == "IMC4";
    if (type == zel::ZelI420 || type == zel::ZelYV12) return planar;
    return type != zel::ZelYUY2 || (!planar && letters.substr(0, 3) != "IMC");
}

TEST_F(Direct3D9Pictures, EveryCardShowsEveryFrame) {
    const RenderCase scenes[] = {{96, 64, 96, 64}, {64, 96, 150, 61, RenderMode::kFill}};
    std::vector<std::vector<std::string>> lists{{}, kAllLetters};
    for (const std::string& letters : kAllLetters) lists.push_back({letters});
    for (const D3DFORMAT display :
         {D3DFMT_X8R8G8B8, D3DFMT_A8R8G8B8, D3DFMT_R8G8B8, D3DFMT_R5G6B5, D3DFMT_X1R5G5B5}) {
        for (const auto& list : lists) {
            // Single letters are tried on one display format only. That makes 18 lists for the
            // first format and 2 for each of the other four.
            if (list.size() == 1 && display != D3DFMT_X8R8G8B8) continue;
            for (const uint32_t type : kTypes) {
                for (const RenderCase& scene : scenes) {
                    Show({.display = display, .surfaces = list, .conversions = list}, type, scene);
                    // RGB is asked about first, because any_of finds nothing in the empty list,
                    // and RGB must be taken there too.
                    const bool taken = type == zel::ZelBGR24 || type == zel::ZelBGR24Flip ||
                                       std::any_of(list.begin(), list.end(), [&](const std::string& letters) {
                                           return IsTaken(type, letters);
                                       });
                    EXPECT_EQ(m_frame->type == type, taken) << type << testing::PrintToString(list);
                    // Cards that can't do with a type what they say.
                    Show({.display = display, .surfaces = list, .conversions = {"NV12"}}, type, scene);
                    Show({.display = display, .surfaces = {"YUY2"}, .conversions = list}, type, scene);
                }
                // An ASSERT that fails in Show leaves only Show, so the loops have to be ended
                // here.
                if (HasFailure()) return;
            }
        }
    }
}

TEST_F(Direct3D9Pictures, LieWhereTheyAreWanted) {
    for (RenderCase scene : ListPlacements()) {
        // Widths that aren't multiples of 16 are tried as BGR24 only. With 96 in place of 90 these
        // placements are seen with the YUV types too.
        if (scene.frame_width == 90) scene.frame_width = 96;
        const bool odd = scene.frame_width % 16 != 0;
        for (const uint32_t type : {zel::ZelI420, zel::ZelNV12, zel::ZelYUY2, zel::ZelBGR24})
            if (!odd || type == zel::ZelBGR24)
                Show({.display = scene.mirror ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8,
                      .square_textures = scene.flip},
                     type, scene);
    }
}

TEST_F(Direct3D9Pictures, AreSmoothWhenEnlarged) {
    ASSERT_TRUE(MakeDrawer());
    Place(0, 0, 160, 40);
    RenderFrame frame = MakeGreyFrame(16, 16);
    // The 24 bytes are 8 of the 16 pixels in a row, black beside grey 0x80. Enlarged ten times the
    // edge lies at x 80, where smoothing gives about 0x40 and a hard edge would give 0 or 0x80.
    // Mirroring leaves the edge in its place.
    for (size_t row = 0; row < 16; ++row) std::fill_n(&frame.data[row * 48], 24, 0);
    for (const uint32_t effects : {0u, uint32_t{KIV_DRAW_MIRROR}}) {
        m_drawer->SetEffect(effects);
        EXPECT_EQ(Deliver(frame), KIV_DRAWN);
        const uint32_t middle = TakePicture()[20 * 160 + 80] & 0xFF;
        EXPECT_GT(middle, 0x20u);
        EXPECT_LT(middle, 0x60u);
    }
}

// What is kept of the last frame is the part that was shown.
TEST_F(Direct3D9Pictures, AnotherPartMayBeShownLater) {
    for (const uint32_t type : {zel::ZelI420, zel::ZelBGR24}) {
        RenderCase scene{96, 64, 150, 40, RenderMode::kFill};
        Show({}, type, scene);
        // At 150x40 the full width and about 26 rows were shown; at 40x150 it is all 64 rows and
        // about 17 columns. So rows are needed that weren't shown, and Redraw hands over the frame
        // again if the drawer asks.
        std::swap(scene.window_width, scene.window_height);
        Place(0, 0, scene.window_width, scene.window_height);
        EXPECT_EQ(Redraw(), KIV_DRAWN);
        EXPECT_TRUE(ShowsKeptFrame(scene));
    }
}

// A target that is smaller than the window, which keeps its background.
TEST_F(Direct3D9Pictures, KeepTheirOwnSize) {
    RenderCase scene{96, 64, 150, 110, RenderMode::kNative};
    scene.background = 0x204060;
    ASSERT_TRUE(MakeDrawer());
    SetUp(*m_drawer, scene);
    Place(0, 0, 150, 110);
    // There is no frame yet, so this fills the window with the background. What lies outside the
    // smaller target must keep it when the frame is drawn.
    EXPECT_EQ(Redraw(), KIV_DRAWN);
    m_target = {0, 0, 96, 64};
    EXPECT_EQ(Deliver(zel::ZelI420, 96, 64), KIV_DRAWN);
    EXPECT_TRUE(ShowsKeptFrame(scene));
}

}  // namespace
}  // namespace kivtest
