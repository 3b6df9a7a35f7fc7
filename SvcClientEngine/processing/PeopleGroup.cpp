#include "PeopleGroup.h"

#include <algorithm>
#include <cstdint>

namespace torva {
namespace {

// A frame never takes in the last column and row.
KivRect Between(int64_t left, int64_t top, int64_t right, int64_t bottom, KivPictureSize picture) {
    const int64_t last_column = int64_t{picture.width} - 1, last_row = int64_t{picture.height} - 1;
    const int64_t x = std::clamp<int64_t>(left, 0, last_column), y = std::clamp<int64_t>(top, 0, last_row);
    return {static_cast<int32_t>(x), static_cast<int32_t>(y),
            static_cast<int32_t>(std::clamp(right, x, last_column) - x),
            static_cast<int32_t>(std::clamp(bottom, y, last_row) - y)};
}

// Up to three times the person's size, and as wide as it is high where the person's width allows.
KivRect FrameOne(const KivRect& person, KivPictureSize picture) {
    const int64_t x = person.x, y = person.y, w = person.width, h = person.height;
    const int64_t picture_width = picture.width, picture_height = picture.height;
    const auto column = [&](int64_t at) { return std::clamp<int64_t>(at, 0, picture_width); };
    const auto row = [&](int64_t at) { return std::clamp<int64_t>(at, 0, picture_height); };

    const int64_t room = w >= 3 * h ? w : h;
    const int64_t above = row(y);
    const int64_t below = picture_height - row(y + h);
    int64_t top = row(y - h);
    if (below < room) top = row(y + below - 2 * room);
    if (above < room) top = 0;
    const int64_t bottom = top + h + std::min(above + below, 2 * room);

    const int64_t height = row(bottom) - top;
    if (height < w) return Between(x, top, x + w, bottom, picture);
    if (height <= 3 * w) {
        const int64_t left = column(x - (height - w - 2) / 2);
        return Between(left, top, left + height - 2, bottom, picture);
    }
    const int64_t beside = column(x);
    const int64_t left = column(x - w);
    const int64_t width =
        beside < w ? 2 * w + beside : w + std::min(beside + picture_width - column(x + w), 2 * w);
    return Between(left, top, left + width, bottom, picture);
}

int64_t GetArea(const KivRect& rect) {
    return int64_t{rect.width} * rect.height;
}

}  // namespace

bool HasShapeOfPerson(const KivRect& region) {
    if (region.height < 1) return false;
    const double aspect = static_cast<double>(region.width) / region.height;
    return aspect > 9.0 / 32 && aspect < 32.0 / 9;
}

KivRect FramePeople(std::span<const KivRect> people, KivPictureSize picture) {
    if (people.size() == 1) return FrameOne(people[0], picture);
    if (people.size() > 3) return Between(0, 0, picture.width, picture.height, picture);

    int64_t left = INT32_MAX, top = INT32_MAX, right = 0, bottom = 0;
    for (const KivRect& person : people) {
        left = std::min<int64_t>(left, person.x);
        top = std::min<int64_t>(top, person.y);
        right = std::max(right, int64_t{person.x} + person.width);
        bottom = std::max(bottom, int64_t{person.y} + person.height);
    }
    const KivRect& largest = *std::ranges::max_element(people, {}, GetArea);
    int64_t beside = largest.width, above = largest.height, below = 2 * above;
    // Small people get more room.
    if (20.0 * (right - left) * (bottom - top) < 1.0 * picture.width * picture.height) {
        beside += beside / 2;
        below += above / 2;
        above += above / 2;
    }

    const int64_t last_row = int64_t{picture.height} - 1;
    const int64_t first_row = std::clamp<int64_t>(top - above, 0, last_row);
    const int64_t wanted = first_row + bottom - top + below;
    // What has no room below goes above.
    const int64_t excess = std::max<int64_t>(wanted - last_row, 0);
    return Between(left - beside, first_row - excess, right + beside, wanted, picture);
}

KivRect ScaleRegion(const KivRect& region, KivPictureSize from, KivPictureSize to) {
    const auto scale = [](int64_t value, uint32_t old_side, uint32_t new_side) {
        return static_cast<int32_t>(value * new_side / old_side);
    };
    return {scale(region.x, from.width, to.width), scale(region.y, from.height, to.height),
            scale(region.width, from.width, to.width), scale(region.height, from.height, to.height)};
}

int32_t GetCoveredPercent(const KivRect& region, const KivRect& other) {
    const auto overlap = [](int64_t at, int64_t length, int64_t other_at, int64_t other_length) {
        const int64_t end = std::min(at + length, other_at + other_length);
        return std::max<int64_t>(end - std::max(at, other_at), 0);
    };
    const int64_t common = overlap(region.x, region.width, other.x, other.width) *
                           overlap(region.y, region.height, other.y, other.height);
    return common == 0 ? 0 : static_cast<int32_t>(100.0 * common / GetArea(region));
}

}  // namespace torva
