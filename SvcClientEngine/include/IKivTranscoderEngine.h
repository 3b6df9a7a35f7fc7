#pragma once

#include "IPnUnknown.h"

namespace torva {

class IKivTranscoder;

// Makes transcoders, which don't need it afterwards and know nothing of each other.
class IKivTranscoderEngine : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x24366B2D, 0x73A7, 0x41AD, {0xAA, 0x3C, 0x4F, 0x1D, 0xE4, 0xB1, 0x33, 0xFF}};

    virtual KivResult GetVersion(uint32_t* major, uint32_t* minor) = 0;
    virtual KivResult CreateTranscoder(IKivTranscoder** out) = 0;
};

}  // namespace torva
