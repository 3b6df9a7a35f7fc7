#pragma once

#include "IPnUnknown.h"
#include "VideoRawDataPack.h"

namespace torva {

class IKivVideoSample;

// The converter that hosts get. Calls on one converter must not overlap. IKivVideoColorspaceConverterEx says
// what the operations do.
class IKivVideoColorspaceConverter : public IPnUnknown {
public:
    virtual KivResult ConvertPack(IKivVideoSample* destination, VideoRawDataPack* source, uint32_t offset) = 0;
    virtual KivResult Convert(IKivVideoSample* source, IKivVideoSample* destination, uint32_t offset) = 0;
};

}  // namespace torva
