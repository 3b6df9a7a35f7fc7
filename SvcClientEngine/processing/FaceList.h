#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "IKivVideoSample.h"
#include "KivPictureSize.h"

namespace torva {

// The faces in a picture, in its pixels.
struct FaceList {
    std::array<KivRect, kKivMaxSampleRects> rects{};
    uint32_t count = 0;

    std::span<const KivRect> All() const { return {rects.data(), count}; }
};

// Reads a face model's answer, {"faceNum":1,"facePos":[[x,y,width,height]]}. Faces are cut to the picture, and
// those outside left out. What is no such text names no faces.
FaceList ReadFaces(std::string_view answer, KivPictureSize picture);

// Where a face is now: the nearest one, if no farther away than the longer side of the face. -1: it isn't
// there.
int32_t FindAgain(const KivRect& face, const FaceList& faces);

// The same regions in a picture of another size. Neither size is 0.
FaceList ScaleFaces(FaceList faces, KivPictureSize from, KivPictureSize to);
KivRect ScaleRect(const KivRect& rect, KivPictureSize from, KivPictureSize to);

}  // namespace torva
