#pragma once

#include "IPnUnknown.h"

namespace torva {

class IKivVideoSample;
struct VideoRawDataPack;

// A consumer of pictures, called on the producer's thread. Producers ignore the results.
class IKivVideoDeliverer : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x131D8D30, 0x10D6, 0x459F, {0xA9, 0x56, 0x9B, 0xF6, 0x82, 0x93, 0x2B, 0x08}};

    virtual KivResult DeliverRawImage(const VideoRawDataPack* pack) = 0;  // valid during the call only
    virtual KivResult DeliverImage(IKivVideoSample* sample) = 0;          // AddRef it to keep it
};

}  // namespace torva
