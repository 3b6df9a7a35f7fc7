#pragma once

#include <cstdint>

namespace torva {

enum KivEncodeRuleKind : int32_t {
    KIV_RULE_SHARE = 1,
    KIV_RULE_SHARE_HIGH_FPS = 2,
};

// A limit that the host sets for screens encoded at certain heights.
struct KivEncodeRule {
    int32_t kind;  // KivEncodeRuleKind
    int32_t minHeight;
    int32_t maxHeight;
    int32_t value;   // frames per second
    int32_t value2;  // AV1 encoder speed
};
static_assert(sizeof(KivEncodeRule) == 20);

struct KivEncodeRuleList {
    int32_t count;
    const KivEncodeRule* rules;
};
static_assert(sizeof(KivEncodeRuleList) == 16);

}  // namespace torva
