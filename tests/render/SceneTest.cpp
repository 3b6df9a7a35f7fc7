/*
 * Checks whole pictures by what the window finally shows. A sample goes to the renderer,
 * PlainDrawer puts it on the window or on the host's device context, and the window's pixels are
 * read back and compared with the expected scene. The renderer draws by itself in the first two
 * tests; in the last one it only tells the host, which then asks for the drawing.
 */
#include "DrawGeometry.h"
#include "RenderHost.h"

namespace kivtest {
namespace {

// The simplest drawer that shows something: 24-bit pictures, stretched, by GDI.
class PlainDrawer final : public CDraw2<int> {
public:
    explicit PlainDrawer(HWND window) : m_window(window) {}
    bool Init(HWND, IDrawHelper*) override { return true; }
    void UnInit() override {}
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                 const RECT* target) override {
        // Without a description the caller wants the last picture again. Nothing is kept here, so
        // it has to be handed over once more.
        if (!description) return KIV_DRAW_NEEDS_PICTURE;
        // Compressed and YUV types are turned down, so a picture in one of them shows only if it
        // is converted before it gets here.
        if (description->biCompression != BI_RGB) return KIV_DRAW_TYPE_REFUSED;
        // A device context from the caller stays the caller's; only one that was taken here is
        // released below.
        const HDC own = dc ? nullptr : GetDC(m_window);
        BITMAPINFO info{};
        info.bmiHeader = *description;
        StretchDIBits(dc ? dc : own, target->left, target->top, KivWidth(*target), KivHeight(*target), 0, 0,
                      KivWidth(*source), KivHeight(*source), frame, &info, DIB_RGB_COLORS, SRCCOPY);
        if (own) ReleaseDC(m_window, own);
        return KIV_DRAWN;
    }
    bool DrawBkgnd(HDC, const RECT*) override { return true; }
    void ReleaseFrameResources() override {}

private:
    const HWND m_window;
};

class Scene : public RenderTest {
protected:
    Scene() {
        // The other kinds yield null, so the renderer has to get past them to reach a drawer.
        GetDrawerFactories().make = [](DrawerKind kind, HWND window, IDrawHelper*) {
            const bool is_last = kind == DrawerKind::kGdi || kind == DrawerKind::kGdiPlus;
            return is_last ? std::make_unique<PlainDrawer>(window) : nullptr;
        };
    }
};

// From the producer's sample to the pixels of the window.
TEST_F(Scene, EveryTypeIsShownUprightInItsColours) {
    // 160x96 and 200x120 are both 5:3, so an upright picture has the window's shape. Turned by 90
    // degrees it is 96x160 and has not.
    const HostWindow window(200, 120);
    const KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window.Get());
    for (const uint32_t type : kAcceptedTypes) {
        for (const int rotation : {0, 90, 180, 270}) {
            // With 16 bytes between the rows, code that takes the width for the stride shows a
            // slanted picture.
            for (const uint32_t gap : {0u, 16u}) {
                SCOPED_TRACE(testing::Message()
                             << "type " << type << " rotation " << rotation << " gap " << gap);
                const KivPtr<IKivVideoSample> sample = MakeSample(
                    *m_pool, MakeRenderFrame(type, 160, 96), static_cast<uint32_t>(rotation), {.gap = gap});
                // Stops at a failure, because the window would still show the picture of the round
                // before.
                ASSERT_EQ(renderer->DeliverImage(sample.Get()), ZEL_S_OK);
                int32_t width = 0, height = 0;
                const auto picture = KivTesting::TakeWindowPicture(window.Get(), &width, &height);
                EXPECT_TRUE(ShowsScene(picture, {.frame_width = 160,
                                                 .frame_height = 96,
                                                 .window_width = 200,
                                                 .window_height = 120,
                                                 .rotation = rotation}));
            }
        }
    }
}

