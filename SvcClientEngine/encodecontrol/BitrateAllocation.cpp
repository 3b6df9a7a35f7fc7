#include "BitrateAllocation.h"

#include <algorithm>

#include "ControlInputs.h"
#include "EncodeControlTrace.h"
#include "EncodeLimits.h"
#include "Subscriptions.h"

namespace torva {

namespace {

// What a subscription gets if the uplink suffices.
struct Wish {
    uint32_t bitrate;
    int32_t resolution_class;
};

}  // namespace

BitrateAllocation xAllocateSubscriptionBitrates(bool av1, const ControlInputs& inputs,
                                                Subscriptions& subscriptions) {
    const auto streams = subscriptions.Streams();
    const ClassBitrates& boundaries = GetBoundaryForCodec(av1, inputs.m_bHigherBRforVideo);
    const auto class_by_bitrate = av1 ? xGetAV1ClassByBitrate : xGetClassByBitrate;
    const auto class_for = [&](uint32_t bitrate, int32_t requested) {
        return std::min(class_by_bitrate(bitrate, inputs, subscriptions), requested);
    };

    std::array<Wish, kMaxSubscribedStreams> wishes;
    for (size_t k = 0; k < streams.size(); ++k) {
        const int32_t requested = subscriptions.m_aSubscrClass[k].requested;
        const uint32_t bitrate = std::min(
            {subscriptions.m_nDownlinkBandwidth[requested], boundaries[requested], streams[k].uMaxBitRate});
        wishes[k] = {bitrate, class_for(bitrate, requested)};
    }

    BitrateAllocation allocation{};
    allocation.m_nMaxBitrateOfClass.fill(kMaxBitrate);
    uint32_t remaining = inputs.m_nUplinkBandwidth;
    int32_t largest = -1;  // class of the streams so far
    // Whoever subscribed to a large picture but takes little comes before those whose stream costs more.
    for (int32_t c = 0; c <= kTopClass; ++c) {
        for (size_t k = 0; k < streams.size(); ++k) {
            const auto [wanted, wanted_class] = wishes[k];
            if (wanted_class != c) continue;
            auto& [requested, actual, stream] = subscriptions.m_aSubscrClass[k];
            actual = class_for(std::min(wanted, remaining), requested);
            uint32_t available = remaining;
            if (actual <= largest) {
                // Not enough is left for a larger stream, so this subscription shares the largest.
                actual = largest;
                available = allocation.m_nSubscrpBitrates[largest];
            }
            largest = actual;
            const uint32_t boundary = boundaries[inputs.m_bHigherBRforVideo ? requested : actual];
            uint32_t& bitrate = allocation.m_nSubscrpBitrates[actual];
            remaining += bitrate;
            bitrate = std::min({wanted, available, boundary});
            remaining -= bitrate;
            uint32_t& max_bitrate = allocation.m_nMaxBitrateOfClass[actual];
            max_bitrate = std::min(max_bitrate, streams[k].uMaxBitRate);
        }
    }
    TraceAllocation(av1, inputs, subscriptions, allocation);
    return allocation;
}

}  // namespace torva
