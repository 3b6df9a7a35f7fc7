#include "DrawGeometry.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace torva {

namespace {

bool IsPlanar(uint32_t fourcc) {
    return fourcc == KivFourCC("I420") || fourcc == KivFourCC("YV12") || fourcc == KivFourCC("NV12");
}
bool IsPacked(uint32_t fourcc) {
    return fourcc == KivFourCC("YUY2") || fourcc == KivFourCC("UYVY");
}

constexpr LONG kSmallestPart = 4;

// A part of `size` pixels in the middle of `whole`, both multiples of `grain`.
struct Part {
    LONG offset;
    LONG size;
};
Part CutMiddle(LONG whole, float wanted, LONG grain) {
    const LONG size = std::clamp<LONG>(static_cast<LONG>(wanted), std::min<LONG>(kSmallestPart, whole), whole);
    const LONG offset = (whole - size) / 2;
    return {offset - offset % grain, std::max<LONG>(size - size % grain, std::min<LONG>(grain, whole))};
}

KivDrawRects Fit(const RECT& source, const RECT& target, float source_aspect, float target_aspect) {
    RECT placed = target;
    if (source_aspect > target_aspect) {
        const LONG height =
            std::max<LONG>(static_cast<LONG>(static_cast<float>(KivWidth(target)) / source_aspect), 1);
        placed.top = target.top + (KivHeight(target) - height) / 2;
        placed.bottom = placed.top + height;
    } else if (target_aspect > source_aspect) {
        const LONG width =
            std::max<LONG>(static_cast<LONG>(static_cast<float>(KivHeight(target)) * source_aspect), 1);
        placed.left = target.left + (KivWidth(target) - width) / 2;
        placed.right = placed.left + width;
    }
    return {source, placed};
}

KivDrawRects Fill(const RECT& source, const RECT& target, float source_aspect, float target_aspect,
                  uint32_t fourcc) {
    if (std::abs(source_aspect - target_aspect) < 0.01f) return {source, target};
    RECT shown = source;
    if (target_aspect > source_aspect) {
        const LONG grain = IsPacked(fourcc) ? 4 : IsPlanar(fourcc) ? 2 : 1;
        const Part part =
            CutMiddle(KivHeight(source), static_cast<float>(KivWidth(source)) / target_aspect, grain);
        shown.top = source.top + part.offset;
        shown.bottom = shown.top + part.size;
    } else {
        const LONG grain = IsPacked(fourcc) || IsPlanar(fourcc) ? 4 : 1;
        const Part part =
            CutMiddle(KivWidth(source), static_cast<float>(KivHeight(source)) * target_aspect, grain);
        shown.left = source.left + part.offset;
        shown.right = shown.left + part.size;
    }
    return {shown, target};
}

KivDrawRects PlaceAsAsked(const KivPlacing& placing, const RECT& source, const RECT& target, uint32_t fourcc) {
    KivDrawRects rects{source, target};
    RECT part = placing.user_source;
    part.right = std::min(part.right, source.right);
    if (IsRectInside(part, source)) {
        if (IsPlanar(fourcc) || IsPacked(fourcc)) part.left -= part.left % 2;
        if (IsPlanar(fourcc)) part.top -= part.top % 2;
        part.right -= KivWidth(part) % 4;
        part.bottom -= KivHeight(part) % 2;
        if (!KivIsEmpty(part)) rects.source = part;
    }
    if (IsRectInside(placing.user_target, target)) rects.target = placing.user_target;
    return rects;
}

bool IsGiven(float fraction) {
    return fraction >= 0 && fraction <= 1;
}

LONG ToPixels(float value) {
    constexpr float kFarthest = 1 << 24;
    return std::isfinite(value) ? static_cast<LONG>(std::clamp(value, -kFarthest, kFarthest)) : 0;
}

struct Span {
    LONG begin;
    LONG end;
};

// One direction of a placement by fractions.
Span PlaceByFractions(LONG begin, LONG end, float first, float second, int32_t size) {
    const auto at = [&](float fraction) {
        return begin + static_cast<LONG>(static_cast<float>(end - begin) * fraction);
    };
    if (IsGiven(second) && !IsGiven(first)) return {at(second) - size, at(second)};
    const LONG left = IsGiven(first) ? at(first) : begin;
    return {left, IsGiven(second) ? at(second) : left + size};
}

}  // namespace

bool IsRectInside(const RECT& inner, const RECT& outer) {
    return !KivIsEmpty(inner) && inner.left >= outer.left && inner.right <= outer.right &&
           inner.top >= outer.top && inner.bottom <= outer.bottom;
}

RECT KivToScreen(HWND window, RECT area) {
    MapWindowPoints(window, nullptr, reinterpret_cast<POINT*>(&area), 2);
    return area;
}

KivDrawRects AdjustRectsForAspectRatio(const KivPlacing& placing, const RECT& source, const RECT& target,
                                       uint32_t fourcc) {
    if (KivIsEmpty(source) || KivIsEmpty(target)) return {source, target};
    const auto aspect = [](const RECT& rect) {
        return static_cast<float>(KivWidth(rect)) / static_cast<float>(KivHeight(rect));
    };
    switch (placing.mode) {
        case KIV_DRAW_FIT:
            return Fit(source, target, aspect(source), aspect(target));
        case KIV_DRAW_FILL:
            return Fill(source, target, aspect(source), aspect(target), fourcc);
        case KIV_DRAW_USER:
            return PlaceAsAsked(placing, source, target, fourcc);
        default:
            return {source, target};
    }
}

RECT CalcPictureRect(const RECT& area, const KivDrawPicture& picture, int32_t width, int32_t height) {
    if ((picture.flags & KIV_FRACTIONS) != 0) {
        const Span x = PlaceByFractions(area.left, area.right, picture.x1, picture.x2, width);
        const Span y = PlaceByFractions(area.top, area.bottom, picture.y1, picture.y2, height);
        return {x.begin, y.begin, x.end, y.end};
    }
    const auto place = [&](LONG begin, LONG end, float offset, uint32_t from_end) {
        return (picture.flags & from_end) != 0 ? end - ToPixels(offset) : begin + ToPixels(offset);
    };
    return {place(area.left, area.right, picture.x1, KIV_X1_FROM_RIGHT),
            place(area.top, area.bottom, picture.y1, KIV_Y1_FROM_BOTTOM),
            place(area.left, area.right, picture.x2, KIV_X2_FROM_RIGHT),
            place(area.top, area.bottom, picture.y2, KIV_Y2_FROM_BOTTOM)};
}

}  // namespace torva
