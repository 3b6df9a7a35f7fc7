/*
 * Joins the boxes of each answer into one rectangle and compares it with the one before. The
 * result reaches m_rect, which other threads read, once the answers agree well enough. m_last and
 * m_moved_at belong to the feeding thread.
 */
#include "CScreenRoITracker.h"

#include <algorithm>

namespace torva {
namespace {

// Shares of two rectangles' union that lies in both.
constexpr float kSame = 0.9f;
constexpr float kMoving = 0.8f;
constexpr uint64_t kHoldMs = 3000;  // after it moved, one that still changes a little must wait

KivRect MergeRoIBoxes(std::span<const ContentBox> boxes) {
    ContentBox all{};
    for (const ContentBox& box : boxes) {
        if (box.category == 0 || box.category == 1 || box.category == 4) continue;
        // Four zeros mean that no box was taken yet. If none is, the result has no size.
        if (all.x1 == 0 && all.y1 == 0 && all.x2 == 0 && all.y2 == 0) {
            all = box;
        } else {
            all = {std::min(all.x1, box.x1),
                   std::min(all.y1, box.y1),
                   std::max(all.x2, box.x2),
                   std::max(all.y2, box.y2),
                   0,
                   0};
        }
    }
    return {static_cast<int32_t>(all.x1), static_cast<int32_t>(all.y1), static_cast<int32_t>(all.x2 - all.x1),
            static_cast<int32_t>(all.y2 - all.y1)};
}

float RectIoU(const KivRect& a, const KivRect& b) {
    const int64_t width = std::min<int64_t>(a.x + a.width, b.x + b.width) - std::max(a.x, b.x);
    const int64_t height = std::min<int64_t>(a.y + a.height, b.y + b.height) - std::max(a.y, b.y);
    // Also keeps rectangles without a size from dividing zero by zero.
    if (width < 1 || height < 1) return 0;
    const int64_t shared = width * height;
    const int64_t both = int64_t{a.width} * a.height + int64_t{b.width} * b.height - shared;
    return static_cast<float>(shared) / static_cast<float>(both);
}

}  // namespace

void CScreenRoITracker::OnScreenRoIResult(std::span<const ContentBox> boxes, uint64_t now) {
    const KivRect rect = MergeRoIBoxes(boxes);
    const float agreement = RectIoU(rect, m_last);
    m_last = rect;
    if (agreement < kMoving) {
        m_moved_at = now;
        return;
    }
    // Two 100x100 rectangles 10 pixels apart agree by 9000/11000, about 0.82, and so must wait
    // until 3 seconds after the last move. From 0.9 on there is no wait, but m_rect changes only
    // if it differs enough itself.
    const bool settled = agreement < kSame ? now - m_moved_at > kHoldMs : RectIoU(rect, m_rect.Get()) < kSame;
    if (settled) m_rect.Set(rect);
}

}  // namespace torva
