#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "MqCoder.h"

namespace kivLjbig2 {

constexpr uint32_t kMinSide = 16;
constexpr uint32_t kMaxWidth = 1920;
constexpr uint32_t kMaxHeight = 1088;

// The contexts of one region, coded row by row. A row is made of words whose highest bit is the leftmost pixel;
// pixels beyond the width are 0.
class GenericRegion {
public:
    void Begin(uint32_t width);
    // The row to be coded next; the encoder's user fills it.
    std::span<uint32_t> NextRow() { return {Row(0), (m_width + 31) / 32}; }
    void EncodeRow(MqEncoder& encoder);
    // Valid until the next call.
    std::span<const uint32_t> DecodeRow(MqDecoder& decoder);

private:
    // With an empty word at either end.
    using RowWords = std::array<uint32_t, kMaxWidth / 32 + 2>;

    uint32_t* Row(uint32_t above) { return &m_rows[(m_y + 3 - above) % 3][1]; }

    uint32_t m_width = 0;
    uint32_t m_y = 0;
    std::array<RowWords, 3> m_rows;
    std::array<uint8_t, 0x10000> m_states;  // one for each context
};

}  // namespace kivLjbig2
