/*
 * Lets tests run a drawer on windows and compare what these then show with a described scene. The
 * fixture owns the window class, the windows and the overlay bitmaps, and checks at its end that
 * no drawing object is left. SetUp sizes the window and hands a scene's settings to the drawer,
 * Draw passes it a frame, and TakePicture fetches the pixels to compare. Two ready checks cover
 * one drawer whose frames and window change, and several drawers at work in parallel. The free
 * functions turn frames and scenes into what the drawing calls and failure messages need, and list
 * overlays and scenes to go through.
 */
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "DrawGeometry.h"
#include "HostBitmap.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "RenderScene.h"

namespace kivtest {

// How a renderer describes a frame of 24 or 32 bits to its drawer.
inline BITMAPINFOHEADER DescribeFrame(const RenderFrame& frame) {
    const bool bottom_up = frame.type == zel::ZelBGR24Flip || frame.type == zel::ZelBGRA32Flip;
    const bool has_alpha = frame.type == zel::ZelBGRA32 || frame.type == zel::ZelBGRA32Flip;
    BITMAPINFOHEADER description{};
    description.biSize = sizeof(description);
    description.biWidth = frame.width;
    // In a bitmap header a positive height says that the bottom row comes first, a negative one
    // that the top row does.
    description.biHeight = bottom_up ? frame.height : -frame.height;
    description.biPlanes = 1;
    // Whatever isn't one of the two BGRA32 types is described as 24 bits, so a frame must have one
    // of these two sizes.
    description.biBitCount = has_alpha ? 32 : 24;
    return description;
}

// Of one colour, so that it is told from the scene and only what lies on it differs.
inline RenderFrame MakeGreyFrame(int width, int height) {
    RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, width, height);
    std::fill(frame.data.begin(), frame.data.end(), 0x80);
    return frame;
}

inline RECT ToRect(const RenderBox& box) {
    return {static_cast<LONG>(box.left), static_cast<LONG>(box.top), static_cast<LONG>(box.right),
            static_cast<LONG>(box.bottom)};
}

inline std::string Tell(const RenderCase& scene) {
    // The mode appears as its number in RenderMode, as in "64x48 in 200x90, mode 2, mirrored".
    const auto text = [](auto value) { return std::to_string(static_cast<int>(value)); };
    return text(scene.frame_width) + "x" + text(scene.frame_height) + " in " + text(scene.window_width) + "x" +
           text(scene.window_height) + ", mode " + text(scene.mode) + (scene.mirror ? ", mirrored" : "") +
           (scene.flip ? ", flipped" : "");
}

// How far from a border between colours a drawer may be wrong, in the frame's pixels: it places whole pixels.
inline double GetBlur(const RenderCase& scene) {
    // A frame of 90x160 in a window of 64x48 gives 160 / 48 = 3.33 and so a blur of about 4.3. A
    // frame that is enlarged in both directions stays at 1.3.
    return 1.3 * std::max({1.0, double(scene.frame_width) / scene.window_width,
                           double(scene.frame_height) / scene.window_height});
}

