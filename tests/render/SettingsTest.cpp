/*
 * Checks that what a host sets reaches the drawer, and every later drawer as well. ToldDrawer
 * draws nothing; it writes each call into a map of strings that belongs to the fixture, and the
 * tests compare that map with what they set through the renderer's interfaces. Values are written
 * as text and calls are counted in stars. As a new drawer empties the map, it always tells of the
 * newest drawer alone.
 */
#include <map>

#include "HostBitmap.h"
#include "RenderHost.h"

namespace kivtest {
namespace {

// What a drawer was told, by name.
using Told = std::map<std::string, std::string>;

std::string Text(const RECT& rect) {
    return std::to_string(rect.left) + "," + std::to_string(rect.top) + "," + std::to_string(rect.right) + "," +
           std::to_string(rect.bottom);
}

class ToldDrawer final : public CDraw2<int> {
public:
    // Forgets what the drawer before was told. After a change of drawers the map is therefore
    // complete only if the new one was told everything again.
    explicit ToldDrawer(Told& told) : m_told(told) { m_told = {}; }
    bool Init(HWND, IDrawHelper*) override { return true; }
    void UnInit() override {}
    int32_t Draw(const uint8_t*, const BITMAPINFOHEADER*, HDC, const RECT*, const RECT*) override {
        m_told["draws"] += "*";
        return KIV_DRAWN;
    }
    bool DrawBkgnd(HDC, const RECT*) override {
        m_told["backgrounds"] += "*";
        return true;
    }
    void ReleaseFrameResources() override { m_told["releases"] += "*"; }
    bool AddPicture(uint32_t id, const KivDrawPicture& picture) override {
        // Reads the bits back from the bitmap the drawer was given, so the record shows its
        // content and not just its handle. The first pixel stands for all, without its alpha:
        // 0x112233 is written as 1122867.
        const KivBitmapBits bits = KivReadPicture(picture.picture);
        m_told["picture " + std::to_string(id)] =
            std::to_string(bits.width) + "x" + std::to_string(bits.height) +
            (bits.has_alpha ? " alpha " : " ") +
            std::to_string(bits.pixels.empty() ? 0 : bits.pixels[0] & 0xFFFFFF) + " flags " +
            std::to_string(picture.flags) + " at " + std::to_string(int(picture.x1)) + "," +
            std::to_string(int(picture.y1)) + "," + std::to_string(int(picture.x2)) + "," +
            std::to_string(int(picture.y2));
        m_handles[id] = picture.picture.handle;
        return true;
    }
    // Removes the entry instead of noting the call, so the map holds the pictures that are there
    // now.
    void RemovePicture(uint32_t id) override { m_told.erase("picture " + std::to_string(id)); }
    void SetBkgnd(const KivBackground& background) override {
        m_told["color"] = std::to_string(background.color);
    }
    void SetAspectRatioMode(uint32_t mode) override { m_told["mode"] = std::to_string(mode); }
    void SetEffect(uint32_t effects) override { m_told["effects"] = std::to_string(effects); }
    void SetRects(const RECT& source, const RECT& target) override {
        m_told["rects"] = Text(source) + " " + Text(target);
    }
    void SetImmersiveShare(bool on) override { m_told["immersive"] = on ? "1" : "0"; }

    // Shared by all drawers, so a test can read a handle without having the drawer.
    static inline std::map<uint32_t, void*> m_handles;

private:
    Told& m_told;
};

class Settings : public RenderTest {
protected:
    // The factory has to be in place before the renderer is made, or the renderer would not get a
    // ToldDrawer.
    Settings() {
        GetDrawerFactories().make = [this](DrawerKind, HWND, IDrawHelper*) {
            return std::make_unique<ToldDrawer>(m_told);
        };
        m_renderer = MakeRenderer(m_window.Get());
        m_profile = KivQuery<IKivVideoRendererWinProfile>(m_renderer.Get());
        m_effect = KivQuery<IKivVideoRendererEffect>(m_renderer.Get());
    }

