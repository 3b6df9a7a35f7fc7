#pragma once

#include <cstdint>
#include <span>

namespace torva {

// Reads big-endian bit fields. What lies behind the end reads as zero and marks the reader as failed for good.
class KivBitReader {
public:
    explicit KivBitReader(std::span<const uint8_t> data) : m_data(data) {}

    uint32_t Read(uint32_t bits);  // 1 to 32
    void Skip(uint64_t bits);
    // Takes whole bytes; the position must be on a byte boundary.
    std::span<const uint8_t> ReadBytes(uint64_t count);
    // The rest of the last byte is a 1 followed by zeros, or nothing.
    bool ReadStopBits();

    bool Failed() const { return m_failed; }
    size_t Position() const { return m_position; }  // in bits
    size_t BytesLeft() const { return m_data.size() - (m_position + 7) / 8; }

private:
    bool Take(uint64_t bits);

    std::span<const uint8_t> m_data;
    size_t m_position = 0;
    bool m_failed = false;
};

}  // namespace torva
