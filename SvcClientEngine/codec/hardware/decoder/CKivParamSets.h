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
    std::vector<uint8_t> m_sets;  // one behind the other, as they came
    std::vector<uint8_t> m_new;
};

}  // namespace torva
