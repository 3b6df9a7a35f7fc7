#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

// Settings of a portrait filter's effects, as hosts hand them over.

struct KivBrbParam {
    uint8_t enabled;
    uint8_t always_on;            // only shown in the log
    uint32_t OnHysteresisMaxMS;   // how long nobody must be there until the person counts as away,
    uint32_t OffHysteresisMaxMS;  // and how long somebody until that ends
};
static_assert(sizeof(KivBrbParam) == 12 && offsetof(KivBrbParam, OnHysteresisMaxMS) == 4);

struct KivTouchupParam {
    uint32_t mode;       // 0: off; 1 to 3
    float blend_factor;  // 0 to 1
};
static_assert(sizeof(KivTouchupParam) == 8);

}  // namespace torva
