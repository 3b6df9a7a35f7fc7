/*
 * Draws the test scene into frames of each pixel layout and judges whether a window shows that
 * scene. MakeRenderFrame asks RenderScene for the colour of each pixel and stores it as YUV or RGB
 * bytes. ShowsScene works backwards: from each window pixel through placement, mirroring and
 * rotation to a frame position, whose area gives the expected colour. Pixels near borders, where
 * colours could blend, are left out, and the rest must lie within the tolerance.
 */
#include "RenderScene.h"

namespace kivtest {

namespace {

// BT.601 in limited range. Results lie within 16 to 240, so the conversion to bytes needs no
// clamp: white gives 235, 128, 128 and pure red 81, 90, 240.
std::array<uint8_t, 3> ToYuv(uint32_t color) {
    const double r = (color >> 16) & 255, g = (color >> 8) & 255, b = color & 255;
    const auto byte = [](double value) { return static_cast<uint8_t>(std::lround(value)); };
    return {byte(16 + (65.481 * r + 128.553 * g + 24.966 * b) / 255),
            byte(128 + (-37.797 * r - 74.203 * g + 112.0 * b) / 255),
            byte(128 + (112.0 * r - 93.786 * g - 18.214 * b) / 255)};
}

}  // namespace

RenderFrame MakeRenderFrame(uint32_t type, int width, int height) {
    RenderFrame frame{type, width, height, {}, {}};
    const auto w = static_cast<size_t>(width);
    const auto add_plane = [&](size_t pitch, int rows) {
        // The offset is the size of the data before it grows, so planes lie back to back in the
        // order of the calls.
        frame.planes.push_back({frame.data.size(), pitch, rows});
        frame.data.resize(frame.data.size() + pitch * static_cast<size_t>(rows));
    };
    // Gives a reference into the data, so it is used only after the last add_plane, whose resize
    // could move the bytes.
    const auto at = [&](size_t plane, int row, size_t byte) -> uint8_t& {
        const RenderFrame::Plane& found = frame.planes[plane];
        return frame.data[found.offset + found.pitch * static_cast<size_t>(row) + byte];
    };
    const bool planar = type == zel::ZelI420 || type == zel::ZelYV12, semi_planar = type == zel::ZelNV12;
    if (planar || semi_planar) {
        add_plane(w, height);
        // Odd sizes differ: planar chroma rounds down, semi-planar rounds up. A 5 by 5 frame gets
        // 2 by 2 samples in each planar chroma plane, but three NV12 rows of 6 bytes.
        add_plane(planar ? w / 2 : (w + 1) / 2 * 2, planar ? height / 2 : (height + 1) / 2);
        if (planar) add_plane(w / 2, height / 2);
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const auto [luma, u, v] = ToYuv(RenderScene::GetColor(width, height, x, y));
                const auto column = static_cast<size_t>(x);
                at(0, y, column) = luma;
                // Chroma comes from the top left pixel of each block of two by two. In planar
                // frames of odd size the last column or row has no sample to write to.
                if (x % 2 != 0 || y % 2 != 0 || (planar && (x / 2 >= width / 2 || y / 2 >= height / 2)))
                    continue;
                if (planar) {
                    // YV12 stores the V plane before the U plane, so the indices swap.
                    at(type == zel::ZelI420 ? 1 : 2, y / 2, column / 2) = u;
                    at(type == zel::ZelI420 ? 2 : 1, y / 2, column / 2) = v;
                } else {
                    at(1, y / 2, column) = u;
                    at(1, y / 2, column + 1) = v;
                }
            }
        }
        return frame;
    }
    const bool yuy2 = type == zel::ZelYUY2, rgb24 = type == zel::ZelBGR24 || type == zel::ZelBGR24Flip;
    const bool bottom_up = type == zel::ZelBGR24Flip || type == zel::ZelBGRA32Flip;
    // Rows are padded to multiples of four bytes: 5 pixels take 12 bytes as YUY2 and 16 as BGR24.
    add_plane(yuy2 ? (w * 2 + 3) / 4 * 4 : rgb24 ? (w * 3 + 3) / 4 * 4 : w * 4, height);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const uint32_t color = RenderScene::GetColor(width, height, x, y);
            const auto column = static_cast<size_t>(x);
            if (yuy2) {
                const auto [luma, u, v] = ToYuv(color);
                at(0, y, column * 2) = luma;
                at(0, y, column * 2 + 1) = x % 2 == 0 ? u : v;
                continue;
            }
            const int row = bottom_up ? height - 1 - y : y;
            const size_t bytes = rgb24 ? 3 : 4;
            // Lowest byte first gives blue, green, red: 0xFF8000 is stored as 00, 80, FF.
            for (size_t i = 0; i < 3; ++i)
                at(0, row, column * bytes + i) = static_cast<uint8_t>(color >> i * 8);
            if (!rgb24) at(0, row, column * 4 + 3) = 255;
        }
    }
    return frame;
}

