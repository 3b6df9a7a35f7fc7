#include "KivBitWriter.h"

namespace torva {

void KivBitWriter::Put(uint32_t bits, uint32_t value) {
    m_cache = m_cache << bits | (value & ((uint64_t{1} << bits) - 1));
    for (m_cached += bits; m_cached >= 8; m_cached -= 8) {
        m_output.push_back(static_cast<uint8_t>(m_cache >> (m_cached - 8)));
    }
}

void KivBitWriter::PutBytes(std::span<const uint8_t> bytes) {
    m_output.insert(m_output.end(), bytes.begin(), bytes.end());
}

}  // namespace torva
