#pragma once

#include <span>

#include "ContentBox.h"
#include "KivContentType.h"
#include "KivPictureSize.h"

namespace torva {

// What a picture shows, by what a model saw in it: motion only where it covers enough of the picture, and
// clearly more than text does. KIV_CONTENT_UNKNOWN: the model wasn't sure of anything. Clips the boxes to the
// picture.
KivContentType ResolveContentType(std::span<ContentBox> boxes, KivPictureSize picture);

}  // namespace torva