testing::AssertionResult ShowsScene(const std::vector<uint32_t>& window, const RenderCase& scene, int tolerance,
                                    double beside) {
    if (window.size() != static_cast<size_t>(scene.window_width) * static_cast<size_t>(scene.window_height))
        return testing::AssertionFailure() << "the window's picture has " << window.size() << " pixels";
    // A quarter turn swaps the sides, so a 640 by 480 frame is placed as 480 by 640.
    const bool turned = scene.rotation % 180 != 0;
    const double width = turned ? scene.frame_height : scene.frame_width;
    const double height = turned ? scene.frame_width : scene.frame_height;
    RenderBox part{0, 0, width, height};
    RenderBox place{0, 0, double(scene.window_width), double(scene.window_height)};
    const double aspect = width / height, window_aspect = place.GetWidth() / place.GetHeight();
    switch (scene.mode) {
        case RenderMode::kStretch:
            break;
        case RenderMode::kFit:
            // A picture wider than the window's shape gets bars above and below: 640 by 480 in a
            // window of 640 by 640 leaves 80 rows at each end.
            if (aspect > window_aspect) {
                const double margin = (place.GetHeight() - place.GetWidth() / aspect) / 2;
                place.top += margin;
                place.bottom -= margin;
            } else {
                const double margin = (place.GetWidth() - place.GetHeight() * aspect) / 2;
                place.left += margin;
                place.right -= margin;
            }
            break;
        case RenderMode::kFill:
            beside += 1;  // the part begins at a whole colour
            // Cuts the source and keeps the whole window as the target: of 640 by 480 in a square
            // window, columns 80 to 560 remain.
            if (window_aspect > aspect) {
                const double margin = (height - width / window_aspect) / 2;
                part.top += margin;
                part.bottom -= margin;
            } else {
                const double margin = (width - height * window_aspect) / 2;
                part.left += margin;
                part.right -= margin;
            }
            break;
        case RenderMode::kNative:
            // One source pixel per window pixel, from the top left corner.
            place = part;
            break;
        case RenderMode::kUser:
            part = scene.user_source;
            place = scene.user_target;
            break;
    }
    const double frame_width = scene.frame_width, frame_height = scene.frame_height;
    int judged = 0, wrong = 0, worst = 0, worst_x = 0, worst_y = 0;
    uint32_t worst_expected = 0, worst_shown = 0;
    for (int y = 0; y < scene.window_height; ++y) {
        for (int x = 0; x < scene.window_width; ++x) {
            const double cx = x + 0.5, cy = y + 0.5;
            const auto inside = [&](const RenderBox& box, double margin) {
                return cx > box.left + margin && cx < box.right - margin && cy > box.top + margin &&
                       cy < box.bottom - margin;
            };
            bool at_edge = false;
            uint32_t expected = scene.background;
            if (inside(place, -1.5)) {
                // Stretched and filling pictures cover the window with no background beside them,
                // so their outermost pixels are judged too.
                at_edge = !inside(place, 1.5) &&
                          inside({0.0, 0.0, double(scene.window_width), double(scene.window_height)}, 0) &&
                          scene.mode != RenderMode::kStretch && scene.mode != RenderMode::kFill;
                double u = (cx - place.left) / place.GetWidth(), v = (cy - place.top) / place.GetHeight();
                // Undone before the rotation, because mirror and flip apply to the picture after
                // it has been turned.
                if (scene.mirror) u = 1 - u;
                if (scene.flip) v = 1 - v;
                // In the turned frame, then in the frame as it came.
                const double tx = part.left + u * part.GetWidth(), ty = part.top + v * part.GetHeight();
                double sx = tx, sy = ty;
                // Without mirroring, the target's top left corner at 90 maps to sx 0 and sy
                // frame_height: the frame's bottom left, which a clockwise turn brings there.
                if (scene.rotation == 90) sx = ty, sy = frame_height - tx;
                if (scene.rotation == 180) sx = frame_width - tx, sy = frame_height - ty;
                if (scene.rotation == 270) sx = frame_width - ty, sy = tx;
                const auto area = [&](int size, double position) {
                    return RenderScene::GetArea(size, position);
                };
                at_edge |= area(scene.frame_width, sx - beside) != area(scene.frame_width, sx + beside) ||
                           area(scene.frame_height, sy - beside) != area(scene.frame_height, sy + beside);
                expected = RenderScene::kColors[static_cast<size_t>(
                    area(scene.frame_height, sy) * RenderScene::kAreas + area(scene.frame_width, sx))];
            }
            for (const RenderOverlay& overlay : scene.overlays) {
                const RenderBox box = overlay.Place(scene.window_width, scene.window_height);
                if (inside(box, 1)) {
                    expected = overlay.color;
                    // An overlay hides the scene's borders beneath it, so well inside one the
                    // pixel can be judged again.
                    at_edge = false;
                } else if (inside(box, -1)) {
                    at_edge = true;
                }
            }
            if (at_edge) continue;
            ++judged;
            const uint32_t shown = window[static_cast<size_t>(y) * static_cast<size_t>(scene.window_width) +
                                          static_cast<size_t>(x)];
            int difference = 0;
            // Only the low 24 bits count: alpha is ignored, and the channel that differs most
            // decides.
            for (int shift = 0; shift < 24; shift += 8) {
                difference =
                    std::max(difference, std::abs(int(shown >> shift & 255) - int(expected >> shift & 255)));
            }
            wrong += difference > tolerance;
            if (difference <= worst) continue;
            worst = difference;
            worst_x = x;
            worst_y = y;
            worst_expected = expected;
            worst_shown = shown & 0xFFFFFF;
        }
    }
    // With nothing judged there can be no wrong pixel either, so without this test a tiny window
    // would pass.
    if (judged == 0) return testing::AssertionFailure() << "no pixel lies far enough from all borders";
    if (wrong == 0) return testing::AssertionSuccess();
    char colors[64];
    std::snprintf(colors, sizeof(colors), "0x%06X in place of 0x%06X", worst_shown, worst_expected);
    return testing::AssertionFailure() << wrong << " of " << judged << " pixels are wrong, worst at " << worst_x
                                       << "," << worst_y << ": " << colors;
}

}  // namespace kivtest
