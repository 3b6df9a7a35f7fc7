#pragma once

#include <algorithm>
#include <mutex>

#include "CallClock.h"
#include "PictureLog.h"
#include "PictureMark.h"

// Looks at what arrives of one stream: whose pictures, how old, and whether one is overdue.
class PictureJudge final : public torva::CPnUnknown<torva::IKivVideoDeliverer> {
public:
    // Why nothing new came for too long. kMachine: all cores were busy; kEngine: there is no such reason.
    enum Cause : uint8_t { kLine, kSource, kMachine, kEngine, kCauses };

    struct Tally {
        uint64_t sent = 0;
        uint64_t shown = 0;
        uint64_t damaged = 0;
        uint64_t mixed_up = 0;  // somebody else's
        uint64_t delays_ms = 0;
        uint32_t freezes[kCauses]{};
        uint64_t longest_wait_ms = 0;  // for a picture that could be there

        void Add(const Tally& other) {
            sent += other.sent;
            shown += other.shown;
            damaged += other.damaged;
            mixed_up += other.mixed_up;
            delays_ms += other.delays_ms;
            for (int i = 0; i < kCauses; ++i) freezes[i] += other.freezes[i];
            longest_wait_ms = std::max(longest_wait_ms, other.longest_wait_ms);
        }
    };

    PictureJudge(const CallClock& clock, uint8_t owner, PictureLog& log, uint64_t longest_wait_ms)
        : m_clock(clock),
          m_longest_wait(longest_wait_ms),
          m_owner(owner),
          m_log(log),
          m_sent_before(log.GetCount()),
          m_well_since(clock.Now()),
          m_newest(clock.GetNumber()),
          m_newest_time(m_well_since) {}

    void SetLine(bool well) {
        const std::lock_guard lock(m_mutex);
        m_well = well;
        m_well_since = m_clock.Now();
        m_well_from = m_clock.GetNumber();
    }
    Tally GetTally() {
        const std::lock_guard lock(m_mutex);
        Tally tally = m_tally;
        tally.sent = m_log.GetCount() - m_sent_before;
        return tally;
    }
    // What a window of the stream should show. Nothing: the last picture was damaged, or none came yet.
    std::optional<PictureMark> GetLast() {
        const std::lock_guard lock(m_mutex);
        return m_last;
    }

    // Whether a picture has been missing for too long that could be there. Told once for each such time.
    bool IsFrozen(bool machine_is_busy) {
        const std::lock_guard lock(m_mutex);
        if (m_frozen || GetWait() < m_longest_wait) return false;
        m_frozen = true;
        ++m_tally.freezes[machine_is_busy ? kMachine : kEngine];
        return true;
    }

    KivResult DeliverRawImage(const torva::VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    // On the engine's decode thread.
    KivResult DeliverImage(torva::IKivVideoSample* sample) override {
        const std::optional<PictureMark> mark = PictureMark::Read(*sample);
        const std::lock_guard lock(m_mutex);
        m_last = mark;
        const uint64_t now = m_clock.Now(), newest_possible = m_clock.GetNumber();
        // The mark of a damaged picture may read like somebody else's, but hardly twice in a row.
        const bool strange = mark && mark->owner != m_owner;
        const bool again = std::exchange(m_strange, strange);
        if (!mark || strange) {
            ++(strange && again ? m_tally.mixed_up : m_tally.damaged);
            return ZEL_S_OK;
        }
        const uint64_t number = newest_possible - static_cast<uint16_t>(newest_possible - mark->number);
        if (number <= m_newest) return ZEL_S_OK;
        CountFreeze(now);
        m_newest = number;
        m_newest_time = now;
        ++m_tally.shown;
        m_tally.delays_ms += now - std::min(now, CallClock::GetTime(number));
        return ZEL_S_OK;
    }

private:
    // Since a newer picture that the line carried. The very next ones may be left out, as before a pause.
    uint64_t GetWait() {
        constexpr uint64_t kNewer = 5;
        const std::optional<uint64_t> next = m_log.FindFrom(std::max(m_newest, m_well_from) + kNewer);
        if (!next || !m_well) return 0;
        const uint64_t now = m_clock.Now();
        return now - std::min(now, CallClock::GetTime(*next));
    }
    // Before the new picture is taken down.
    void CountFreeze(uint64_t now) {
        m_tally.longest_wait_ms = std::max(m_tally.longest_wait_ms, GetWait());
        if (std::exchange(m_frozen, false) || now - m_newest_time < m_longest_wait) return;
        // A page at rest comes once a second.
        constexpr uint64_t kPause = PictureSource::kFrameRate * 3 / 2;
        if (m_well_since > m_newest_time) {
            ++m_tally.freezes[kLine];
        } else if (m_log.FindFrom(m_newest + 1).value_or(m_newest) > m_newest + kPause) {
            ++m_tally.freezes[kSource];
        }
    }

    const CallClock& m_clock;
    const uint64_t m_longest_wait;
    const uint8_t m_owner;
    PictureLog& m_log;
    const uint64_t m_sent_before;
    std::mutex m_mutex;  // guards what follows
    Tally m_tally;
    bool m_well = true;
    uint64_t m_well_since;
    uint64_t m_well_from = 0;  // number
    uint64_t m_newest;         // number
    uint64_t m_newest_time;    // when it came
    bool m_frozen = false;
    bool m_strange = false;  // the last picture read like somebody else's
    std::optional<PictureMark> m_last;
};
