#pragma once

#include <span>

#include "ContentBox.h"
#include "KivGuarded.h"
#include "KivSampleSideData.h"

namespace torva {

// Keeps the rectangle of a screen where things happen. It follows what the model saw only once that holds
// still, so that the encoder doesn't get a rectangle that jumps. One thread feeds it, any may ask.
class CScreenRoITracker {
public:
    // Pixels of the screen, the time in milliseconds.
    void OnScreenRoIResult(std::span<const ContentBox> boxes, uint64_t now);
    KivRect GetRect() const { return m_rect.Get(); }  // no size: none yet

private:
    KivRect m_last{};  // of the last answer
    uint64_t m_moved_at = 0;
    KivGuarded<KivRect> m_rect;
};

}  // namespace torva
