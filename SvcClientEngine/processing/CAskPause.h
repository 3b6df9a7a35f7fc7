#pragma once

#include <algorithm>
#include <cstdint>

#include "KoTime.h"

namespace torva {

// Whoever doesn't answer is left alone for a while, twice as long each time.
class CAskPause {
public:
    bool IsOver() const { return KivNowMs() - m_since >= m_length; }
    void Tell(bool answered) {
        m_length = answered ? 0 : std::clamp<uint64_t>(m_length * 2, 250, 5000);
        m_since = KivNowMs();
    }

private:
    uint64_t m_length = 0;  // ms, as is the next
    uint64_t m_since = 0;
};

}  // namespace torva
