#pragma once

#include "KivResult.h"
#include "VideoRawDataPack.h"

namespace torva {

class IKivVideoSample;

// Turns a picture of one type into another. Each user owns its converter and calls it from one thread at a
// time. The offset moves the destination's planes, which are painted black first: a picture narrower than its
// sample.
class IKivVideoColorspaceConverterEx {
public:
    virtual ~IKivVideoColorspaceConverterEx() = default;
    // Gives the pixel framework behind the converter; 1 for success, 0 and null for failure.
    virtual uint32_t Init(void** framework) = 0;
    virtual KivResult ConvertPack(IKivVideoSample* destination, VideoRawDataPack* source, uint32_t offset) = 0;
    virtual KivResult Convert(IKivVideoSample* source, IKivVideoSample* destination, uint32_t offset) = 0;
};

}  // namespace torva
