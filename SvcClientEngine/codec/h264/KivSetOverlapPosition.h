#pragma once

#include "KivEncoderOption.h"
#include "cobh264.h"

namespace torva {

// Tells the codec where the camera picture lies on the shared screen; the answer is the codec's.
int32_t KivSetOverlapPosition(CodecEncoder& codec, const KivOverlapPosition& position);

}  // namespace torva
