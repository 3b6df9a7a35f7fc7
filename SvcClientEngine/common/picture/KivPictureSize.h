#pragma once

#include <cstdint>

namespace torva {

struct KivPictureSize {
    uint32_t width;
    uint32_t height;

    bool operator==(const KivPictureSize&) const = default;
};

// Whether a stream doesn't stand or lie as the picture does. Beside a square one none does.
constexpr bool KivMustTurn(KivPictureSize stream, KivPictureSize picture) {
    const bool both_stand = picture.width < picture.height && stream.width < stream.height;
    const bool both_lie = picture.width > picture.height && stream.width > stream.height;
    return !both_stand && !both_lie;
}

}  // namespace torva
