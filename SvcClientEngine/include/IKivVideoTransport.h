#pragma once

#include "IPnUnknown.h"

namespace torva {

struct KivVideoFormat;

enum KivTransportFlag : uint32_t {
    KIV_TRANSPORT_END_OF_FRAME = 0x4,
    KIV_TRANSPORT_NOT_SHOWN = 0x10,  // decoded, but left out to catch up with the sound
};

// An object of the host that takes encoded units past the RTP stack: from a send channel whose application type
// isn't 0, and from a receive channel those that it decoded. It is not referenced.
class IKivVideoTransport : public IPnUnknown {
public:
    static constexpr KivIid kIid{0xBE441537, 0xEB72, 0x46E6, {0x89, 0xB1, 0xAD, 0xFD, 0x8B, 0xB3, 0xD5, 0xF5}};

    // The unit comes without start code, and those of AV1 without the temporal delimiter (0x12 0x00) that files
    // have before each picture. Its format's type is zel::ZelRelayedUnit. Both are valid during the call only;
    // the result is ignored.
    virtual KivResult OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                                    uint32_t flags) = 0;
};

}  // namespace torva
