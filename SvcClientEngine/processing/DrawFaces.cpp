#include "DrawFaces.h"

namespace torva {
namespace {

struct Color {
    uint8_t y, u, v;
};

void Set(const KivPictureView& picture, int32_t x, int32_t y, const Color& color) {
    if (x < 0 || y < 0 || x >= static_cast<int32_t>(picture.width) ||
        y >= static_cast<int32_t>(picture.height)) {
        return;
    }
    const auto at = [&](int plane, int32_t column, int32_t row) -> uint8_t& {
        return picture.planes[plane][size_t{picture.strides[plane]} * static_cast<uint32_t>(row) + column];
    };
    at(0, x, y) = color.y;
    at(1, x / 2, y / 2) = color.u;
    at(2, x / 2, y / 2) = color.v;
}

void DrawBorder(const KivPictureView& picture, const KivRect& rect, const Color& color, int32_t step) {
    for (int32_t x = rect.x; x <= rect.x + rect.width; x += step) {
        Set(picture, x, rect.y, color);
        Set(picture, x, rect.y + rect.height, color);
    }
    for (int32_t y = rect.y; y <= rect.y + rect.height; y += step) {
        Set(picture, rect.x, y, color);
        Set(picture, rect.x + rect.width, y, color);
    }
}

}  // namespace

void DrawWindow(const KivPictureView& picture, const KivRect& window, std::span<const KivRect> faces) {
    DrawBorder(picture, window, {255, 0, 0}, 1);
    constexpr Color kCross{0, 255, 0};
    for (int32_t x = 0; x < static_cast<int32_t>(picture.width); x += 2) {
        Set(picture, x, window.y + window.height / 2, kCross);
    }
    for (int32_t y = 0; y < static_cast<int32_t>(picture.height); y += 2) {
        Set(picture, window.x + window.width / 2, y, kCross);
    }
    if (!faces.empty()) DrawBorder(picture, faces[0], {255, 255, 0}, 2);
}

void DrawFace(const KivPictureView& picture, const KivRect& face) {
    DrawBorder(picture, face, {255, 255, 255}, 1);
}

}  // namespace torva
