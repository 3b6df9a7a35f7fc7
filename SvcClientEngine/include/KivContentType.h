#pragma once

#include "KivResult.h"

namespace torva {

// What a shared screen shows.
enum KivContentType : uint32_t {
    KIV_CONTENT_UNKNOWN = 0,
    KIV_CONTENT_TEXT = 1,
    KIV_CONTENT_MOTION = 2,
};

// Gets a KivContentType. The answer has no effect.
using KivContentTypeCallback = KivResult (*)(void* context, uint32_t content_type);

}  // namespace torva
