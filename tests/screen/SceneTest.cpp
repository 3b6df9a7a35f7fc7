/*
 * Puts each windowed drawer through 80 scenes, made of rotation, scaling mode and mirror and flip
 * effects, and expects the same picture from all. Arrange turns a RenderCase into calls on the
 * renderer, and PlaceOverlays works out where the overlays should appear. One renderer and one
 * window serve a drawer throughout, so settings left over from the scene before would show.
 */
#include "ScreenTest.h"

namespace kivtest {
namespace {

class Scene : public ScreenTest {
protected:
    static void Arrange(IKivVideoRenderer& renderer, const RenderCase& scene) {
        // Indexed by RenderMode, so the order must follow that enum.
        constexpr uint32_t kModes[]{KIV_ASPECT_STRETCH, KIV_ASPECT_FIT, KIV_ASPECT_FILL, KIV_ASPECT_NATIVE_SIZE,
                                    KIV_ASPECT_USER};
        // Edges become position and size: 16, 8, 56, 48 is passed on as 16, 8, 40, 40.
        const auto rect = [](const RenderBox& box) {
            return KivRenderRect{static_cast<int32_t>(box.left), static_cast<int32_t>(box.top),
                                 static_cast<int32_t>(box.GetWidth()), static_cast<int32_t>(box.GetHeight())};
        };
        const auto effect = KivQuery<IKivVideoRendererEffect>(&renderer);
        const uint32_t mirror = scene.mirror, flip = scene.flip;
        const KivRenderRect source = rect(scene.user_source), target = rect(scene.user_target);
        // The renderer wants the outer bytes the other way round: 0x204060 goes in as 0x604020.
        renderer.SetBKColor((scene.background & 255) << 16 | (scene.background & 0xFF00) |
                            scene.background >> 16);
        renderer.SetAspectRatioMode(kModes[static_cast<size_t>(scene.mode)]);
        renderer.SetRectForUserScalingMode(&source, &target);
        effect->SetEffect(KIV_EFFECT_MIRROR, &mirror);
        effect->SetEffect(KIV_EFFECT_FLIP, &flip);
    }

    // They lie over the window, but over a picture of native size there.
    std::vector<RenderOverlay> PlaceOverlays(const RenderCase& scene) const {
        // In other modes the overlays keep their flags and follow the window. At native size they
        // are resolved here against the turned picture, which at 90 or 270 degrees is 64 wide and
        // 96 high.
        if (scene.mode != RenderMode::kNative) return m_overlays;
        const bool turned = scene.rotation % 180 != 0;
        std::vector<RenderOverlay> placed;
        for (const RenderOverlay& overlay : m_overlays) {
            const RenderBox box = overlay.Place(turned ? scene.frame_height : scene.frame_width,
                                                turned ? scene.frame_width : scene.frame_height);
            placed.push_back(
                {box.left, box.top, box.right, box.bottom, false, false, false, false, overlay.color});
        }
        return placed;
    }

    const std::vector<RenderOverlay> m_overlays{{4, 5, 14, 12, false, false, false, false, 0x123456},
                                                {20, 4, 20, 10, false, true, false, false, 0x654321},
                                                {16, 14, 6, 5, true, true, true, true, 0xFEDCBA}};
};

// All that a host may ask for, one after the other of the same renderer, whose window changes meanwhile.
TEST_F(Scene, IsTheSameWhoeverDraws) {
    constexpr RenderMode kModes[]{RenderMode::kStretch, RenderMode::kFit, RenderMode::kFill,
                                  RenderMode::kNative, RenderMode::kUser};
    for (const DrawnBy& drawer : kWindowed) {
        SetLacking(drawer.lacks, true);
        HostWindow window(160, 120);
        HostPictures overlays;
        const auto renderer = MakeRenderer(window, drawer.wanted);
        ASSERT_TRUE(renderer);
        overlays.AddTo(*renderer, m_overlays);
        size_t number = 0;  // chooses the type, another one for each pair of the others
        for (const int rotation : {0, 90, 180, 270}) {
            for (const RenderMode mode : kModes) {
                for (const int effects : {0, 1, 2, 3}) {
                    // The division shifts the choice by one after eight scenes: 7 gives 7, 8 gives
                    // 9 and 16 gives 18, before the remainder is taken. Without it, a type count
                    // divisible by four would tie each type to one combination of effects.
                    const uint32_t type = kAcceptedTypes[(number + number / 8) % std::size(kAcceptedTypes)];
                    ++number;
                    SCOPED_TRACE(testing::Message()
                                 << drawer.name << ", type " << type << ", rotation " << rotation << ", mode "
                                 << static_cast<int>(mode) << ", effects " << effects);
                    RenderCase scene{96, 64, 160, 120, mode, rotation};
                    scene.mirror = (effects & 1) != 0;
                    scene.flip = (effects & 2) != 0;
                    scene.background = 0x204060;
                    // 40 by 40 pixels go to 80 by 60, so width and height are scaled differently.
                    scene.user_source = {16, 8, 16 + 40, 8 + 40};
                    scene.user_target = {10, 20, 10 + 80, 20 + 60};
                    scene.overlays = PlaceOverlays(scene);
                    // The window changes size here and back again in the next scene, so the
                    // renderer must cope with both.
                    if (effects == 3) {
                        scene.window_width = 128;
                        scene.window_height = 150;
                    }
                    MoveWindow(window.Get(), 0, 0, scene.window_width, scene.window_height, TRUE);
                    Arrange(*renderer, scene);
                    const auto sample =
                        MakeSample(*m_pool, MakeRenderFrame(type, 96, 64), static_cast<uint32_t>(rotation));
                    ASSERT_EQ(Deliver(*renderer, sample.Get()), ZEL_S_OK);
                    KivTesting::PumpMessages();
                    // Parts of coarse colours begin and end at multiples of four pixels.
                    EXPECT_TRUE(ShowsScene(window.TakePicture(), scene, 3, mode == RenderMode::kFill ? 5 : 2));
                }
            }
        }
        // A drawer that gave up on the way could be replaced, and its successor's right pictures
        // would hide that.
        EXPECT_EQ(GetMode(*renderer), drawer.reported);
        window.SetRenderer(nullptr);
        SetLacking(drawer.lacks, false);
    }
}

}  // namespace
}  // namespace kivtest
