/*
 * Runs one set of tests over three drawers, those of GDI, GDI+ and Direct2D, by way of a table
 * whose flags say where they differ. A test gets its drawer from the table's factory, hands it a
 * made frame and compares the window's pixels, the return codes or the allocation count with what
 * the flags lead one to expect. A drawer that shows its frame in the host's device context gets
 * that context from the test, which releases it before the picture is read back.
 */
#include "DrawerTest.h"

#include "AllocationCount.h"
#include "CDraw.h"

using namespace torva;

namespace kivtest {
namespace {

// What the drawers of this folder have in common.
struct Kind {
    // Becomes the last part of the test's name, so googletest wants it unique and made of letters,
    // digits or underscores.
    const char* name;
    std::unique_ptr<CDraw> (*make)(HWND window);
    bool into_host_dc;  // shows the frame alone
    bool has_alpha;     // takes 32 bits as well
    bool clears;        // to black, what the frame leaves free
};

constexpr Kind kKinds[] = {
    {"GDI", [](HWND window) { return CreateGDIDraw(window, nullptr); }, false, true, false},
    {"GDIPlus", [](HWND) { return CreateGDIPlusDrawer(nullptr); }, true, true, false},
    {"Direct2D", [](HWND) { return CreateDirect2DDraw(nullptr); }, true, false, true},
};

// googletest finds this through the namespace of the type; without it a failing parameter would be
// printed as raw bytes.
void PrintTo(const Kind& kind, std::ostream* out) {
    *out << kind.name;
}

class Drawers : public DrawerTest, public testing::WithParamInterface<Kind> {
protected:
    // The window's own colour, before anybody draws.
    void Paint(HDC dc, uint32_t color) const {
        // An opaque ExtTextOutW without text just fills the rectangle with the background colour,
        // so there is no brush to make and delete.
        const RECT all = GetClient();
        SetBkColor(dc, ToColor(color));
        ExtTextOutW(dc, 0, 0, ETO_OPAQUE, &all, nullptr, 0, nullptr);
    }
};

TEST_P(Drawers, ShowTheSceneInEveryPlacement) {
    const Kind& kind = GetParam();
    const auto drawer = kind.make(m_window);
    ASSERT_TRUE(drawer);
    std::vector<uint32_t> types{zel::ZelBGR24, zel::ZelBGR24Flip};
    if (kind.has_alpha) types.insert(types.end(), {zel::ZelBGRA32, zel::ZelBGRA32Flip});
    for (RenderCase scene : ListPlacements()) {
        if (kind.into_host_dc && (scene.mirror || scene.flip)) continue;
        if (!kind.into_host_dc) scene.overlays = ListCornerOverlays();
        for (const uint32_t type : types) {
            SCOPED_TRACE(Tell(scene) + ", type " + std::to_string(type));
            SetUp(*drawer, scene);
            const HDC dc = kind.into_host_dc ? GetDC(m_window) : nullptr;
            // Painting comes before the expected background turns black. The other way round the
            // window would be black already, and bars that a clearing drawer forgot would go
            // unnoticed.
            if (dc) Paint(dc, scene.background);
            if (kind.clears) scene.background = 0;
            const RenderFrame frame = MakeRenderFrame(type, scene.frame_width, scene.frame_height);
            EXPECT_EQ(Draw(*drawer, frame, GetClient(), dc), KIV_DRAWN);
            if (dc) ReleaseDC(m_window, dc);
            EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene)));
            // Stops at the first wrong picture, as later ones would bury its trace.
            if (HasFailure()) return;
        }
    }
}

TEST_P(Drawers, FollowEveryChange) {
    // The drawer is a temporary that lives until the call has returned.
    ExpectFollowsEveryChange(*GetParam().make(m_window), GetParam().into_host_dc);
}

