#pragma once

#include <cstdint>
#include <optional>
#include <utility>

namespace torva {

// Makes the time stamps of a stream rise, whatever the source's clock does: encoders and receivers count on it.
class CSendTimeStamps {
public:
    // `step`: the least distance. With 4 the two low bits, which tell how the picture is turned, stay its own.
    uint32_t Correct(uint32_t time_stamp, uint32_t step) {
        const uint32_t low_bits = step - 1;
        const auto move = [=](uint32_t time, uint32_t offset) { return time + (offset & ~low_bits); };
        uint32_t next = move(time_stamp, m_offset);
        if (m_last) {
            const auto get_ahead = [&](uint32_t time) { return static_cast<int32_t>(time - *m_last); };
            // After a stray picture, or a late one, the source goes on as before it, in step with the sound.
            const uint32_t as_before = move(time_stamp, m_offset_before);
            if (get_ahead(as_before) > 0 && get_ahead(as_before) <= kJump) {
                m_offset = m_offset_before;
                next = as_before;
            }
            if (const int32_t ahead = get_ahead(next); ahead <= 0) {
                next = ((*m_last + step) & ~low_bits) | (time_stamp & low_bits);
                // A source that stumbled is waited for, to stay in step with the sound. One that began anew
                // goes on from here at its own pace. So does one that falls back when it is out of step
                // already: it repeats a short clip.
                const bool out_of_step = !m_source || move(*m_source, m_offset_before) != *m_last;
                const bool fell = !m_source || static_cast<int32_t>(time_stamp - *m_source) < 0;
                if (ahead < -kJump || (out_of_step && fell)) {
                    m_offset_before = std::exchange(m_offset, next - time_stamp);
                }
            }
        }
        m_source = time_stamp;
        m_last = next;
        return next;
    }
    // Before Correct. True once for a source whose time stands still, or is told in seconds: its pictures seem
    // to come all at once, and most are one too many for the encoder.
    bool IsStandstillNew(uint32_t time_stamp) {
        if (m_still == kStandstill) return false;
        m_still = m_source && time_stamp - *m_source < kLeastStep ? m_still + 1 : 0;
        return m_still == kStandstill;
    }
    void BeginSource() {  // with a clock of its own
        m_source.reset();
        m_offset = m_offset_before = 0;
        m_still = 0;
    }
    void Clear() { *this = {}; }

private:
    static constexpr int32_t kJump = 1000;       // ms
    static constexpr uint32_t kLeastStep = 4;    // ms; below it the two low bits may tell something else
    static constexpr uint32_t kStandstill = 20;  // pictures

    std::optional<uint32_t> m_last;
    std::optional<uint32_t> m_source;  // the source's own time for it; none: that was another one's
    uint32_t m_offset = 0;             // ms, a multiple of the step
    uint32_t m_offset_before = 0;      // until the source last began anew
    uint32_t m_still = 0;              // pictures in a row whose time hardly moved; kStandstill: that was told
};

}  // namespace torva
