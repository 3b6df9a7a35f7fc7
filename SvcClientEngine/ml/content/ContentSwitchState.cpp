/*
 * Keeps the run of the type that is seen and the history of the type that is coded, and compares
 * them. KivIsAptToSwitch changes neither, so it says yes again until OnNewSwitch records the
 * change.
 */
#include "ContentSwitchState.h"

#include <algorithm>

#include "KivLog.h"

namespace torva {

void ContentDetectionState::OnNewDetection(uint32_t seen, uint64_t time) {
    if (seen == KIV_CONTENT_UNKNOWN) return;
    if (seen != type) {
        KivLog(2, "torva::ContentDetectionState::OnNewDetection, m_contentType=", seen,
               ", OLD content type timespan = ", GetTimespan(), ", m_continuousCount=", count);
        *this = {.type = seen, .count = 0, .first_seen = time, .last_seen = time};
    }
    // A new type starts with count 0 above, so its first detection makes it 1.
    ++count;
    last_seen = time;
}

void ContentSwitchState::OnNewSwitch(uint32_t coded, uint64_t now) {
    if (coded == KIV_CONTENT_UNKNOWN) return;
    if (coded == type) {
        KivLog(1, "torva::ContentSwitchState::OnNewSwitch, ignore switching to the same content type ", coded);
        return;
    }
    // A time of 0 means that nothing was coded before, and a clock that didn't advance must not
    // wrap round.
    const uint64_t duration = time != 0 && now > time ? now - time : 0;
    type = coded;
    time = now;
    // Larger types are counted as motion, which keeps the index within the array.
    ++counts[std::min<uint32_t>(coded, KIV_CONTENT_MOTION)];
    KivLog(2, "torva::ContentSwitchState::OnNewSwitch, m_contentType=", type, ", m_switchTimestamp=", time,
           ", m_switchCount=", counts[KIV_CONTENT_TEXT] + counts[KIV_CONTENT_MOTION],
           ", OLD content type duration = ", duration);
}

uint32_t ContentSwitchThresholds::GetSeconds(uint32_t type, bool first) const {
    if (type == KIV_CONTENT_TEXT) return first ? first_to_text : to_text;
    return first ? first_to_motion : to_motion;
}

bool KivIsAptToSwitch(const ContentDetectionState& seen, const ContentSwitchState& coded,
                      const ContentSwitchThresholds& thresholds) {
    if (seen.type == KIV_CONTENT_UNKNOWN || seen.type == coded.type) return false;
    // The initial type is counted too. A stream that began as motion takes first_to_text for its
    // first change to text, but to_motion for the way back.
    const uint64_t needed = thresholds.GetSeconds(seen.type, coded.counts[seen.type] == 0) * uint64_t{1000};
    const uint64_t span = seen.GetTimespan();
    // With 8 seconds needed, a span of 7999 is too short and 8000 is enough.
    if (span < needed) return false;
    KivLog(2, "torva::ContentAlternationStates::IsAptToSwitch, from content type ", coded.type,
           ", to content type ", seen.type, ", timespan = ", span, "(>=", needed,
           "), continuous detections = ", seen.count);
    return true;
}

}  // namespace torva
