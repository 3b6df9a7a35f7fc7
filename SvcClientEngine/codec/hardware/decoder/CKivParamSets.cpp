#include "CKivParamSets.h"

#include <algorithm>

namespace torva {

bool CKivParamSets::Update(const KivAccessUnit& unit) {
    m_new.clear();
    uint32_t types = 0;
    unit.ForEachUnit([&](uint8_t type, std::span<const uint8_t> set) {
        types |= 1u << type;
        if (type != kKivNalSps && type != kKivNalPps) return;
        m_new.insert(m_new.end(), set.begin(), set.end());
    });
    constexpr uint32_t kBoth = 1u << kKivNalSps | 1u << kKivNalPps;
    if ((types & kBoth) != kBoth) return false;
    // Senders of several layers give everybody the sets of each key picture. Beside a picture that refers to
    // earlier ones they are another layer's.
    if (!m_sets.empty() && types & 1u << kKivNalSlice) return false;
    constexpr uint8_t kStartCode[]{0, 0, 0, 1};
    m_new.insert(m_new.end(), std::begin(kStartCode), std::end(kStartCode));
    if (m_new.size() <= m_sets.size() && std::equal(m_new.begin(), m_new.end(), m_sets.begin())) return false;
    m_sets.swap(m_new);
    return true;
}

}  // namespace torva
