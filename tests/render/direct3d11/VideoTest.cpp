/*
 * Tests how video frames reach the window: their colours, their placement, changes from one frame
 * to the next, and input that must be refused. Most tests call Arrange for a scene, draw a frame
 * made for it and compare TakePicture with the scene. ColorFrame instead computes the expected
 * colours itself, apart from the drawer, and is compared area by area. Random values come from
 * fixed seeds, so a failure can be repeated.
 */
#include <random>

#include "Direct3D11Test.h"

using namespace torva;

namespace kivtest {
namespace {

class Direct3D11Video : public Direct3D11Test {};

// A frame of areas in random colours, given as Y, U, V or R, G, B, and what each must look like.
struct ColorFrame {
    // Areas of 8 by 8 pixels have even sides, so no shared colour value belongs to two areas, and
    // their middles lie away from the edges, where neighbours may mix. There are 32 * 16 = 512 of
    // them in a frame of 256 by 128.
    static constexpr int kSide = 8, kAcross = 32, kDown = 16;
    RenderFrame frame;
    std::vector<std::array<double, 3>> expected;  // R, G, B

    // Fills the frame row by row and adds the expected colours in the same order, so area n lies
    // in column n % 32 and row n / 32.
    explicit ColorFrame(uint32_t type) : frame(MakeRenderFrame(type, kAcross * kSide, kDown * kSide)) {
        std::mt19937 random(type);
        for (int row = 0; row < kDown; ++row) {
            for (int column = 0; column < kAcross; ++column) {
                std::array<uint8_t, 3> color;
                for (uint8_t& part : color) part = static_cast<uint8_t>(random());
                for (int y = row * kSide; y < (row + 1) * kSide; ++y)
                    for (int x = column * kSide; x < (column + 1) * kSide; ++x) Set(x, y, color);
                expected.push_back(Show(color));
            }
        }
    }

private:
    // The row is counted in the plane's own rows and `byte` in bytes, not pixels.
    uint8_t& At(size_t plane, int row, int byte) {
        const RenderFrame::Plane& found = frame.planes[plane];
        return frame.data[found.offset + found.pitch * static_cast<size_t>(row) + static_cast<size_t>(byte)];
    }

    void Set(int x, int y, const std::array<uint8_t, 3>& color) {
        const auto [first, second, third] = color;
        switch (frame.type) {
            case zel::ZelI420:
            case zel::ZelYV12:
                At(0, y, x) = first;
                // I420 stores U before V, YV12 the other way round. Four pixels write the same
                // place, always with the same value since they lie in one area.
                At(frame.type == zel::ZelI420 ? 1 : 2, y / 2, x / 2) = second;
                At(frame.type == zel::ZelI420 ? 2 : 1, y / 2, x / 2) = third;
                return;
            case zel::ZelNV12:
                At(0, y, x) = first;
                // U and V alternate in one plane: x = 5 gives bytes 4 and 5, the same as x = 4.
                At(1, y / 2, x / 2 * 2) = second;
                At(1, y / 2, x / 2 * 2 + 1) = third;
                return;
            case zel::ZelYUY2:
                At(0, y, 2 * x) = first;
                // Two pixels share four bytes, Y U Y V: x = 4 writes bytes 8 and 9 (U), x = 5
                // writes 10 and 11 (V).
                At(0, y, 2 * x + 1) = x % 2 == 0 ? second : third;
                return;
            default:
                break;
        }
        // The flipped types begin with the lowest row, so y = 0 goes to row height - 1.
        const bool bottom_up = frame.type == zel::ZelBGR24Flip || frame.type == zel::ZelBGRA32Flip;
        const int bytes = frame.type == zel::ZelBGR24 || frame.type == zel::ZelBGR24Flip ? 3 : 4;
        // The colour is R, G, B but the bytes are B, G, R, hence 2 - part. A fourth byte stays as
        // MakeRenderFrame left it.
        for (int part = 0; part < 3; ++part)
            At(0, bottom_up ? frame.height - 1 - y : y, x * bytes + part) =
                color[static_cast<size_t>(2 - part)];
    }

