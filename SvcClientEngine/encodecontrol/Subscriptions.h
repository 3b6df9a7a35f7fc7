#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "KivEncodeParam.h"
#include "KivResult.h"
#include "KivSubscribedStreams.h"

namespace torva {

struct ControlInputs;

// Adds receivers to a stream, as many as it has room for.
void AddReceivers(KivStreamVids& vids, std::span<const uint8_t> added);

// Which class a receiver subscribed to.
class VidClasses {
public:
    VidClasses() { m_classes.fill(kUnknown); }

    void Set(uint8_t vid, int32_t resolution_class) { m_classes[vid] = static_cast<uint8_t>(resolution_class); }
    // Receivers that nobody announced count as the smallest class.
    int32_t ClassOf(uint8_t vid) const { return m_classes[vid] == kUnknown ? 0 : m_classes[vid]; }
    // Adds the receivers of a class to a stream.
    void AppendTo(KivStreamVids& vids, int32_t resolution_class) const;

private:
    static constexpr uint8_t kUnknown = 0xFF;
    std::array<uint8_t, 256> m_classes;
};

// How one subscription is served; classes run from 0 (90p) to 5 (1080p).
struct SubscriptionClass {
    int32_t requested;
    int32_t actual;  // what bandwidth and caps leave of it
    int32_t stream;  // the encoded stream that carries it
};

// What the receivers want. The set as taken stays as it is: each validation starts from it, so that a
// subscription that was merged or cut under one setting is whole again under the next.
struct Subscriptions {
    bool m_bSubscriptionReady = false;
    KivSubscribedStreams taken{};
    std::array<uint32_t, 6> m_nReportedDownlink{};  // for each class; 0: not measured since the set was taken
    KivVideoEncCapability m_sVideoMaxEncCapability{};

    // A shared screen is one stream for all. It goes by the largest subscription, and takes AV1 if all do.
    KivVideoEncCapability SavedScrForDS{};

    // Results of the validation: one subscription for each class, from the smallest.
    KivSubscribedStreams m_sSubscribedStreams{};
    std::array<SubscriptionClass, kMaxSubscribedStreams> m_aSubscrClass{};
    std::array<uint32_t, 6> m_nDownlinkBandwidth{};  // for each class: as reported, else what it may take
    VidClasses m_mapVidToClass;
    uint32_t m_nNumberOfAV1Streams = 0;
    uint32_t m_nMaxSubscribedFS = 0;  // macroblocks

    std::span<const KivVideoEncCapability> Streams() const {
        return {m_sSubscribedStreams.stStream, m_sSubscribedStreams.uNumStreams};
    }
    std::span<const SubscriptionClass> Classes() const {
        return {m_aSubscrClass.data(), m_sSubscribedStreams.uNumStreams};
    }

    // Answers whether this changes what the class gets.
    bool ReportDownlink(int32_t resolution_class, uint32_t bandwidth);
};

// Takes a new set over, marking each offered entry with whether it counts. If none does, the old set stays.
KivResult TakeSubscriptions(int32_t source_type, KivSubscribedStreams& offered, Subscriptions& subscriptions);

// Whether every one of these receivers decodes AV1.
bool AllTakeAV1(std::span<const KivVideoEncCapability> streams);

// Lowers the limits of a stream to those of a subscription that it is to serve too. The bitrate stays that of
// the first: what the lines really carry is reported for each class.
void MergeLimits(KivVideoEncCapability& stream, const KivVideoEncCapability& other);

// Sorts the set as taken into classes, merges those of a class and fills the tables that the generators read.
void ValidateSubscription(const ControlInputs& inputs, Subscriptions& subscriptions);

}  // namespace torva