TEST_F(Scene, NativeSizeLiesInTheUpperLeftCornerOfTheBackground) {
    const HostWindow window(200, 120);
    const KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window.Get());
    const auto profile = KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
    // The window's size is taken from the picture just read, so the check also holds after the
    // window has been resized.
    const auto shows = [&](int frame_width, int frame_height, uint32_t background) {
        int32_t width = 0, height = 0;
        const auto picture = KivTesting::TakeWindowPicture(window.Get(), &width, &height);
        return ShowsScene(picture, {.frame_width = frame_width,
                                    .frame_height = frame_height,
                                    .window_width = width,
                                    .window_height = height,
                                    .mode = RenderMode::kNative,
                                    .background = background});
    };
    const auto deliver = [&](int width, int height) {
        const auto sample = MakeSample(*m_pool, MakeRenderFrame(zel::ZelI420, width, height));
        EXPECT_EQ(renderer->DeliverImage(sample.Get()), ZEL_S_OK);
    };
    // Colours go in as 0xBBGGRR, while the scene is checked as 0xRRGGBB: 0x665544 here is 0x445566
    // below.
    renderer->SetBKColor(0x665544);
    // Leaves picture all over the window, so that a background which isn't painted afterwards is
    // noticed.
    deliver(160, 96);  // all over the window
    renderer->SetAspectRatioMode(KIV_ASPECT_NATIVE_SIZE);
    deliver(160, 96);
    EXPECT_TRUE(shows(160, 96, 0x445566));
    renderer->SetBKColor(0x302010);
    deliver(160, 96);
    EXPECT_TRUE(shows(160, 96, 0x102030));
    // Rows 64 to 95 held picture until now and must become background again; after the next one,
    // columns 96 to 159 must too.
    deliver(160, 64);
    EXPECT_TRUE(shows(160, 64, 0x102030)) << "a lower picture";
    deliver(96, 64);
    EXPECT_TRUE(shows(96, 64, 0x102030)) << "a smaller picture";
    // Nothing is delivered after this, so the renderer has to paint from what it has. Of the 64
    // rows 50 fit, and 144 columns to the right are background.
    MoveWindow(window.Get(), 0, 0, 240, 50, TRUE);
    profile->OnWindowPositionChange();
    EXPECT_TRUE(shows(96, 64, 0x102030)) << "a window that is wider, and lower than the picture";
}

// The host paints into its own device context, wherever it wants to.
TEST_F(Scene, AHostPaintsThePicturesItself) {
    // Declared before the renderer and so destroyed after it, as the renderer is given a plain
    // pointer to it.
    struct Host final : IKivRenderWindowLessSink {
        void OnFrameArrived() override { ++arrived; }
        int arrived = 0;
    } host;
    const HostWindow window(200, 120);
    KivPtr<IKivVideoRenderer> renderer;
    ASSERT_EQ(CreateWindowLessVideoRenderer(renderer.Out()), ZEL_S_OK);
    const auto painter = KivQuery<IKivVideoRenderWindowLess>(renderer.Get());
    ASSERT_TRUE(painter);
    painter->SetSink(&host);
    const HDC dc = GetDC(window.Get());
    const KivRenderRect whole{0, 0, 200, 120};
    EXPECT_EQ(painter->Draw(dc, &whole), ZEL_S_OK) << "nothing yet";
    for (const uint32_t type : kAcceptedTypes) {
        SCOPED_TRACE(type);
        const KivPtr<IKivVideoSample> sample = MakeSample(*m_pool, MakeRenderFrame(type, 150, 90));
        ASSERT_EQ(renderer->DeliverImage(sample.Get()), ZEL_S_OK);
        ASSERT_EQ(painter->Draw(dc, &whole), ZEL_S_OK);
        int32_t width = 0, height = 0;
        const auto picture = KivTesting::TakeWindowPicture(window.Get(), &width, &height);
        EXPECT_TRUE(ShowsScene(
            picture, {.frame_width = 150, .frame_height = 90, .window_width = 200, .window_height = 120}));
    }
    EXPECT_EQ(renderer->DeliverImage(nullptr), ZEL_E_INVALIDARG);
    // One call for each accepted type and one for the null sample, so the number grows with
    // kAcceptedTypes.
    EXPECT_EQ(host.arrived, 9) << "also of what was refused";
    painter->SetSink(nullptr);
    // The sink is gone, but the painter still checks its arguments: both the device context and
    // the rectangle are needed.
    EXPECT_EQ(painter->Draw(nullptr, &whole), ZEL_E_INVALIDARG);
    EXPECT_EQ(painter->Draw(dc, nullptr), ZEL_E_INVALIDARG);
    ReleaseDC(window.Get(), dc);
}

}  // namespace
}  // namespace kivtest