    // Declared first and so destroyed last: drawers hold a reference to it for as long as the
    // renderer lives.
    Told m_told;
    const HostWindow m_window;
    KivPtr<IKivVideoRenderer> m_renderer;
    KivPtr<IKivVideoRendererWinProfile> m_profile;
    KivPtr<IKivVideoRendererEffect> m_effect;
};

// One colour all over, with full alpha in each pixel whatever has_alpha says.
KivBitmap MakeHostBitmap(int32_t width, int32_t height, uint32_t color, bool has_alpha) {
    return KivMakeBitmap(
        KivBitmapBits{width, height, has_alpha,
                      std::vector<uint32_t>(static_cast<size_t>(width * height), 0xFF000000 | color)});
}

TEST_F(Settings, ReachTheDrawerAndEachAfterIt) {
    const uint32_t on = 1, off = 0;
    // These are position and size, while drawers get edges: 1,2,30,40 becomes 1,2,31,42. The
    // target's right edge would be 5 + INT32_MAX, which overflows, so it stays at 2147483647.
    const KivRenderRect source{1, 2, 30, 40}, target{5, 6, INT32_MAX, 80};
    KivBitmap tag = MakeHostBitmap(4, 3, 0x112233, false);
    const KivBitmap logo = MakeHostBitmap(2, 2, 0x445566, true);
    // Of the flags 0xFF only the low four bits reach the drawer, as 15.
    const KivRenderPicture tag_picture{tag.get(), 0xFF, 10, 20, 30, 40},
        logo_picture{logo.get(), 0, 1, 2, 3, 4};
    EXPECT_EQ(m_renderer->AddRenderPicture(7, &tag_picture), ZEL_S_OK);
    EXPECT_EQ(m_renderer->AddRenderPicture(3, &logo_picture), ZEL_S_OK);
    EXPECT_EQ(m_renderer->AddRenderPicture(5, &logo_picture), ZEL_S_OK);
    EXPECT_EQ(m_renderer->RemoveRenderPicture(5), ZEL_S_OK);
    // Removing a picture that was never added is no error.
    EXPECT_EQ(m_renderer->RemoveRenderPicture(99), ZEL_S_OK);
    // The drawers made later still get this picture, so the renderer must have a copy of its own.
    tag.reset();  // the host's own business
    EXPECT_EQ(m_renderer->SetBKColor(0x102030), ZEL_S_OK);
    EXPECT_EQ(m_renderer->SetAspectRatioMode(KIV_ASPECT_USER), ZEL_S_OK);
    EXPECT_EQ(m_renderer->SetRectForUserScalingMode(&source, &target), ZEL_S_OK);
    EXPECT_EQ(m_profile->SetOption(KIV_RENDER_IMMERSIVE_SHARE, &on), ZEL_S_OK);
    // An option that isn't known is accepted too, and leaves no trace in the map.
    EXPECT_EQ(m_profile->SetOption(7, &off), ZEL_S_OK);
    // Effects add up, and each is switched by itself: with flip on, mirror on and flip off again,
    // mirror's 1 is left.
    EXPECT_EQ(m_effect->SetEffect(KIV_EFFECT_FLIP, &on), ZEL_S_OK);
    EXPECT_EQ(m_effect->SetEffect(KIV_EFFECT_MIRROR, &on), ZEL_S_OK);
    EXPECT_EQ(m_effect->SetEffect(KIV_EFFECT_FLIP, &off), ZEL_S_OK);

    const Told expected{{"picture 3", "2x2 alpha 4478310 flags 0 at 1,2,3,4"},
                        {"picture 7", "4x3 1122867 flags 15 at 10,20,30,40"},
                        {"color", "1056816"},
                        {"mode", "3"},
                        {"rects", "1,2,31,42 5,6,2147483647,86"},
                        {"immersive", "1"},
                        {"effects", "1"}};
    // The exchange leaves an empty entry behind, which would still make the maps differ; hence the
    // erase.
    EXPECT_EQ(std::exchange(m_told["backgrounds"], {}), "*") << "the rectangles show at once";
    m_told.erase("backgrounds");
    EXPECT_EQ(m_told, expected);
    EXPECT_EQ(m_profile->SetRendererMode(KIV_RENDERER_GDI), ZEL_S_OK);
    EXPECT_EQ(m_told, expected) << "a lower level's drawer";
    EXPECT_EQ(m_profile->OnDisplayChange(), ZEL_S_OK);
    EXPECT_EQ(m_told, expected) << "one for another display";

    EXPECT_EQ(m_effect->ClearEffect(), ZEL_S_OK);
    EXPECT_EQ(m_told["effects"], "0");
    uint32_t mode = 0;
    EXPECT_EQ(m_renderer->GetAspectRatioMode(&mode), ZEL_S_OK);
    EXPECT_EQ(mode, uint32_t{KIV_ASPECT_USER});
    KivRenderPicture found{};
    EXPECT_EQ(m_renderer->GetRenderPictureDesc(7, &found), ZEL_S_OK);
    // All bytes are compared: the flags are still 0xFF and the handle is the host's, though that
    // bitmap is long gone.
    EXPECT_EQ(std::memcmp(&found, &tag_picture, sizeof(found)), 0) << "as the host gave it";
    EXPECT_EQ(m_renderer->GetRenderPictureDesc(5, &found), ZEL_E_FAIL);
}

// A name tag that only moves keeps what drawers made of it.
TEST_F(Settings, APictureIsNewWhenItsBitsAre) {
    const KivBitmap first = MakeHostBitmap(4, 3, 1, true), same = MakeHostBitmap(4, 3, 1, true),
                    other = MakeHostBitmap(4, 3, 2, true);
    const auto add = [&](const KivBitmap& bitmap) {
        const KivRenderPicture picture{bitmap.get(), 0, 1, 2, 3, 4};
        EXPECT_EQ(m_renderer->AddRenderPicture(1, &picture), ZEL_S_OK);
        // The handle the drawer got last for picture 1; it is compared here and not used.
        return ToldDrawer::m_handles[1];
    };
    void* const handle = add(first);
    EXPECT_NE(handle, first.get());
    // Another bitmap with equal bits counts as the same picture, so the drawer's handle stays. One
    // pixel value changed from 1 to 2 makes a new one.
    EXPECT_EQ(add(same), handle);
    EXPECT_NE(add(other), handle);
    // Counted just before the removal, so the difference is the renderer's own copy being freed.
    const uint32_t objects = KivTesting::CountDrawingObjects();
    EXPECT_EQ(m_renderer->RemoveRenderPicture(1), ZEL_S_OK);
    EXPECT_EQ(KivTesting::CountDrawingObjects(), objects - 1);
}

TEST_F(Settings, NothingAndNonsenseAreRefused) {
    const uint32_t on = 1;
    const KivRenderRect rect{0, 0, 1, 1};
    uint32_t size = 0;
    KivBitmap gone = MakeHostBitmap(4, 3, 1, true);
    KivRenderPicture picture{nullptr, 0, 1, 2, 3, 4};
    EXPECT_EQ(m_renderer->AddRenderPicture(1, nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_renderer->AddRenderPicture(1, &picture), ZEL_E_INVALIDARG);
    picture.bitmap = gone.get();
    // The handle was good once. No bitmap may be made between this and the next call, since the
    // system could give the same handle out again.
    gone.reset();
    EXPECT_EQ(m_renderer->AddRenderPicture(1, &picture), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_renderer->GetRenderPictureDesc(1, nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_renderer->SetAspectRatioMode(5), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_renderer->GetAspectRatioMode(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_renderer->SetRectForUserScalingMode(&rect, nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_renderer->SetRectForUserScalingMode(nullptr, &rect), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_renderer->GetRenderSize(&size, nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_profile->SetOption(KIV_RENDER_IMMERSIVE_SHARE, nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_effect->SetEffect(3, &on), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_effect->SetEffect(KIV_EFFECT_FLIP, nullptr), ZEL_E_INVALIDARG);
    // The refused 5 has not reached the drawer, which still has the mode it was told at its start.
    EXPECT_EQ(m_told["mode"], "0");
    // Not null at first, so the check below sees that a failed query clears it.
    void* found = this;
    EXPECT_EQ(m_renderer->QueryInterface(IKivVideoRenderWindowLess::kIid, &found), ZEL_E_NOINTERFACE);
    EXPECT_EQ(found, nullptr);
}

TEST_F(Settings, PicturesMayWaitForTheHost) {
    const KivPtr<IKivVideoSample> sample = MakeSample(*m_pool, MakeRenderFrame(zel::ZelI420, 32, 16));
    m_profile->UpdateOnlyViaReDraw(1);
    EXPECT_EQ(m_renderer->DeliverImage(sample.Get()), ZEL_S_OK);
    // Reading a missing entry gives an empty string, which here means that no draw came.
    EXPECT_EQ(m_told["draws"], "");
    EXPECT_EQ(m_told["releases"], "*") << "what it has is old now";
    EXPECT_EQ(m_renderer->Redraw(), ZEL_S_OK);
    EXPECT_EQ(m_told["draws"], "*");
    EXPECT_EQ(m_renderer->ClearStream(), ZEL_S_OK);
    EXPECT_EQ(m_renderer->Redraw(), ZEL_S_OK);
    // One draw was there before, so the last Redraw adds one star, and it may be to either of the
    // two.
    EXPECT_EQ(m_told["draws"] + m_told["backgrounds"], "**");
    EXPECT_EQ(CountSamples(*m_pool), 1u) << "the test's own";
}

}  // namespace
}  // namespace kivtest
