#pragma once

#include "IKivImageDecoder.h"

namespace torva {

// A decoder for a host's image type: 24 is a film, 23 an animated image, any other a still one. The media
// library reads them all, the system has a decoder for each.
KivResult CreateImageDecoder(IKivImageDecoder** out, uint32_t image_type, bool media_library);

}  // namespace torva
