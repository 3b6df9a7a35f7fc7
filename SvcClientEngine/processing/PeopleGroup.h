#pragma once

#include <span>

#include "KivPictureSize.h"
#include "KivSampleSideData.h"

namespace torva {

// Where people are in a picture. Their regions may reach beyond its edges. No picture is empty here.

// Detectors take other things for people too; most have another shape.
bool HasShapeOfPerson(const KivRect& region);

// The part of the picture that shows all people with room around them.
KivRect FramePeople(std::span<const KivRect> people, KivPictureSize picture);

KivRect ScaleRegion(const KivRect& region, KivPictureSize from, KivPictureSize to);

// How much of a region the other one covers.
int32_t GetCoveredPercent(const KivRect& region, const KivRect& other);

}  // namespace torva
