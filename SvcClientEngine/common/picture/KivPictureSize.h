#pragma once

#include <cstdint>

namespace torva {

struct KivPictureSize {
    uint32_t width;
    uint32_t height;

    bool operator==(const KivPictureSize&) const = default;
};

}  // namespace torva
