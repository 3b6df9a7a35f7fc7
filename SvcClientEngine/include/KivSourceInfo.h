#pragma once

#include <cstdint>

namespace torva {

enum KivVideoSourceType : int32_t {
    KIV_SOURCE_VIDEO = 1,
    KIV_SOURCE_SVS = 2,
    KIV_SOURCE_SHARE = 3,
    KIV_SOURCE_AVATAR = 4,
    KIV_SOURCE_FILE = 5,
    KIV_SOURCE_SHARE_HIGH_FPS = 6,
};

// What a send stream is made from.
struct KivSourceInfo {
    int32_t nType;  // KivVideoSourceType
    int32_t nWidth;
    int32_t nHeight;
    float nFrameRate;
};
static_assert(sizeof(KivSourceInfo) == 16);

}  // namespace torva
