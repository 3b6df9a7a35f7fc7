#pragma once

#include <cstddef>
#include <cstdint>

#include "KivVideoFormat.h"

namespace torva {

// Describes a picture in memory of its producer; valid during the call that passes it.
struct VideoRawDataPack {
    uint8_t* planes[3]{};
    uint32_t strides[3]{};
    KivVideoFormat format{};
    uint32_t rotation = 0;     // degrees clockwise: 0, 90, 180 or 270
    uint32_t data_length = 0;  // bytes
    uint8_t unused[176]{};
};
static_assert(sizeof(VideoRawDataPack) == 248);
static_assert(offsetof(VideoRawDataPack, strides) == 24 && offsetof(VideoRawDataPack, format) == 36);
static_assert(offsetof(VideoRawDataPack, rotation) == 64 && offsetof(VideoRawDataPack, data_length) == 68);

}  // namespace torva
