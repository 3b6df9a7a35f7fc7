#pragma once

#include "IPnUnknown.h"

namespace torva {

class IKivVideoDeliverer;

// Ends the walk with any result other than 0.
using KivDelivererCallback = KivResult (*)(IKivVideoDeliverer* deliverer, void* context);

// A producer of pictures: hosts connect consumers here.
class IKivVideoProvider : public IPnUnknown {
public:
    static constexpr KivIid kIid{0xC89B50BF, 0x76BC, 0x4C04, {0x8E, 0xB8, 0x25, 0xB7, 0xD1, 0x98, 0xA7, 0x96}};

    virtual KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) = 0;  // takes a reference
    // On return the consumer gets no more pictures.
    virtual KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) = 0;
    virtual KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context) = 0;
    // At most one picture per interval for this consumer.
    virtual KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer, uint32_t interval_ms) = 0;
};

}  // namespace torva
