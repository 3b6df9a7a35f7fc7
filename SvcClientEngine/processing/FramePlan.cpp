#include "FramePlan.h"

#include <algorithm>
#include <utility>

namespace torva {
namespace {

uint32_t Even(uint64_t value) {
    return static_cast<uint32_t>(std::min<uint64_t>(value, INT32_MAX)) & ~1u;
}

uint32_t Blocks(uint32_t value) {
    return value & 0xFFE0;
}

KivRect MakeRect(uint32_t left, uint32_t top, KivPictureSize size) {
    return {static_cast<int32_t>(left), static_cast<int32_t>(top), static_cast<int32_t>(size.width),
            static_cast<int32_t>(size.height)};
}

KivRect Centre(KivPictureSize part, KivPictureSize picture) {
    return MakeRect(Even((picture.width - part.width) / 2), Even((picture.height - part.height) / 2), part);
}

KivPictureSize SizeOf(const KivRect& rect) {
    return {static_cast<uint32_t>(rect.width), static_cast<uint32_t>(rect.height)};
}

// The aspect lies on its side where the picture does.
KivRect CutToTurnedAspect(KivPictureSize picture, KivPictureSize aspect) {
    if ((picture.width < picture.height) != (aspect.width < aspect.height)) {
        std::swap(aspect.width, aspect.height);
    }
    return CutToAspect(picture, aspect);
}

KivRect CutForBorders(KivPictureSize picture, KivPictureSize aspect) {
    const uint32_t height = Blocks(picture.height);
    const KivPictureSize part{
        Even(std::min(picture.width, height)),
        Even(std::min<uint64_t>(uint64_t{aspect.height} * height / aspect.width, picture.height))};
    // Small pictures have no block.
    return part.width && part.height ? Centre(part, picture) : CutToTurnedAspect(picture, aspect);
}

// All of the picture, no wider than it is.
FramePlan PlanFit(KivPictureSize picture, KivPictureSize aspect) {
    const KivPictureSize source{Even(picture.width), Even(picture.height)};
    const KivPictureSize output{source.width, Even(uint64_t{source.width} * aspect.height / aspect.width)};
    KivPictureSize content = output;
    if (uint64_t{output.height} * source.width < uint64_t{output.width} * source.height) {
        content.width = Even(uint64_t{output.height} * source.width / std::max(source.height, 1u));
    } else {
        content.height = source.height;
    }
    return {.part = MakeRect(0, 0, source),
            .output = output,
            .place = Centre(content, output),
            .geometry = {output.width, output.height, output.width, output.height, 0, 0}};
}

}  // namespace

bool FramePlan::IsWhole(KivPictureSize picture) const {
    return SizeOf(part) == picture && output == picture && !IsScaled();
}

bool FramePlan::HasBorders() const {
    return SizeOf(place) != output;
}

FramePlan PlanWhole(KivPictureSize picture) {
    const KivRect all = MakeRect(0, 0, picture);
    return {.part = all,
            .output = picture,
            .place = all,
            .geometry = {picture.width, picture.height, picture.width, picture.height, 0, 0}};
}

KivRect CutToAspect(KivPictureSize picture, KivPictureSize aspect) {
    if (aspect.width == 0 || aspect.height == 0) return {};
    KivPictureSize part{Even(picture.width), Even(picture.height)};
    if (uint64_t{picture.width} * aspect.height > uint64_t{picture.height} * aspect.width) {
        part.width = Even(uint64_t{picture.height} * aspect.width / aspect.height);
    } else {
        part.height = Even(uint64_t{picture.width} * aspect.height / aspect.width);
    }
    return part.width && part.height ? Centre(part, picture) : KivRect{};
}

KivRect CutBackground(KivPictureSize picture, bool landscape) {
    const auto [width, height] = picture;
    KivPictureSize part{};
    if (landscape && uint64_t{width} * 9 < uint64_t{height} * 16) {
        part = {Blocks(width), Even(std::min(Blocks(width) * 9 / 16, height))};
    } else if (!landscape && uint64_t{width} * 16 > uint64_t{height} * 9) {
        part = {Even(std::min(Blocks(height) * 9 / 16, width)), Blocks(height)};
    }
    if (part.width && part.height) return Centre(part, picture);
    return CutToAspect(picture, landscape ? KivPictureSize{16, 9} : KivPictureSize{9, 16});
}

KivResult PlanFrame(KivPictureSize picture, const FrameWishes& wishes, FramePlan* plan) {
    const uint32_t method = wishes.immersive ? uint32_t{KIV_RESIZE_NONE} : wishes.resize_method;
    const bool has_aspect = wishes.aspect.width != 0 && wishes.aspect.height != 0;
    const bool upright = wishes.fit_vertical && picture.width < picture.height;
    *plan = PlanWhole(picture);
    switch (method) {
        case KIV_RESIZE_NONE:
            if (upright && !has_aspect && !wishes.keeps_type) return ZEL_E_NOTIMPL;
            break;
        case KIV_RESIZE_CROP:
            if (!has_aspect) return ZEL_E_NOTIMPL;
            plan->part =
                upright ? CutForBorders(picture, wishes.aspect) : CutToTurnedAspect(picture, wishes.aspect);
            break;
        case KIV_RESIZE_FIT:
            if (!has_aspect) return ZEL_E_NOTIMPL;
            *plan = PlanFit(picture, wishes.aspect);
            return plan->place.width > 0 && plan->place.height > 0 ? ZEL_S_OK : ZEL_E_FAIL;
        default:
            return ZEL_E_NOTIMPL;
    }

    const KivPictureSize part = SizeOf(plan->part);
    if (part.width == 0 || part.height == 0) return ZEL_E_FAIL;
    plan->output = part;
    plan->place = MakeRect(0, 0, part);
    if (upright && !wishes.keeps_type) {
        const uint64_t width = uint64_t{part.height} * wishes.aspect.width / wishes.aspect.height;
        plan->output.width = std::max(Even(width), part.width);
        plan->place.x = static_cast<int32_t>((plan->output.width - part.width) / 2);
    }
    plan->geometry = {plan->output.width,
                      plan->output.height,
                      part.width,
                      part.height,
                      static_cast<uint32_t>(plan->place.x),
                      0};
    return ZEL_S_OK;
}

}  // namespace torva
