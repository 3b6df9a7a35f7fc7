#pragma once

#include "IPnUnknown.h"

namespace torva {

// A sample's buffer starts with bytes that senders may put headers into.
class IKivReservedBytesExtend : public IPnUnknown {
public:
    static constexpr KivIid kIid{0xFA049571, 0x667E, 0x4ADA, {0x86, 0xAE, 0x12, 0xBD, 0x3C, 0x97, 0x35, 0xED}};

    virtual KivResult GetReservedBytes(uint32_t* size) = 0;
};

}  // namespace torva
