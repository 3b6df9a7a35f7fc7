#pragma once

#include "IKivVideoProcessing.h"
#include "KivPictureSize.h"
#include "KivSampleSideData.h"

namespace torva {

// How a picture goes out.
struct FramePlan {
    KivRect part{};           // of the picture that is shown
    KivPictureSize output{};  // what goes out,
    KivRect place{};          // and where the part lies in it, with black around it
    KivOutputGeometry geometry{};

    bool IsWhole(KivPictureSize picture) const;  // the picture goes out as it is
    bool IsScaled() const { return part.width != place.width || part.height != place.height; }
    bool HasBorders() const;
};

struct FrameWishes {
    uint32_t resize_method = 0;
    KivPictureSize aspect{};    // of the output, as two numbers
    bool fit_vertical = false;  // upright pictures get black at their sides, up to the aspect
    bool immersive = false;     // no method counts
    bool keeps_type = false;    // the picture goes out without being drawn anew: it is cut, but gets no borders
};

// All edges of drawn pictures are even but the left one of upright pictures between black sides.
// ZEL_E_NOTIMPL: there is no such method, or no aspect. ZEL_E_FAIL: nothing would be left of the picture.
KivResult PlanFrame(KivPictureSize picture, const FrameWishes& wishes, FramePlan* plan);

// The picture as it is.
FramePlan PlanWhole(KivPictureSize picture);

// The largest part of an aspect, in the middle of the picture. Its size is 0 when there is none.
KivRect CutToAspect(KivPictureSize picture, KivPictureSize aspect);

// The same for a background of 16:9, or of 9:16 for upright pictures, whose size suits the blending.
KivRect CutBackground(KivPictureSize picture, bool landscape);

}  // namespace torva
