#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace torva {

// Appends big-endian bit fields to a buffer. The last byte goes out when it is full.
class KivBitWriter {
public:
    explicit KivBitWriter(std::vector<uint8_t>& output) : m_output(output) {}

    void Put(uint32_t bits, uint32_t value);  // 1 to 32; higher bits of the value are cut off
    // The position must be on a byte boundary.
    void PutBytes(std::span<const uint8_t> bytes);

private:
    std::vector<uint8_t>& m_output;
    uint64_t m_cache = 0;
    uint32_t m_cached = 0;  // bits
};

}  // namespace torva
