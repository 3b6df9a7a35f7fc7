#pragma once

#include "ResolutionClass.h"

namespace torva {

// Divides the uplink among the subscriptions, from those that take least, and lowers the class of whoever gets
// too little for his own. Each subscription's actual class is written; all that end in one share its stream.
struct BitrateAllocation {
    ClassBitrates m_nSubscrpBitrates;    // of the stream of a class; together no more than the uplink
    ClassBitrates m_nMaxBitrateOfClass;  // what the subscriptions that ended in it take at most
};
BitrateAllocation xAllocateSubscriptionBitrates(bool av1, const ControlInputs& inputs,
                                                Subscriptions& subscriptions);

}  // namespace torva
