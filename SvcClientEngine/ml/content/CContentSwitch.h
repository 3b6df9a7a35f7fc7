#pragma once

#include <deque>
#include <mutex>

#include "ContentSwitchState.h"
#include "ZelConfigHelper.h"

namespace torva {

// How often a stream may change, by the feature toggles.
struct ContentSwitchConfig {
    bool has_thresholds = false;  // else whoever is asked to change waits by himself
    bool alternates = true;       // the first change to either type comes sooner; else only one to motion
    uint32_t motion_to_text = 8;  // seconds
    uint32_t text_to_motion = 3;
    uint32_t feed_interval = 100;  // ms between two pictures, with thresholds
};
ContentSwitchConfig KivReadContentToggles(const zelStore::ZelConfigHelper& store);

// Makes steady wishes out of what each picture shows. A stream should change when the same was seen for long
// enough, and the wish comes again with each picture until the channel says that it has changed. Any thread;
// times are milliseconds.
class CContentSwitch {
public:
    CContentSwitch(const ContentSwitchConfig& config, uint64_t now) : m_config(config), m_recognised_at(now) {}

    // Which type the stream should change to, now that this one is seen (or nothing for certain).
    // KIV_CONTENT_UNKNOWN: it should stay as it is.
    uint32_t OnDetected(uint32_t type, uint64_t now);
    // The channel begins; false: it had begun.
    bool OnInitialType(uint32_t type, uint64_t now);
    void OnSwitched(uint32_t type, uint64_t now);
    void Clear();

    // How much was detected between two changes of the stream, at most, over the last minute.
    struct Fluctuations {
        uint32_t text_to_motion = 0;  // while it was coded for text
        uint32_t motion_to_text = 0;
    };
    Fluctuations GetMaxFluctuations(uint64_t now) const;

private:
    struct Record {
        uint64_t time;
        uint32_t type;
        bool coded;  // else seen
    };

    void Push(const Record& record);  // the caller holds the lock, for these three
    void Prune(uint64_t now);
    bool IsWanted(uint32_t type, uint64_t now);

    const ContentSwitchConfig m_config;
    const ContentSwitchThresholds m_thresholds{.to_text = m_config.motion_to_text,
                                               .to_motion = m_config.text_to_motion};
    mutable std::mutex m_mutex;  // guards all below
    ContentDetectionState m_seen;
    ContentSwitchState m_coded;
    std::deque<Record> m_records;  // newest first
    uint32_t m_last_coded = KIV_CONTENT_UNKNOWN;
    uint32_t m_last_seen = KIV_CONTENT_UNKNOWN;
    uint32_t m_initial = KIV_CONTENT_UNKNOWN;
    bool m_switched = false;   // since the channel began
    uint64_t m_recognised_at;  // the last time that anything was seen for certain
};

}  // namespace torva
