#include "CKivParamSets.h"

#include <algorithm>

namespace torva {

bool CKivParamSets::Update(const KivAccessUnit& unit) {
    m_new.clear();
    uint32_t types = 0;
    unit.ForEachUnit([&](uint8_t type, std::span<const uint8_t> set) {
        if (type != kKivNalSps && type != kKivNalPps) return;
        types |= 1u << type;
        m_new.insert(m_new.end(), set.begin(), set.end());
    });
    if (types != (1u << kKivNalSps | 1u << kKivNalPps)) return false;
    constexpr uint8_t kStartCode[]{0, 0, 0, 1};
    m_new.insert(m_new.end(), std::begin(kStartCode), std::end(kStartCode));
    if (m_new.size() <= m_sets.size() && std::equal(m_new.begin(), m_new.end(), m_sets.begin())) return false;
    m_sets.swap(m_new);
    return true;
}

}  // namespace torva
