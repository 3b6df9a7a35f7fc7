#include "BitrateAllocation.h"

#include <algorithm>

#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeLimits.h"
#include "Subscriptions.h"

namespace torva {

BitrateAllocation xAllocateSubscriptionBitrates(bool av1, const ControlInputs& inputs,
                                                Subscriptions& subscriptions) {
    const ClassBitrates& boundaries = GetBoundaryForCodec(av1, inputs.m_bHigherBRforVideo);
    const auto class_by_bitrate = av1 ? xGetAV1ClassByBitrate : xGetClassByBitrate;
    const auto& downlink = subscriptions.m_nDownlinkBandwidth;

    BitrateAllocation allocation;
    allocation.m_nMaxBitrateOfClass.fill(kMaxBitrate);
    ClassBitrates& allotted = allocation.m_nSubscrpBitrates;
    allotted.fill(kMaxBitrate);
    for (const SubscriptionClass& subscription : subscriptions.Classes()) {
        const int32_t r = subscription.requested;
        allotted[r] = std::min(downlink[r], boundaries[r]);
    }

    uint64_t remaining = inputs.m_nUplinkBandwidth;
    int32_t previous = -1;  // the class in which the subscription before ended
    for (size_t k = 0; k < subscriptions.Streams().size(); ++k) {
        const int32_t r = subscriptions.m_aSubscrClass[k].requested;
        const auto affordable = [&](uint32_t limit) {
            return static_cast<uint32_t>(std::min<uint64_t>({allotted[r], remaining, limit}));
        };
        uint32_t bitrate = affordable(kMaxBitrate);
        int32_t actual = std::min(class_by_bitrate(bitrate, inputs, subscriptions), r);
        if (actual != r && actual <= previous) {
            // It will share the previous one's stream, whose bitrate can then be spent on both.
            const uint32_t shared = allotted[previous];
            remaining += shared;
            bitrate = affordable(shared);
            actual = std::min({class_by_bitrate(bitrate, inputs, subscriptions), r, previous});
        }
        subscriptions.m_aSubscrClass[k].actual = actual;
        allotted[actual] = std::min({allotted[actual], downlink[actual], bitrate});
        if (actual >= previous) remaining -= allotted[actual];
        previous = actual;

        uint32_t& max_bitrate = allocation.m_nMaxBitrateOfClass[actual];
        max_bitrate = std::min(max_bitrate, subscriptions.Streams()[k].uMaxBitRate);
    }
    TraceAllocation(av1, inputs, subscriptions, allocation);
    return allocation;
}

}  // namespace torva
