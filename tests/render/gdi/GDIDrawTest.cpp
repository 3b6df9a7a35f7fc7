/*
 * Tests what the GDI drawer does beyond showing a frame: numbered pictures laid over it, the
 * background, failing system calls and the choice of a stretch mode. The fixture makes a drawer
 * for its window; a test adds pictures or sets a background, draws, and looks at single pixels of
 * the window. Failures are armed by the name of the system call just before a drawing, and the
 * stretch mode is read from the log, where it appears only when it changes.
 */
#include <cstring>

#include "DrawerTest.h"

using namespace torva;

namespace kivtest {
namespace {

class GDIDraw : public DrawerTest {
protected:
    // 10x10 pixels at this place.
    static KivDrawPicture Place(KivPictureReference reference, float x, float y) {
        // The far edges are exclusive: a picture at 40 covers columns 40 to 49.
        return {.picture = reference, .x1 = x, .y1 = y, .x2 = x + 10, .y2 = y + 10};
    }
    static KivDrawPicture Place(HBITMAP bitmap, float x, float y) {
        return Place({KivPictureReference::kBitmap, bitmap}, x, y);
    }

    // Initialised after the base class and destroyed before it, so the window must exist once the
    // base is constructed; one made later, in googletest's SetUp, would be too late.
    std::unique_ptr<CDraw> m_drawer = CreateGDIDraw(m_window, nullptr);
};

TEST_F(GDIDraw, PicturesLookAsTheirKindSays) {
    // A packed picture of one row; the colours lie right behind the header.
    struct {
        BITMAPINFOHEADER header{sizeof(BITMAPINFOHEADER), 1, 1, 1, 24, BI_RGB, 4, 0, 0, 0, 0};
        // Blue comes first, so these bytes are the colour 0x112233; the fourth fills the row up to
        // four bytes.
        uint8_t row[4] = {0x33, 0x22, 0x11, 0};
    } packed;
    const HGLOBAL memory = GlobalAlloc(GMEM_MOVEABLE, sizeof(packed));
    std::memcpy(GlobalLock(memory), &packed, sizeof(packed));
    GlobalUnlock(memory);
    // Alpha 0x80 with red already multiplied to 0x40. Over grey 0x80 about half the grey stays,
    // 0x40, so red becomes 0x40 + 0x40 = 0x80 and the others 0x40.
    const KivBitmap half = KivMakeBitmap(KivBitmapBits{1, 1, true, {0x80400000}});
    const HBITMAP red = MakeBitmap(0xFF0000);
    KivBitmap gone = KivMakeBitmap(KivBitmapBits{1, 1, false, {0xFF0000FF}});

    // Lies at the same place as number 1 and is deleted before the drawing; if it were still
    // shown, blue would come through there.
    m_drawer->AddPicture(0, Place(gone.get(), 0, 0));
    m_drawer->AddPicture(1, Place(half.get(), 0, 0));
    m_drawer->AddPicture(2, Place({KivPictureReference::kPackedBits, &packed}, 10, 0));
    m_drawer->AddPicture(3, Place({KivPictureReference::kGlobalMemory, memory}, 20, 0));
    KivDrawPicture keyed = Place(red, 30, 0);
    keyed.color_key = 0x0000FF;  // red
    m_drawer->AddPicture(4, keyed);
    keyed = Place(red, 40, 0);
    // Keys are COLORREFs with red in the lowest byte, so this one is blue and the red bitmap stays
    // visible.
    keyed.color_key = 0xFF0000;
    m_drawer->AddPicture(5, keyed);
    m_drawer->AddPicture(6, Place(red, 40, 10));
    m_drawer->AddPicture(7, Place(MakeBitmap(0x0000FF), 45, 10));
    m_drawer->AddPicture(8, Place(red, 50, 30));
    m_drawer->RemovePicture(8);
    KivDrawPicture reversed = Place(red, 0, 30);
    // The right edge now lies left of the left one, at -5 against 0.
    reversed.x2 = -5;
    m_drawer->AddPicture(9, reversed);
    gone.reset();
    const HDC elsewhere = CreateCompatibleDC(nullptr);
    const HBITMAP held = MakeBitmap(0x00FF00);
    // A bitmap can be in only one device context at a time, so while it is held here the drawer
    // can't select it and has to leave it out.
    const HGDIOBJ before = SelectObject(elsewhere, held);
    m_drawer->AddPicture(10, Place(held, 10, 30));

    const RenderFrame frame = MakeGreyFrame(64, 48);
    Draw(*m_drawer, frame, GetClient());
    const struct {
        int x, y;
        uint32_t color;
        const char* what;
    } expected[] = {
        {5, 5, 0x804040, "half transparent, its colours multiplied already"},
        {15, 5, 0x112233, "packed"},
        {25, 5, 0x112233, "packed, by its handle"},
        {35, 5, 0x808080, "of the colour that isn't drawn"},
        {45, 5, 0xFF0000, "of another colour than the one that isn't drawn"},
        {47, 15, 0x0000FF, "the higher number lies above"},
        {55, 35, 0x808080, "removed"},
        {2, 35, 0x808080, "an empty place"},
        {15, 35, 0x808080, "somebody has it in his device context"},
    };
    for (const auto& pixel : expected) EXPECT_EQ(GetPixel(pixel.x, pixel.y), pixel.color) << pixel.what;

    // New bits under the same number.
    auto changed = packed;
    changed.row[0] = 0xEE;
    m_drawer->AddPicture(2, Place({KivPictureReference::kPackedBits, &changed}, 10, 0));
    Draw(*m_drawer, frame, GetClient());
    EXPECT_EQ(GetPixel(15, 5), 0x1122EEu);
    // Freed only after the last drawing, because picture 3 still names this memory.
    GlobalFree(memory);
    SelectObject(elsewhere, before);
    DeleteDC(elsewhere);
}

TEST_F(GDIDraw, PicturesOnTheFrameGoWithIt) {
    KivDrawPicture picture = Place(MakeBitmap(0xFF0000), 0, 0);
    m_drawer->AddPicture(0, picture);
    picture.flags = KIV_ON_THE_FRAME;
    // The same place and a higher number: if this one stayed with the window, it would cover the
    // red one at 5,5.
    picture.picture.handle = MakeBitmap(0x00FF00);
    m_drawer->AddPicture(1, picture);
    m_drawer->SetEffect(KIV_DRAW_MIRROR | KIV_DRAW_FLIP);
    Resize(128, 96);
    Draw(*m_drawer, MakeGreyFrame(64, 48), GetClient());
    EXPECT_EQ(GetPixel(5, 5), 0xFF0000u);
    // The frame is doubled, so its 10 pixels become 20; mirrored and flipped they cover 108 to 127
    // across and 76 to 95 down.
    EXPECT_EQ(GetPixel(110, 80), 0x00FF00u) << "enlarged, in the other corner";
    EXPECT_EQ(GetPixel(50, 50), 0x808080u);
}

TEST_F(GDIDraw, BackgroundAloneHasThePicturesOfTheWindow) {
    m_drawer->SetBkgnd({.color = 0x665544});
    m_drawer->AddPicture(0, Place(MakeBitmap(0xFF0000), 0, 0));
    const RECT part{4, 4, 64, 48};
    EXPECT_TRUE(m_drawer->DrawBkgnd(nullptr, &part));
    EXPECT_EQ(GetPixel(2, 2), 0u) << "outside the target";
    EXPECT_EQ(GetPixel(5, 5), 0xFF0000u);
    // The COLORREF 0x665544 has its red in the lowest byte and so reads 0x445566 as a pixel.
    EXPECT_EQ(GetPixel(30, 30), 0x445566u);

    const KivBitmap halves = KivMakeBitmap(KivBitmapBits{2, 1, false, {0xFF112233, 0xFF445566}});
    m_drawer->SetBkgnd(
        {.bktype = KivBackground::kPicture, .picture = {KivPictureReference::kBitmap, halves.get()}});
    const RECT all = GetClient();
    EXPECT_TRUE(m_drawer->DrawBkgnd(nullptr, &all));
    // Two pixels over 64 columns have their centres at 16 and 48. Columns 12 and 60 lie outside
    // that span, where smoothing can't mix the two colours.
    EXPECT_EQ(GetPixel(12, 40), 0x112233u);
    EXPECT_EQ(GetPixel(60, 40), 0x445566u);
}

TEST_F(GDIDraw, AFailureCostsOnePictureAndShowsNoOther) {
    // Two sizes, so that what was made for the first frame doesn't fit the second.
    const RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, 48, 36),
                      next = MakeRenderFrame(zel::ZelBGR24, 32, 24);
    for (const char* call : {"GetDC", "CreateCompatibleDC", "CreateDIBSection", "BitBlt"}) {
        SCOPED_TRACE(call);
        // A new drawer for each call has nothing prepared, so its first picture meets the failure
        // whichever call it is.
        m_drawer = CreateGDIDraw(m_window, nullptr);
        for (const RenderFrame* shown : {&frame, &next}) {
            const auto before = TakePicture();
            KivTesting::FailNext(call, 8);
            EXPECT_EQ(Draw(*m_drawer, *shown, GetClient()), KIV_DRAWN);
            // Its device context is there already.
            const bool hit = shown == &frame || std::string(call) != "CreateCompatibleDC";
            // After a failure the window must look as before, not show half a picture; where the
            // call isn't needed any more, the new frame must appear.
            EXPECT_EQ(TakePicture() == before, hit);
            // Takes back a failure that nobody met, as with CreateCompatibleDC on the second
            // frame; it would otherwise spoil the drawing that follows.
            KivTesting::FailNext(call, 0, 0);
            EXPECT_EQ(Draw(*m_drawer, *shown, GetClient()), KIV_DRAWN);
            const RenderCase scene{shown->width, shown->height, 64, 48};
            EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene)));
        }
    }
    const RECT client = GetClient();
    Resize(70, 50);
    KivTesting::FailNext("CreateDIBSection", 8);
    EXPECT_TRUE(m_drawer->DrawBkgnd(nullptr, &client));
}

