#pragma once

#include <vector>

#include "KivAccessUnit.h"

namespace torva {

// The parameter sets that a hardware decoder works with.
class CKivParamSets {
public:
    // True: the access unit has other ones, which are kept from now on. Only one that brings both SPS and PPS
    // counts; it may bring fewer than the one before.
    bool Update(const KivAccessUnit& unit);
    void Clear() { m_sets.clear(); }

private:
    // One behind the other, as they came. A start code ends them, so that none is taken for a longer one.
    std::vector<uint8_t> m_sets;
    std::vector<uint8_t> m_new;
};

}  // namespace torva