TEST_P(Drawers, StayInsideTheTarget) {
    const Kind& kind = GetParam();
    const auto drawer = kind.make(m_window);
    constexpr uint32_t kAround = 0x998877;
    const RECT target{30, 20, 130, 100};
    for (const RenderMode mode : {RenderMode::kFit, RenderMode::kUser}) {
        RenderCase scene{64, 48, 100, 80, mode};
        SCOPED_TRACE(Tell(scene));
        // What the frame leaves free inside the target is black if the drawer clears; otherwise
        // the colour the host painted must still be there.
        scene.background = kind.clears ? 0 : kAround;
        scene.user_source = {0, 0, 64, 48};
        scene.user_target = {10, 10, 90, 70};
        SetUp(*drawer, scene);
        Resize(200, 150);
        const HDC dc = GetDC(m_window);
        Paint(dc, kAround);
        EXPECT_EQ(Draw(*drawer, MakeRenderFrame(zel::ZelBGR24, 64, 48), target, dc), KIV_DRAWN);
        EXPECT_TRUE(ReleaseDC(m_window, dc)) << "it is the host's";

        const std::vector<uint32_t> picture = TakePicture();
        std::vector<uint32_t> inside;
        size_t untouched = 0;
        for (int y = 0; y < 150; ++y) {
            for (int x = 0; x < 200; ++x) {
                const uint32_t pixel = picture[static_cast<size_t>(y * 200 + x)];
                // Right and bottom are exclusive, so 100x80 pixels are gathered row by row, as if
                // they were a whole window of that size.
                if (x >= target.left && x < target.right && y >= target.top && y < target.bottom)
                    inside.push_back(pixel);
                else
                    untouched += (pixel & 0xFFFFFF) == kAround;
            }
        }
        // Of 30000 pixels the target has 8000, so 22000 must still show the host's colour; a
        // single one drawn outside lowers the count.
        EXPECT_EQ(untouched, 200u * 150 - 100 * 80);
        EXPECT_TRUE(ShowsScene(inside, scene));
    }
}

TEST_P(Drawers, RefuseWhatTheyCantDraw) {
    const Kind& kind = GetParam();
    const auto drawer = kind.make(m_window);
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, 64, 48);
    const RECT source{0, 0, 64, 48}, target = GetClient(), nothing{5, 5, 5, 40}, reversed{40, 0, 5, 40};
    const HDC dc = GetDC(m_window);
    BITMAPINFOHEADER description = DescribeFrame(frame);
    EXPECT_EQ(drawer->Draw(nullptr, nullptr, dc, &source, &target), KIV_DRAW_NEEDS_PICTURE);
    // A target without width and one whose left edge lies beyond its right both count as drawn:
    // there is nothing to show, which is no error.
    EXPECT_EQ(drawer->Draw(frame.data.data(), &description, dc, &source, &nothing), KIV_DRAWN);
    EXPECT_EQ(drawer->Draw(frame.data.data(), &description, dc, &source, &reversed), KIV_DRAWN);
    description.biCompression = KivFourCC("I420");
    EXPECT_EQ(drawer->Draw(frame.data.data(), &description, dc, &source, &target), KIV_DRAW_TYPE_REFUSED);
    if (!kind.has_alpha) {
        description.biCompression = BI_RGB;
        description.biBitCount = 32;
        EXPECT_EQ(drawer->Draw(frame.data.data(), &description, dc, &source, &target), KIV_DRAW_TYPE_REFUSED);
    }
    // By the table this holds for GDI alone: GDIPlus takes 32 bits as well, but draws into the
    // host's context.
    EXPECT_EQ(drawer->WantsAlpha(), kind.has_alpha && !kind.into_host_dc);
    EXPECT_TRUE(drawer->IsFourCCSupported(0));
    EXPECT_FALSE(drawer->IsFourCCSupported(KivFourCC("NV12")));
    ReleaseDC(m_window, dc);
    for (const uint32_t pixel : TakePicture()) ASSERT_EQ(pixel, 0xFF000000) << "something was drawn";
}

TEST_P(Drawers, TakeNoMemoryForAFurtherPicture) {
    const Kind& kind = GetParam();
    const auto drawer = kind.make(m_window);
    KivTesting::SwitchDrawing(false);
    Resize(1280, 720);
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, 1280, 720);
    const HDC dc = GetDC(m_window);
    EXPECT_EQ(Draw(*drawer, frame, GetClient(), dc), KIV_DRAWN);
    // Counted after the first picture, which may still set up buffers; the three that follow have
    // the same size and must do with those.
    const uint64_t before = GetLargeAllocationCount();
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Draw(*drawer, frame, GetClient(), dc), KIV_DRAWN);
    EXPECT_EQ(GetLargeAllocationCount(), before);
    ReleaseDC(m_window, dc);
}

TEST_P(Drawers, DontDisturbOneAnother) {
    ExpectNoneDisturbsAnother(GetParam().make, GetParam().into_host_dc);
}

INSTANTIATE_TEST_SUITE_P(All, Drawers, testing::ValuesIn(kKinds),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace kivtest
