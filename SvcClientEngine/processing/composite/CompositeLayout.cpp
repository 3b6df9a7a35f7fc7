#include "CompositeLayout.h"

#include <algorithm>

namespace torva {
namespace {

// As wide or as high as the room, whichever comes first.
CompositeRect FitInto(KivPictureSize picture, int64_t width, int64_t height) {
    const int64_t picture_width = picture.width, picture_height = picture.height;
    if (picture_width * height < width * picture_height) {
        return {0, 0, std::max<int64_t>(picture_width * height / picture_height, 2), height};
    }
    return {0, 0, width, std::max<int64_t>(width * picture_height / picture_width, 2)};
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
    CompositeRect rect{0, 0, std::max<int64_t>(height * picture.width / picture.height, 2), height};
    if (rect.width > slot) rect = {0, 0, slot, std::max<int64_t>(slot * picture.height / picture.width, 2)};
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
