#pragma once

#include <cstdint>
#include <utility>

namespace torva {

// Makes the time stamps of a stream rise, whatever the source's clock does: encoders and receivers count on it.
class CSendTimeStamps {
public:
    // `step`: the least distance. With 4 the two low bits, which tell how the picture is turned, stay its own.
    uint32_t Correct(uint32_t time_stamp, uint32_t step) {
        const uint32_t low_bits = step - 1;
        const auto ahead_by = [&](uint32_t offset) {
            return static_cast<int32_t>(time_stamp + (offset & ~low_bits) - m_last);
        };
        // After a stray picture the source goes on as before it, in step with the sound.
        const int32_t ahead_as_before = ahead_by(m_offset_before);
        if (m_any && ahead_by(m_offset) > kJump && ahead_as_before > 0 && ahead_as_before <= kJump) {
            m_offset = m_offset_before;
        }
        const bool fell = m_any && static_cast<int32_t>(time_stamp - m_source) < -100;
        uint32_t next = time_stamp + (m_offset & ~low_bits);
        const int32_t ahead = ahead_by(m_offset);
        const bool late = m_any && ahead <= 0;
        if (late) {
            next = ((m_last + step) & ~low_bits) | (time_stamp & low_bits);
            // A source that began anew goes on from here at its own pace; one that stumbled is waited for. If
            // it falls again meanwhile, it repeats a short clip.
            m_repeats |= fell && m_late;
            const bool anew = ahead < -kJump || m_is_new || (fell && m_repeats);
            if (anew) m_offset_before = std::exchange(m_offset, next - time_stamp);
        }
        m_late = late;
        m_is_new = false;
        m_source = time_stamp;
        m_any = true;
        m_last = next;
        return next;
    }
    void BeginSource() {  // with a clock of its own
        m_is_new = true;
        m_repeats = false;
    }
    void Clear() { *this = {}; }

private:
    static constexpr int32_t kJump = 1000;  // ms

    uint32_t m_last = 0;
    uint32_t m_source = 0;  // the source's own last one
    bool m_late = false;    // that was behind the stream
    bool m_repeats = false;
    bool m_is_new = false;
    uint32_t m_offset = 0;         // ms, a multiple of the step
    uint32_t m_offset_before = 0;  // until the source last fell back
    bool m_any = false;
};

}  // namespace torva
