#pragma once

#include "IPnUnknown.h"

namespace torva {

class IKivVideoSample;

// Tells by models whether a shared screen shows text or a film, through the callback that it was made with.
// That one comes on a thread of the engine's own, again and again until the configuration store says that the
// stream has changed. After the last Release it doesn't come any more, unless that is made inside it.
class IKivAIBasedContentDetectionEngine : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x4A1AD067, 0xCD25, 0x5AFB, {0x95, 0xC4, 0x93, 0x27, 0xB3, 0x83, 0xF3, 0xD5}};

    virtual KivResult Init() = 0;
    // Both take every shared picture, in I420 and on one thread, choose those that they need and never wait for
    // an answer. ZEL_E_INVALIDARG: no picture, or another type.
    virtual KivResult ContentAIDetection(IKivVideoSample* picture) = 0;
    virtual KivResult ScreenRoIDetection(IKivVideoSample* picture) = 0;  // where things happen on the screen
};

}  // namespace torva
