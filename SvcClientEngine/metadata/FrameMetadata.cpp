/*
 * Computes the box around all regions but the first; with no others it is all zero.
 */
#include "FrameMetadata.h"

#include <algorithm>

namespace torva {

KivBoundingBox CalcRectsBoundingBox(std::span<const KivRect> rects) {
    if (rects.size() < 2) return {};
    // The first region replaces these minima: x 10 and width 30 alone give 10 and 40.
    KivBoundingBox box{INT32_MAX, INT32_MAX, 0, 0};
    for (const KivRect& rect : rects.subspan(1)) {
        box.min_x = std::min(box.min_x, rect.x);
        box.min_y = std::min(box.min_y, rect.y);
        box.max_x = std::max(box.max_x, rect.x + rect.width);
        box.max_y = std::max(box.max_y, rect.y + rect.height);
    }
    return box;
}

}  // namespace torva