// A window, and a renderer's part in drawing on it.
class DrawerTest : public testing::Test {
protected:
    DrawerTest() {
        WNDCLASSW description{};
        description.lpfnWndProc = DefWindowProcW;
        description.lpszClassName = u"canvas";
        // The class has to be there before MakeWindow can use its name.
        EXPECT_TRUE(RegisterClassW(&description));
        m_window = MakeWindow(64, 48);
    }
    // The order matters: a class can't be unregistered while it has windows, and the bitmaps must
    // go before the count. Left to the member's own destructor, they would still exist when the
    // objects are counted and fail each test that made one.
    ~DrawerTest() override {
        for (const HWND window : m_windows) EXPECT_TRUE(DestroyWindow(window));
        KivTesting::PumpMessages();
        EXPECT_TRUE(UnregisterClassW(u"canvas", nullptr));
        m_bitmaps.clear();
        EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u) << "something wasn't given back";
    }

    // The destructor destroys every window listed here and expects that to succeed, so a test
    // mustn't destroy one itself.
    HWND MakeWindow(int width, int height) {
        m_windows.push_back(
            CreateWindowExW(0, u"canvas", u"", 0, 0, 0, width, height, nullptr, nullptr, nullptr, nullptr));
        EXPECT_TRUE(m_windows.back());
        return m_windows.back();
    }
    // Keeps the window where it is. FALSE asks for no repaint, so the new size alone doesn't
    // request one.
    void Resize(int width, int height) {
        RECT place;
        GetWindowRect(m_window, &place);
        MoveWindow(m_window, place.left, place.top, width, height, FALSE);
    }
    RECT GetClient() const {
        RECT client{};
        GetClientRect(m_window, &client);
        return client;
    }
    std::vector<uint32_t> TakePicture() const {
        int32_t width = 0, height = 0;
        return KivTesting::TakeWindowPicture(m_window, &width, &height);
    }
    uint32_t GetPixel(int x, int y) const {  // 0xRRGGBB
        // The picture is one row after the other, as wide as the client area: in one of 64 pixels,
        // 3,2 is at 2 * 64 + 3 = 131. Each call takes a whole new picture, so use TakePicture to
        // look at many pixels.
        return TakePicture()[static_cast<size_t>(y * GetClient().right + x)] & 0xFFFFFF;
    }

    // One pixel of the colour, which covers whatever it is drawn on. Lives as long as the test.
    HBITMAP MakeBitmap(uint32_t color) {
        // The top byte is set to make the pixel opaque. m_bitmaps owns the bitmap, and the caller
        // gets a handle that it mustn't delete.
        m_bitmaps.push_back(torva::KivMakeBitmap(torva::KivBitmapBits{1, 1, false, {color | 0xFF000000}}));
        return m_bitmaps.back().get();
    }

    static int32_t Draw(torva::CDraw& drawer, const RenderFrame& frame, const RECT& target, HDC dc = nullptr) {
        const BITMAPINFOHEADER description = DescribeFrame(frame);
        // The source is always the whole frame; the target alone says where it goes.
        const RECT source{0, 0, frame.width, frame.height};
        return drawer.Draw(frame.data.data(), &description, dc, &source, &target);
    }

    // Works on its own copy of the picture and replaces the flags, so any that were set before the
    // call are lost.
    static torva::KivDrawPicture PlacePicture(torva::KivDrawPicture picture, const RenderOverlay& overlay) {
        picture.flags = (overlay.x1_from_right ? torva::KIV_X1_FROM_RIGHT : 0u) |
                        (overlay.x2_from_right ? torva::KIV_X2_FROM_RIGHT : 0u) |
                        (overlay.y1_from_bottom ? torva::KIV_Y1_FROM_BOTTOM : 0u) |
                        (overlay.y2_from_bottom ? torva::KIV_Y2_FROM_BOTTOM : 0u);
        picture.x1 = static_cast<float>(overlay.x1);
        picture.y1 = static_cast<float>(overlay.y1);
        picture.x2 = static_cast<float>(overlay.x2);
        picture.y2 = static_cast<float>(overlay.y2);
        return picture;
    }

    // Gives a drawer all that the scene asks of it, and the window the scene's size.
    void SetUp(torva::CDraw& drawer, const RenderCase& scene) {
        // Indexed by the scene's mode, so the entries must stay in the order of RenderMode. Two of
        // its values ask the drawer for the same stretching.
        constexpr uint32_t kModes[] = {torva::KIV_DRAW_STRETCH, torva::KIV_DRAW_FIT, torva::KIV_DRAW_FILL,
                                       torva::KIV_DRAW_STRETCH, torva::KIV_DRAW_USER};
        Resize(scene.window_width, scene.window_height);
        drawer.SetAspectRatioMode(kModes[static_cast<size_t>(scene.mode)]);
        // Set in all modes, not just for KIV_DRAW_USER, so a scene needs no special order of
        // calls.
        drawer.SetRects(ToRect(scene.user_source), ToRect(scene.user_target));
        drawer.SetEffect((scene.mirror ? torva::KIV_DRAW_MIRROR : 0u) |
                         (scene.flip ? torva::KIV_DRAW_FLIP : 0u));
        drawer.SetBkgnd({.color = ToColor(scene.background)});
        // The place in the list is the id, so a second SetUp on the same drawer uses the same ids
        // again from 0.
        for (uint32_t id = 0; id < scene.overlays.size(); ++id) {
            const RenderOverlay& overlay = scene.overlays[id];
            const torva::KivPictureReference bitmap{torva::KivPictureReference::kBitmap,
                                                    MakeBitmap(overlay.color)};
            EXPECT_TRUE(drawer.AddPicture(id, PlacePicture({.picture = bitmap}, overlay)));
        }
    }

    // Each scene differs from the one before in one thing alone.
    void ExpectFollowsEveryChange(torva::CDraw& drawer, bool into_host_dc) {
        // One drawer goes through all six, so whatever it keeps for a size must be renewed: the
        // frame goes from 64x48 to 64x36 and 50x36, the window from 64x48 to 64x70 and 80x70.
        RenderCase scenes[] = {{64, 48, 64, 48}, {64, 48, 64, 48}, {64, 36, 64, 48},
                               {64, 36, 64, 70}, {50, 36, 64, 70}, {50, 36, 80, 70}};
        scenes[1].flip = true;
        for (const RenderCase& scene : scenes) {
            SCOPED_TRACE(Tell(scene));
            Resize(scene.window_width, scene.window_height);
            RenderFrame frame = MakeRenderFrame(zel::ZelBGR24, scene.frame_width, scene.frame_height);
            // Only the type changes, not the bytes. DescribeFrame then says that the bottom row
            // comes first, and the picture comes out upside down without SetEffect.
            if (scene.flip) frame.type = zel::ZelBGR24Flip;  // it lies on its head
            const HDC dc = into_host_dc ? GetDC(m_window) : nullptr;
            // The client area is read after Resize, so the target has the new size.
            EXPECT_EQ(Draw(drawer, frame, GetClient(), dc), torva::KIV_DRAWN);
            if (dc) ReleaseDC(m_window, dc);
            EXPECT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlur(scene)));
        }
    }

    // Several renderers, each with a window and a thread of its own.
    void ExpectNoneDisturbsAnother(std::unique_ptr<torva::CDraw> (*make)(HWND window), bool into_host_dc) {
        // Counted by all threads at once, hence atomic.
        std::atomic<int> right{0};
        std::vector<std::thread> threads;
        for (int i = 0; i < 3; ++i) {
            // Windows are made on the test's thread, as MakeWindow adds to m_windows without a
            // lock.
            const HWND window = MakeWindow(64 + i * 20, 48);
            // The window and i are copied, since both change or end with the loop while the thread
            // still runs; only the counter is shared.
            threads.emplace_back([&right, make, into_host_dc, window, i] {
                // Made, used and destroyed on this thread. If make returns null, no frame is drawn
                // and the final count falls short.
                const auto drawer = make(window);
                for (int frame = 0; drawer && frame < 10; ++frame) {
                    // The frame grows from 48 to 66 pixels in width, while the windows are 64, 84
                    // and 104 wide, so a picture that ends up in the wrong window doesn't fit its
                    // scene.
                    const RenderCase scene{48 + frame * 2, 36, 64 + i * 20, 48};
                    const RECT target{0, 0, scene.window_width, scene.window_height};
                    const HDC dc = into_host_dc ? GetDC(window) : nullptr;
                    Draw(*drawer, MakeRenderFrame(zel::ZelBGR24, scene.frame_width, 36), target, dc);
                    if (dc) ReleaseDC(window, dc);
                    int32_t width = 0, height = 0;
                    const auto picture = KivTesting::TakeWindowPicture(window, &width, &height);
                    // The result of Draw isn't looked at; a frame counts only if its window shows
                    // it.
                    if (ShowsScene(picture, scene)) ++right;
                }
            });
        }
        // All threads must have ended before the count is read: three with ten frames each make
        // 30.
        for (std::thread& thread : threads) thread.join();
        EXPECT_EQ(right, 30);
    }

    // Swaps red and blue, as a COLORREF has red in its lowest byte: 0x204060 becomes 0x604020.
    static COLORREF ToColor(uint32_t color) {
        return (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF);
    }

    // Declared first, so it exists before the constructor's body makes the class and window, and
    // ends after the lists below are gone.
    KivTestScope m_scope;
    HWND m_window = nullptr;

