#pragma once

#include <cstdint>

namespace torva {

// What the multi encoder may use.
struct CKivEncoderCreateParam {
    uint8_t bEnableAV1;
    uint8_t bHardWareAccelerator;
    uint8_t bEnableAV1ForSimul;  // AV1 also for streams below the top one
};
static_assert(sizeof(CKivEncoderCreateParam) == 3);

}  // namespace torva
