#pragma once

#include "CDraw.h"

namespace torva {

constexpr uint32_t KivFourCC(const char (&name)[5]) {
    return static_cast<uint32_t>(name[0]) | static_cast<uint32_t>(name[1]) << 8 |
           static_cast<uint32_t>(name[2]) << 16 | static_cast<uint32_t>(name[3]) << 24;
}

inline LONG KivWidth(const RECT& rect) {
    return rect.right - rect.left;
}
inline LONG KivHeight(const RECT& rect) {
    return rect.bottom - rect.top;
}
inline bool KivIsEmpty(const RECT& rect) {
    return rect.right <= rect.left || rect.bottom <= rect.top;
}
inline bool KivIsSameRect(const RECT& a, const RECT& b) {
    return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}
bool IsRectInside(const RECT& inner, const RECT& outer);  // false for an empty one
RECT KivToScreen(HWND window, RECT area);                 // from the window's coordinates to the desktop's

// How a frame lies on its target.
struct KivPlacing {
    uint32_t mode = KIV_DRAW_STRETCH;
    RECT user_source{};  // for KIV_DRAW_USER
    RECT user_target{};
};

struct KivDrawRects {
    RECT source;  // the part of the frame that shows
    RECT target;  // where
};

// In upright coordinates. The parts of frames whose colours are coarser than their pixels begin at whole
// colours; fourcc is 0 for RGB. Neither rectangle comes out empty if neither went in so.
KivDrawRects AdjustRectsForAspectRatio(const KivPlacing& placing, const RECT& source, const RECT& target,
                                       uint32_t fourcc);

// Where a picture of that size goes on the area. Empty: nowhere, it isn't drawn.
RECT CalcPictureRect(const RECT& area, const KivDrawPicture& picture, int32_t width, int32_t height);

}  // namespace torva
