#pragma once

#include "ResolutionClass.h"

namespace torva {

// Divides the uplink among the subscriptions, from the smallest, and lowers the class of those that get too
// little. What a class may take comes back; it writes each subscription's actual class.
struct BitrateAllocation {
    ClassBitrates m_nSubscrpBitrates;    // allotted to a class
    ClassBitrates m_nMaxBitrateOfClass;  // what the subscriptions that ended in it take at most
};
BitrateAllocation xAllocateSubscriptionBitrates(bool av1, const ControlInputs& inputs,
                                                Subscriptions& subscriptions);

}  // namespace torva
