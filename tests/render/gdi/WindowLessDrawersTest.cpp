/*
 * Puts the GDI+ and Direct2D drawers, both made without a window, through faults planted with
 * FailNext. Creation must give null when a library, one of its functions or a first object can't
 * be had, and work again once the fault is spent. A Direct2D drawer that exists must survive a
 * failed call: that draw reports the failure, and a later one shows the picture.
 */
#include "CDraw.h"
#include "DrawerTest.h"

using namespace torva;

namespace kivtest {
namespace {

class WindowLessDrawers : public DrawerTest {};

TEST_F(WindowLessDrawers, AreNoneWithoutTheirLibrary) {
    for (const char* missing : {"gdiplus.dll", "GetProcAddress GdiplusStartup",
                                "GetProcAddress GdipDrawImageRectRectI", "GdiplusStartup"}) {
        KivTesting::FailNext(missing, 1);
        EXPECT_FALSE(CreateGDIPlusDrawer(nullptr)) << missing;
    }
    EXPECT_TRUE(CreateGDIPlusDrawer(nullptr));
    for (const char* missing : {"d2d1.dll", "GetProcAddress D2D1CreateFactory", "D2D1CreateFactory",
                                "ID2D1Factory::CreateDCRenderTarget"}) {
        KivTesting::FailNext(missing, 0x80004005);
        EXPECT_FALSE(CreateDirect2DDraw(nullptr)) << missing;
    }
    EXPECT_TRUE(CreateDirect2DDraw(nullptr));
}

TEST_F(WindowLessDrawers, Direct2DDrawsAgainAfterAnyFailure) {
    constexpr uint32_t kDeviceLost = 0x8899000C;
    const auto drawer = CreateDirect2DDraw(nullptr);
    const HDC dc = GetDC(m_window);
    int width = 64;
    for (const char* call : {"ID2D1DCRenderTarget::BindDC", "ID2D1RenderTarget::CreateBitmap",
                             "ID2D1Bitmap::CopyFromMemory", "ID2D1RenderTarget::EndDraw"}) {
        SCOPED_TRACE(call);
        width += 16;  // a new size takes a new bitmap
        const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24Flip, width, 48);
        KivTesting::FailNext(call, kDeviceLost);
        EXPECT_EQ(Draw(*drawer, frame, GetClient(), dc), KIV_DRAW_FAILED);
        // The fault was spent by the draw before, so the same frame must succeed now, with
        // whatever the drawer had to make anew.
        EXPECT_EQ(Draw(*drawer, frame, GetClient(), dc), KIV_DRAWN);
        const RenderCase scene{width, 48, 64, 48};
        EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene)));
    }
    // The new target can fail too.
    KivTesting::FailNext("ID2D1RenderTarget::EndDraw", kDeviceLost);
    // Both faults wait at once: EndDraw fails the first draw, making the new target fails the
    // second, and the third finds neither left.
    KivTesting::FailNext("ID2D1Factory::CreateDCRenderTarget", 0x80004005);
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, 64, 48);
    EXPECT_EQ(Draw(*drawer, frame, GetClient(), dc), KIV_DRAW_FAILED);
    EXPECT_EQ(Draw(*drawer, frame, GetClient(), dc), KIV_DRAW_FAILED);
    EXPECT_EQ(Draw(*drawer, frame, GetClient(), dc), KIV_DRAWN);
    ReleaseDC(m_window, dc);
}

}  // namespace
}  // namespace kivtest