    // BT.601, limited range.
    std::array<double, 3> Show(const std::array<uint8_t, 3>& color) const {
        // Types above ZelUYVY hold R, G, B already and are shown unchanged.
        if (frame.type > zel::ZelUYVY) return {double(color[0]), double(color[1]), double(color[2])};
        // Stretches 16 to 235 over 0 to 255: (235 - 16) * 255 / 219 = 255.
        const double luma = (color[0] - 16) * 255 / 219.0;
        const double blue = (color[1] - 128) * 255 / 224.0, red = (color[2] - 128) * 255 / 224.0;
        // Random bytes go beyond the limited range: Y = 255 would give 278 and must show as 255.
        const auto clamp = [](double value) { return std::clamp(value, 0.0, 255.0); };
        return {clamp(luma + 1.402 * red),
                clamp(luma - 1.772 * 0.114 / 0.587 * blue - 1.402 * 0.299 / 0.587 * red),
                clamp(luma + 1.772 * blue)};
    }
};

TEST_F(Direct3D11Video, ColorsAreThoseOfTheFrame) {
    const auto drawer = MakeDrawer();
    ASSERT_TRUE(drawer);
    for (const uint32_t type : kAcceptedTypes) {
        SCOPED_TRACE(type);
        const ColorFrame colors(type);
        // The window has the size of the frame, so a pixel shows just one pixel of it and no
        // scaling blurs the colours.
        Arrange(*drawer, {colors.frame.width, colors.frame.height, colors.frame.width, colors.frame.height});
        ASSERT_EQ(Draw(*drawer, colors.frame), KIV_DRAWN);
        const std::vector<uint32_t> shown = TakePicture();
        double worst = 0;
        for (int area = 0; area < ColorFrame::kAcross * ColorFrame::kDown; ++area) {
            // Takes the middle of the area: area 33 is column 1, row 1, thus the pixel (12, 12).
            const int x = area % ColorFrame::kAcross * ColorFrame::kSide + ColorFrame::kSide / 2;
            const int y = area / ColorFrame::kAcross * ColorFrame::kSide + ColorFrame::kSide / 2;
            const uint32_t pixel = shown[static_cast<size_t>(y * colors.frame.width + x)];
            for (size_t part = 0; part < 3; ++part) {
                // Pixels are 0xRRGGBB: part 0 is shifted by 16, part 1 by 8, part 2 by 0.
                const double value = pixel >> (16 - 8 * part) & 255;
                worst = std::max(worst, std::abs(value - colors.expected[static_cast<size_t>(area)][part]));
            }
        }
        EXPECT_LT(worst, 0.51);  // rounding, and the constants' last digits
    }
}

TEST_F(Direct3D11Video, EveryTypeIsPlacedAsAsked) {
    const auto drawer = MakeDrawer();
    ASSERT_TRUE(drawer);
    uint32_t number = 0;
    for (const RenderCase& scene : ListPlacements()) {
        ++number;
        for (const uint32_t type : kAcceptedTypes) {
            if ((number + type) % 3 != 0) continue;  // each type meets a third of them, of all kinds
            // Colours that are coarser than the pixels need even sizes.
            if (type <= zel::ZelUYVY && (scene.frame_width | scene.frame_height) % 2 != 0) continue;
            SCOPED_TRACE(Tell(scene) + ", type " + std::to_string(type));
            Arrange(*drawer, scene);
            const RenderFrame frame = MakeRenderFrame(type, scene.frame_width, scene.frame_height);
            ASSERT_EQ(Draw(*drawer, frame), KIV_DRAWN);
            ASSERT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlurOf(type, scene)));
        }
    }
}

