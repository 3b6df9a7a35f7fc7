#pragma once

#include <cstddef>

#include "KivVideoFormat.h"

namespace torva {

constexpr uint32_t KIV_COMPOSE_PASS_THROUGH = 1;
constexpr uint32_t KIV_COMPOSE_STREAMS = 2;
constexpr uint32_t KIV_SINGLE_LAYOUT_FITTED = 3;

// How streams become one picture: the first one in a band at the bottom, the others in a row of thumbnails at
// the top. All of them are seen if thumb_height is at most width x 9 / 16 / (streams - 1) and main_height is
// the height that it leaves; a row that is too wide fails.
struct KivCompositeLayout {
    // KIV_COMPOSE_PASS_THROUGH: each picture goes out at once, by itself. Others keep pictures for Commit,
    // which serves several streams only with KIV_COMPOSE_STREAMS.
    uint32_t compose_mode;
    uint32_t single_layout;  // KIV_SINGLE_LAYOUT_FITTED, or pictures of a single stream don't go out
    uint32_t main_height;
    uint32_t thumb_height;
    uint32_t reserved[4];
};
static_assert(sizeof(KivCompositeLayout) == 32);

struct KivCompositeParam {
    uint32_t kind;          // not 0
    KivVideoFormat output;  // pictures come with a time stamp of their own
    KivCompositeLayout layout;
};
static_assert(sizeof(KivCompositeParam) == 64 && offsetof(KivCompositeParam, layout) == 32);

}  // namespace torva
