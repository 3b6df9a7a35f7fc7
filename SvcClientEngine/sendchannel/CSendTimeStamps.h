#pragma once

#include <cstdint>

namespace torva {

// Makes the time stamps of a stream rise, whatever the source's clock does: encoders and receivers count on it.
class CSendTimeStamps {
public:
    // `step`: the least distance. With 4 the two low bits, which tell how the picture is turned, stay its own.
    uint32_t Correct(uint32_t time_stamp, uint32_t step) {
        const uint32_t low_bits = step - 1;
        uint32_t next = time_stamp + (m_offset & ~low_bits);
        const int32_t ahead = static_cast<int32_t>(next - m_last);
        if (m_any && ahead <= 0) {
            next = ((m_last + step) & ~low_bits) | (time_stamp & low_bits);
            // A source that began anew goes on from here at its own pace; one that stumbled is waited for.
            if (ahead < -1000) m_offset = next - time_stamp;
        }
        m_any = true;
        m_last = next;
        return next;
    }
    void Clear() { *this = {}; }

private:
    uint32_t m_last = 0;
    uint32_t m_offset = 0;  // ms, a multiple of the step
    bool m_any = false;
};

}  // namespace torva