TEST_F(GDIDraw, ScalesFinelyWhereItShows) {
    const struct {
        int width, height, window_width, window_height;
        bool finely;
    } cases[] = {
        {1280, 720, 640, 360, true},  {1280, 720, 1920, 1080, false}, {480, 360, 1920, 1080, false},
        {480, 360, 800, 600, true},   {320, 240, 1920, 1080, true},   {1280, 720, 1280, 720, false},
        {960, 540, 1920, 1080, true},
    };
    // Black and white columns become grey ones from the first picture on.
    RenderFrame columns = MakeRenderFrame(zel::ZelBGR24, 128, 48);
    // Pixels of even number are black, odd ones white. From 128 columns to 64 each pair becomes
    // one pixel, whose mean is about 127; picking single columns would give 0 or 255.
    for (size_t i = 0; i < columns.data.size(); ++i) columns.data[i] = i / 3 % 2 == 0 ? 0 : 255;
    Draw(*m_drawer, columns, GetClient());
    EXPECT_NEAR(GetPixel(30, 20) & 0xFF, 127, 2);

    KivTesting::SwitchDrawing(false);
    // The mode the drawing above has left behind, against which the first case is compared.
    bool finely = true;
    for (const auto& scene : cases) {
        KivTesting::KeepLog(2);
        Resize(scene.window_width, scene.window_height);
        Draw(*m_drawer, MakeRenderFrame(zel::ZelBGR24, scene.width, scene.height), GetClient());
        // Mode 4 is HALFTONE and 3 is COLORONCOLOR. An entry is expected only on a change: case 1
        // logs nothing, case 2 logs 3, case 3 nothing, case 4 logs 4.
        const std::string mode = std::string("CGDIDraw::SetStretchMode ") + (scene.finely ? "4" : "3") + ",";
        EXPECT_EQ(KivTesting::TakeLog().find(mode) != std::string::npos, scene.finely != finely)
            << scene.width << " in " << scene.window_width;
        finely = scene.finely;
    }
    KivTesting::SwitchDrawing(true);
}

}  // namespace
}  // namespace kivtest