private:
    std::vector<HWND> m_windows;
    std::vector<torva::KivBitmap> m_bitmaps;
};

// One in each corner, measured from there.
inline std::vector<RenderOverlay> ListCornerOverlays() {
    // Measured from the right or the bottom, the first edge has the larger number: 16 and 6 from
    // the right of a window of 64 are columns 48 and 58.
    return {{4, 5, 14, 12, false, false, false, false, 0x123456},
            {16, 5, 6, 12, true, true, false, false, 0x654321},
            {4, 14, 14, 5, false, false, true, true, 0xABCDEF},
            {16, 14, 6, 5, true, true, true, true, 0xFEDCBA}};
}

// All ways to place a frame, mirrored and flipped: of a landscape and a portrait one, in windows of both kinds.
inline std::vector<RenderCase> ListPlacements() {
    // Three frames, three windows, four modes and four effects make 144 scenes.
    std::vector<RenderCase> cases;
    constexpr std::pair<int, int> kFrames[] = {{64, 48}, {90, 160}, {61, 35}};
    constexpr std::pair<int, int> kWindows[] = {{64, 48}, {200, 90}, {70, 150}};
    for (const auto& [frame_width, frame_height] : kFrames) {
        for (const auto& [window_width, window_height] : kWindows) {
            for (const RenderMode mode :
                 {RenderMode::kStretch, RenderMode::kFit, RenderMode::kFill, RenderMode::kUser}) {
                // Bit 0 mirrors and bit 1 flips, so 3 does both.
                for (const int effects : {0, 1, 2, 3}) {
                    RenderCase scene{frame_width, frame_height, window_width, window_height, mode};
                    scene.mirror = (effects & 1) != 0;
                    scene.flip = (effects & 2) != 0;
                    scene.background = 0x204060;
                    // Both rectangles fit everywhere: the source ends at 48,28 within the smallest
                    // frame of 61x35, the target at 60,42 within the smallest window of 64x48.
                    // They scale by 1.25 across and 1.5 down, so a mix-up of the two directions
                    // shows.
                    scene.user_source = {8, 4, 8 + 40, 4 + 24};
                    scene.user_target = {10, 6, 10 + 50, 6 + 36};
                    cases.push_back(scene);
                }
            }
        }
    }
    return cases;
}

}  // namespace kivtest
