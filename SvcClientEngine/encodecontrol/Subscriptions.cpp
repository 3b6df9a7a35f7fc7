/*
 * Holds the operations on subscription data that validation and its callers share: merging limits,
 * asking for AV1, noting downlink reports and handing the VIDs of a class to a stream.
 */
#include "Subscriptions.h"

#include <algorithm>
#include <utility>

#include "EncodeControlTrace.h"
#include "EncodeLimits.h"

namespace torva {

void AddReceivers(KivStreamVids& vids, std::span<const uint8_t> added) {
    // Relies on nNumVids being at most kMaxStreamVids, which the call preserves. What doesn't fit
    // is dropped from the end of `added`.
    const size_t taken = std::min<size_t>(added.size(), kMaxStreamVids - vids.nNumVids);
    std::copy_n(added.begin(), taken, vids.aVidArray + vids.nNumVids);
    vids.nNumVids += static_cast<uint8_t>(taken);
    if (taken == added.size()) return;
    KivLogEvery(30, 1, kLogHead, "AddReceivers() a stream goes to ", kMaxStreamVids, " VIDs at most, ",
                added.size() - taken, " more get no pictures!");
}

void VidClasses::AppendTo(KivStreamVids& vids, int32_t resolution_class) const {
    std::array<uint8_t, 256> receivers;
    size_t count = 0;
    for (size_t vid = 0; vid < m_classes.size(); ++vid) {
        // Compares the stored value, not ClassOf, so VIDs that nobody announced aren't added for
        // class 0. VIDs go in rising order; when room runs out, the highest are left out.
        if (m_classes[vid] == resolution_class) receivers[count++] = static_cast<uint8_t>(vid);
    }
    AddReceivers(vids, {receivers.data(), count});
}

bool Subscriptions::ReportDownlink(int32_t resolution_class, uint32_t bandwidth) {
    // Kept apart from the value in use, so that the next validation can start from it. The
    // comparison is with the value in use, so a report equal to the estimate returns false.
    m_nReportedDownlink[resolution_class] = bandwidth;
    return std::exchange(m_nDownlinkBandwidth[resolution_class], bandwidth) != bandwidth;
}

bool AllTakeAV1(std::span<const KivVideoEncCapability> streams) {
    // True for an empty set as well.
    return std::ranges::all_of(streams, [](const auto& stream) { return stream.maxPicSize != 0; });
}

void MergeLimits(KivVideoEncCapability& stream, const KivVideoEncCapability& other) {
    stream.uProfileLevelID = Stricter(stream.uProfileLevelID, other.uProfileLevelID);
    stream.uMaxFS = Stricter(stream.uMaxFS, other.uMaxFS);
    stream.uMaxMBPS = Stricter(stream.uMaxMBPS, other.uMaxMBPS);
    stream.uMaxFPS = Stricter(stream.uMaxFPS, other.uMaxFPS);
    stream.uMaxWidth = Stricter(stream.uMaxWidth, other.uMaxWidth);
    stream.uMaxHeight = Stricter(stream.uMaxHeight, other.uMaxHeight);
    stream.profile = std::min(stream.profile, other.profile);
    // Here 0 says that the receiver takes no AV1.
    stream.level = std::min(stream.level, other.level);
    // The plain minimum lets 0 win: 921600 merged with 0 gives 0, and ValidateSubscription then
    // doesn't count the stream as AV1.
    stream.maxPicSize = std::min(stream.maxPicSize, other.maxPicSize);
    stream.MaxDecodeRate = std::min(stream.MaxDecodeRate, other.MaxDecodeRate);
}

}  // namespace torva
