#include "KivBitReader.h"

namespace torva {

bool KivBitReader::Take(uint64_t bits) {
    const size_t left = m_data.size() * 8 - m_position;
    if (bits > left) {
        m_position += left;
        m_failed = true;
        return false;
    }
    m_position += bits;
    return true;
}

uint32_t KivBitReader::Read(uint32_t bits) {
    if (!Take(bits)) return 0;
    const size_t last = (m_position - 1) / 8;
    uint64_t value = 0;
    for (size_t i = (m_position - bits) / 8; i <= last; ++i) value = value << 8 | m_data[i];
    return static_cast<uint32_t>(value >> (last * 8 + 8 - m_position) & ((uint64_t{1} << bits) - 1));
}

void KivBitReader::Skip(uint64_t bits) {
    Take(bits);
}

std::span<const uint8_t> KivBitReader::ReadBytes(uint64_t count) {
    const size_t start = m_position / 8;
    if (count > BytesLeft() || !Take(count * 8)) {
        m_failed = true;
        return {};
    }
    return m_data.subspan(start, count);
}

bool KivBitReader::ReadStopBits() {
    const uint32_t bits = (8 - m_position % 8) % 8;
    return bits == 0 || Read(bits) == 1u << (bits - 1);
}

}  // namespace torva
