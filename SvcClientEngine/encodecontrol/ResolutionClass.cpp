/*
 * Turns bitrates, picture sizes and outside limits into resolution classes. A bitrate is first
 * matched against a table of inclusive upper boundaries, then lowered to the constraint, then
 * raised to the minimum class. The minimum is applied last, so it wins when the two contradict
 * each other.
 */
#include "ResolutionClass.h"

#include <algorithm>

#include "ControlInputs.h"
#include "Subscriptions.h"

namespace torva {

namespace {

constexpr ClassBitrates kBoundaryForSubscr = {99999, 199999, 639999, 879999, 2499999, 11999999};
// Class 2 reaches beyond class 3 here, so the search goes from 2 straight to 4: 999999 gives 2 and
// 1000000 gives 4. The constraint can still bring that down to 3.
constexpr ClassBitrates kHigherBoundaryForSubscr = {99999, 249999, 999999, 879999, 2499999, 11999999};

// Indexed by rung of the resolution ladder, so it needs one entry for each of the ten rungs.
constexpr int32_t kClassOfRung[] = {0, 1, 2, 2, 3, 3, 3, 4, 4, 5};

// The first class from `first` on whose boundary the bitrate keeps to; one past the last if none does.
int32_t FirstClassFor(uint32_t bitrate, const ClassBitrates& boundaries, int32_t first) {
    return static_cast<int32_t>(
        std::find_if(boundaries.begin() + first, boundaries.end(), [&](uint32_t b) { return bitrate <= b; }) -
        boundaries.begin());
}

}  // namespace

const ClassBitrates& GetBoundaryForSubscr(bool higher_for_video) {
    return higher_for_video ? kHigherBoundaryForSubscr : kBoundaryForSubscr;
}

int32_t xGetConstraint(const ControlInputs& inputs, const Subscriptions& subscriptions) {
    const auto classes = subscriptions.Classes();
    // Without subscriptions the top class stands in, which leaves the decision to the other
    // limits.
    const int32_t constraint = std::min({classes.empty() ? kTopClass : classes.back().requested,
                                         inputs.m_eCaptureVideoType, inputs.m_nMeetingVideoQuality,
                                         inputs.m_nPerformanceDynamic, kClassOfRung[inputs.m_iDPCMaxResIdx]});
    // The result indexes kTopRungOfClass, so a negative input must not get through.
    return std::max(constraint, 0);
}

int32_t xGetMinAllowedConstraint(const ControlInputs& inputs) {
    if (inputs.m_eSourceType == KIV_SOURCE_SHARE_HIGH_FPS) return 2;
    return inputs.m_bDisable90P ? 1 : 0;
}

int32_t xGetClassByBitrate(uint32_t bitrate, const ControlInputs& inputs, const Subscriptions& subscriptions) {
    const int32_t found = FirstClassFor(bitrate, GetBoundaryForSubscr(inputs.m_bHigherBRforVideo), 0);
    return std::max(std::min(found, xGetConstraint(inputs, subscriptions)), xGetMinAllowedConstraint(inputs));
}

int32_t xGetAV1ClassByBitrate(uint32_t bitrate, const ControlInputs& inputs,
                              const Subscriptions& subscriptions) {
    // Starts at 1 because classes 0 and 1 share a boundary; AV1 does not go below class 1.
    const int32_t found = FirstClassFor(bitrate, kBoundaryForSubscrAV1, 1);
    return std::max(
        {std::min(found, xGetConstraint(inputs, subscriptions)), xGetMinAllowedConstraint(inputs), 1});
}

int32_t xGetResolutionClass(uint32_t width, uint32_t height) {
    // Sorting the sides makes portrait and landscape equal. Both must exceed a step, so 1280x720
    // is class 4 and 1280x800 is too.
    const auto [shorter, longer] = std::minmax(width, height);
    if (longer > 1280 && shorter > 720) return 5;
    if (longer > 640 && shorter > 360) return 4;
    if (longer > 320 && shorter > 180) return 2;
    if (longer > 160 && shorter > 90) return 1;
    return 0;
}

}  // namespace torva
