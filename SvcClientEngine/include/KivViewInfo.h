#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

struct KivViewVector {
    float x;
    float y;
    float z;
};

// The corners of the picture's views in space. Decoders take the block as an option.
struct KivViewInfo {
    KivViewVector left[3];
    KivViewVector right[3];  // top left and top right first
    uint16_t control_id;
    uint8_t binocular_output;  // 1: there is a left view
};
static_assert(sizeof(KivViewInfo) == 76);
static_assert(offsetof(KivViewInfo, control_id) == 72);

}  // namespace torva
