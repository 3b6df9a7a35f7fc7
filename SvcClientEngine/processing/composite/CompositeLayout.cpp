#include "CompositeLayout.h"

#include <algorithm>

namespace torva {
namespace {

// The other side of a picture of that aspect. A line of two pixels is the thinnest that can be drawn.
int64_t ScaleSide(int64_t side, uint32_t wanted, uint32_t given) {
    return std::max<int64_t>(side * wanted / given, 2);
}

// As wide or as high as the room, whichever comes first.
CompositeRect FitInto(KivPictureSize picture, int64_t width, int64_t height) {
    if (picture.width * height < width * picture.height) {
        return {0, 0, ScaleSide(height, picture.width, picture.height), height};
    }
    return {0, 0, width, ScaleSide(width, picture.height, picture.width)};
}

}  // namespace

CompositeRect FitIntoOutput(KivPictureSize picture, KivPictureSize output) {
    CompositeRect rect = FitInto(picture, output.width, output.height);
    rect.x = (output.width - rect.width) / 2;
    rect.y = (output.height - rect.height) / 2;
    return rect;
}

CompositeRect PlaceThumbnail(KivPictureSize picture, const KivCompositeParam& param, uint32_t index,
                             uint32_t count) {
    const int64_t height = param.layout.thumb_height;
    const int64_t slot = height * 16 / 9;
    CompositeRect rect{0, 0, ScaleSide(height, picture.width, picture.height), height};
    if (rect.width > slot) rect = {0, 0, slot, ScaleSide(slot, picture.height, picture.width)};
    const int64_t free = param.output.width - slot * count;
    rect.x = free < 0 ? free : free / 2 + slot * index;  // all of a row that is too wide lies outside
    return rect;
}

CompositeRect PlaceMainPicture(KivPictureSize picture, const KivCompositeParam& param) {
    CompositeRect rect = FitInto(picture, param.output.width, param.layout.main_height);
    rect.x = (param.output.width - rect.width) / 2;
    rect.y = int64_t{param.output.height} - param.layout.main_height;
    return rect;
}

std::optional<CompositeRect> PlaceOverlay(const KivSharedRegionRecord& region, KivPictureSize output) {
    const auto scale = [](uint32_t size, int32_t reference) {
        return reference == 0 ? 1.0 : static_cast<double>(size) / reference;
    };
    const double across = scale(output.width, region.reference_width);
    const double down = scale(output.height, region.reference_height);
    const auto scaled = [](int32_t value, double by) { return static_cast<int64_t>(value * by); };
    CompositeRect rect{scaled(region.x, across), scaled(region.y, down), scaled(region.width, across),
                       scaled(region.height, down)};
    rect.x &= ~int64_t{31};
    rect.width &= ~int64_t{31};
    const bool inside = rect.width >= 1 && rect.height >= 1 && rect.x >= 0 && rect.y >= 0 &&
                        rect.x + rect.width <= output.width && rect.y + rect.height <= output.height;
    return inside ? std::optional(rect) : std::nullopt;
}

}  // namespace torva
