#pragma once

#include <algorithm>

namespace torva {

constexpr float kKivSlowerRate = 1e4f;

// How well a rate that a camera has serves somebody who wants another one: the nearest comes first, but a
// slower one (from kKivSlowerRate on) after all others. 0: it is the wanted one, as cameras round.
inline float KivGetRateDistance(float rate, float wanted) {
    constexpr float kRounding = 0.01f;
    if (rate + kRounding < wanted) return kKivSlowerRate + wanted - rate;
    return std::max(0.0f, rate - wanted - kRounding);
}

}  // namespace torva
