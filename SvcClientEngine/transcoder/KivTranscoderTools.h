#pragma once

#include "KivResult.h"

namespace torva {

class IKivEngine;
class IKivMultiVideoProcessing;
class IKivVideoSampleAllocator;

// What a transcoder is made of comes from above it. Each factory gives the caller a reference.
struct KivTranscoderTools {
    KivResult (*create_engine)(IKivEngine** out);
    KivResult (*create_composite)(uint32_t video_type, IKivVideoSampleAllocator* pool,
                                  IKivMultiVideoProcessing** out);
    bool (*has_hardware_encoder)();
};

}  // namespace torva