// A turned phone, a dragged window, a finger that pans: each frame is right at once, and so is a redraw.
TEST_F(Direct3D11Video, ChangesBetweenFramesShowAtOnce) {
    const auto drawer = MakeDrawer();
    ASSERT_TRUE(drawer);
    constexpr std::pair<int, int> kSizes[]{{160, 96}, {96, 160}, {64, 64}, {128, 48}};
    std::mt19937 random(4);
    const auto choose = [&](size_t count) { return random() % count; };
    RenderCase scene{160, 96, 120, 90, RenderMode::kFill};
    uint32_t type = zel::ZelI420;
    for (int step = 0; step < 200; ++step) {
        // Seven choices for six branches: 5 and 6 both move the source of the user's mode, so that
        // happens twice as often as any other change.
        switch (choose(7)) {
            case 0:
                std::tie(scene.frame_width, scene.frame_height) = kSizes[choose(std::size(kSizes))];
                break;
            case 1:
                std::tie(scene.window_width, scene.window_height) = kSizes[choose(std::size(kSizes))];
                break;
            case 2:
                scene.mode = choose(2) == 0 ? RenderMode::kFill : RenderMode::kUser;
                break;
            case 3:
                scene.mirror = !scene.mirror;
                break;
            case 4:
                type = kAcceptedTypes[choose(std::size(kAcceptedTypes))];
                break;
            default: {
                // At most 28 + 32 = 60 across and 12 + 24 = 36 down, so the source lies within any
                // of the frame sizes, the smallest of which are 64 wide and 48 high.
                const double left = static_cast<double>(choose(8) * 4),
                             top = static_cast<double>(choose(4) * 4);
                scene.user_source = {left, top, left + 32, top + 24};
                break;
            }
        }
        // Ends at 44, inside even the lowest window of 48.
        scene.user_target = {4, 4, 44, 44};
        SCOPED_TRACE("step " + std::to_string(step) + ": " + Tell(scene) + ", type " + std::to_string(type));
        Arrange(*drawer, scene);
        const RenderFrame frame = MakeRenderFrame(type, scene.frame_width, scene.frame_height);
        ASSERT_EQ(Draw(*drawer, frame), KIV_DRAWN);
        ASSERT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlurOf(type, scene)));
        if (step % 4 != 0) continue;
        // The redraw gets another mode than the draw before it, so it must place the kept picture
        // anew. The mode stays for the following steps, which is how kStretch gets among them.
        scene.mode = scene.mode == RenderMode::kFill ? RenderMode::kStretch : RenderMode::kFill;
        Arrange(*drawer, scene);
        // Without this the picture from before could pass for a redraw.
        Erase();
        ASSERT_EQ(Redraw(*drawer, frame), KIV_DRAWN);
        ASSERT_TRUE(ShowsScene(TakePicture(), scene, 3, GetBlurOf(type, scene))) << "drawn again";
    }
}

TEST_F(Direct3D11Video, RowsOfOthersMayLieFurtherApart) {
    const auto drawer = MakeDrawer();
    const RenderCase scene{64, 48, 64, 48};
    Arrange(*drawer, scene);
    const RenderFrame tight = MakeRenderFrame(zel::ZelBGRA32, 64, 48);
    // Rows of 256 bytes lie 288 apart, so a drawer that ignored the pitch would shift each row
    // further than the one above it.
    constexpr size_t kRow = 64 * 4, kPitch = kRow + 32;
    std::vector<uint8_t> padded(kPitch * 48);
    for (size_t y = 0; y < 48; ++y) std::copy_n(&tight.data[y * kRow], kRow, &padded[y * kPitch]);
    const BITMAPINFOHEADER description = DescribeForDirect3D11(tight);
    const RECT all{0, 0, 64, 48};
    drawer->SetFramePitch(kPitch);
    EXPECT_EQ(drawer->Draw(padded.data(), &description, nullptr, &all, &all), KIV_DRAWN);
    EXPECT_TRUE(ShowsScene(TakePicture(), scene));
}

TEST_F(Direct3D11Video, WhatItCannotTakeIsReported) {
    const auto drawer = MakeDrawer();
    const RenderCase scene{64, 48, 64, 48};
    Arrange(*drawer, scene);
    RenderFrame frame = MakeRenderFrame(zel::ZelNV12, 64, 48);
    // Nothing has been drawn yet, so there is no picture to show again.
    EXPECT_EQ(Redraw(*drawer, frame), KIV_DRAW_NEEDS_PICTURE);
    ASSERT_EQ(Draw(*drawer, frame), KIV_DRAWN);
    // The data stays that of 64 by 48; only the stated width becomes odd, which NV12 cannot have.
    frame.width = 63;
    EXPECT_EQ(Draw(*drawer, frame), KIV_DRAW_FAILED) << "of odd size";
    // A failed Draw also drops the picture that was kept from the successful one.
    EXPECT_EQ(Redraw(*drawer, frame), KIV_DRAW_NEEDS_PICTURE) << "the one before must not come back";
    BITMAPINFOHEADER description = DescribeForDirect3D11(frame);
    description.biCompression = KivFourCC("UYVY");
    const RECT all{0, 0, 64, 48};
    EXPECT_EQ(drawer->Draw(frame.data.data(), &description, nullptr, &all, &all), KIV_DRAW_FAILED);
}

}  // namespace
}  // namespace kivtest
