/*
 * Turns what single pictures show into a decision to change the type that a stream is coded for.
 * OnDetected notes the type in m_seen and lets IsWanted pick a rule by the config, while
 * OnInitialType and OnSwitched report what the stream is coded for. Both kinds of event meet in
 * m_records, from which GetMaxFluctuations counts. The public methods take m_mutex, and the
 * private ones rely on it being held.
 */
#include "CContentSwitch.h"

#include <algorithm>

#include "KivLog.h"

namespace torva {
namespace {

// Longer than kFluctuationMs, so that Prune doesn't drop a record that GetMaxFluctuations still
// has to count.
constexpr uint64_t kKeptMs = 70000;
constexpr uint64_t kFluctuationMs = 60000;
constexpr uint64_t kUnrecognisedMs = 6000;  // after which a screen counts as text

}  // namespace

ContentSwitchConfig KivReadContentToggles(const zelStore::ZelConfigHelper& store) {
    ContentSwitchConfig config;
    config.has_thresholds =
        static_cast<bool>(store.GetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig));
    if (config.has_thresholds) {
        const auto read = [&](zelStore::ZelFeatureToggleID id, uint32_t& seconds) {
            const auto value = static_cast<int32_t>(store.GetFeatureToggle(id).ToUint64());
            // A value outside 1 to 30 leaves the default as it is, so 0 for motion_to_text still
            // means 8 seconds.
            if (value >= 1 && value <= 30) seconds = static_cast<uint32_t>(value);
        };
        read(zelStore::AIDetectionMotionToTextSwitchThreshold, config.motion_to_text);
        read(zelStore::AIDetectionTextToMotionSwitchThreshold, config.text_to_motion);
        if (store.HaveFeatureToggle(zelStore::AIDetectionFrameFeedInterval)) {
            config.feed_interval = static_cast<uint32_t>(
                store.GetFeatureToggle(zelStore::AIDetectionFrameFeedInterval).ToUint64());
        }
    }
    const ConfigData alternates = store.GetFeatureToggle(zelStore::ContentAltStates);
    // A toggle that isn't valid counts as switched on.
    config.alternates = !alternates.IsValid() || static_cast<bool>(alternates);
    return config;
}

uint32_t CContentSwitch::OnDetected(uint32_t type, uint64_t now) {
    const std::lock_guard lock(m_mutex);
    if (type != KIV_CONTENT_UNKNOWN) {
        m_recognised_at = now;
    } else if (now < m_recognised_at + kUnrecognisedMs) {
        KivLog(1,
               "torva::CKivAIBasedContentDetectionWrapper::ResolveLatestContentType, eContentType=0, "
               "[no detection]");
        // Leaves m_seen alone, so a short gap doesn't break a run of the same type. If something
        // was recognised last at 10000, an unknown picture at 15999 ends here, while one at 16000
        // counts as text.
        return KIV_CONTENT_UNKNOWN;
    } else {
        type = KIV_CONTENT_TEXT;
        KivLog(1, "torva::CKivAIBasedContentDetectionWrapper::ResolveLatestContentType, eContentType=", type,
               ", [no detection] ESCAPE after: ", now - m_recognised_at, "ms");
    }
    Prune(now);
    m_seen.OnNewDetection(type, now);
    return IsWanted(type, now) ? type : KIV_CONTENT_UNKNOWN;
}

bool CContentSwitch::IsWanted(uint32_t type, uint64_t now) {
    if (m_config.alternates) {
        Push({now, type, false});
        return m_config.has_thresholds ? KivIsAptToSwitch(m_seen, m_coded, m_thresholds) : m_seen.count >= 2;
    }
    if (!m_config.has_thresholds) return m_seen.count >= 2;
    if (m_last_seen != type) {
        Push({now, type, false});
        return false;
    }
    if (m_last_coded == type) return false;
    // In this mode a record is pushed for a seen type just when it differs from the one before, so
    // the newest uncoded record tells when the present run began.
    const auto begin = std::ranges::find(m_records, false, &Record::coded);
    if (begin == m_records.end() || begin->type != type) return false;
    // Until OnSwitched was called, a change to motion has its own wait. With 8 seconds to text and
    // a run that began at 20000, the wish comes at 28000 at the earliest.
    const uint32_t seconds = type == KIV_CONTENT_TEXT ? m_config.motion_to_text
                             : m_switched             ? m_config.text_to_motion
                                                      : m_thresholds.first_to_motion;
    return now >= begin->time + seconds * uint64_t{1000};
}

bool CContentSwitch::OnInitialType(uint32_t type, uint64_t now) {
    const std::lock_guard lock(m_mutex);
    if (m_initial != KIV_CONTENT_UNKNOWN) return false;
    Push({now, type, true});
    m_initial = type;
    // Starts the wait for unrecognised pictures anew, so that time before the channel began
    // doesn't count.
    m_recognised_at = now;
    return true;
}

void CContentSwitch::OnSwitched(uint32_t type, uint64_t now) {
    const std::lock_guard lock(m_mutex);
    Push({now, type, true});
    m_switched = true;
}

void CContentSwitch::Clear() {
    const std::lock_guard lock(m_mutex);
    m_seen = {};
    m_coded = {};
    m_records.clear();
    m_last_coded = m_last_seen = m_initial = KIV_CONTENT_UNKNOWN;
    m_switched = false;
}

void CContentSwitch::Push(const Record& record) {
    m_records.push_front(record);
    (record.coded ? m_last_coded : m_last_seen) = record.type;
    if (record.coded) m_coded.OnNewSwitch(record.type, record.time);
}

// Adds to the record's time, as subtracting from a now below 70000 would wrap round. The oldest
// records lie at the back, so the loop may stop at the first that is young enough.
void CContentSwitch::Prune(uint64_t now) {
    while (!m_records.empty() && m_records.back().time + kKeptMs < now) m_records.pop_back();
}

CContentSwitch::Fluctuations CContentSwitch::GetMaxFluctuations(uint64_t now) const {
    Fluctuations most;
    const std::lock_guard lock(m_mutex);
    // Backwards in time: `other` is what the stream changed to next, or could change to now.
    uint32_t other = m_last_coded == KIV_CONTENT_TEXT     ? KIV_CONTENT_MOTION
                     : m_last_coded == KIV_CONTENT_MOTION ? KIV_CONTENT_TEXT
                                                          : KIV_CONTENT_UNKNOWN;
    uint32_t count = 0;
    // Credits the count to the change that `other` stands for. From newest to oldest, two seen,
    // coded motion, three seen, coded text gives motion_to_text 2 and text_to_motion 3.
    const auto end_run = [&] {
        if (other == KIV_CONTENT_MOTION) most.text_to_motion = std::max(most.text_to_motion, count);
        if (other == KIV_CONTENT_TEXT) most.motion_to_text = std::max(most.motion_to_text, count);
        count = 0;
    };
    for (const Record& record : m_records) {
        if (now - record.time > kFluctuationMs) break;
        if (record.coded) {
            end_run();
            other = record.type;
        } else {
            ++count;
        }
    }
    // The oldest run has no coded record to close it when the minute or the list ends first.
    end_run();
    return most;
}

}  // namespace torva
