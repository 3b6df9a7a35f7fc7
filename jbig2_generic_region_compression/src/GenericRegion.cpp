#include "GenericRegion.h"

#include <algorithm>
#include <bit>

namespace kivLjbig2 {

namespace {

// A word with 16 more pixels on either side, and the place of one of its pixels in there.
uint64_t WithNeighbours(const uint32_t* word) {
    return uint64_t{word[-1]} << 48 | uint64_t{word[0]} << 16 | word[1] >> 16;
}

uint64_t Pixel(uint32_t i) {
    return uint64_t{1} << (47 - i);
}

// What the context of a word's pixels takes from the two rows above.
class RowsAbove {
public:
    RowsAbove(const uint32_t* second, const uint32_t* first)
        : m_second(WithNeighbours(second)), m_first(WithNeighbours(first)) {}

    uint32_t Context(uint32_t pixel) const {
        return (m_second >> (45 - pixel) & 0x1F) << 11 | (m_first >> (44 - pixel) & 0x7F) << 4;
    }

    // A bit for each pixel of the word whose context has foreground.
    uint32_t Busy() const {
        const uint64_t near = m_second | m_first;
        const uint64_t second = near << 2 | near << 1 | near | near >> 1 | near >> 2;
        return static_cast<uint32_t>((second | m_first << 3 | m_first >> 3) >> 16);
    }

private:
    uint64_t m_second;
    uint64_t m_first;
};

// The four pixels to the left of one.
uint32_t LeftContext(uint64_t row, uint32_t pixel) {
    return row >> (48 - pixel) & 0x0F;
}

}  // namespace

void GenericRegion::Begin(uint32_t width) {
    m_width = width;
    m_y = 0;
    m_rows = {};
    m_states.fill(0);
}

// Most pixels of a mask have nothing but background around them: their context is 0, and runs of them are coded
// in one step.

void GenericRegion::EncodeRow(MqEncoder& encoder) {
    const uint32_t* second = Row(2);
    const uint32_t* first = Row(1);
    const uint32_t* current = Row(0);
    for (uint32_t x = 0; x < m_width; x += 32, ++second, ++first, ++current) {
        const RowsAbove above(second, first);
        const uint64_t row = WithNeighbours(current);
        const uint32_t busy =
            above.Busy() | *current | static_cast<uint32_t>((row >> 1 | row >> 2 | row >> 3 | row >> 4) >> 16);
        const uint32_t count = std::min(m_width - x, 32u);
        for (uint32_t i = 0; i < count;) {
            const uint32_t idle = std::min<uint32_t>(std::countl_zero(busy << i), count - i);
            if (idle > 0) {
                encoder.EncodeZeros(m_states[0], idle);
                i += idle;
            } else {
                encoder.Encode(m_states[above.Context(i) | LeftContext(row, i)], (row & Pixel(i)) != 0);
                ++i;
            }
        }
    }
    ++m_y;
}

std::span<const uint32_t> GenericRegion::DecodeRow(MqDecoder& decoder) {
    const std::span<uint32_t> words = NextRow();
    const uint32_t* second = Row(2);
    const uint32_t* first = Row(1);
    uint64_t row = 0;
    for (uint32_t x = 0; x < m_width; x += 32, ++second, ++first) {
        const RowsAbove above(second, first);
        const uint32_t busy = above.Busy();
        const uint32_t count = std::min(m_width - x, 32u);
        row = row << 32 & 0xFFFF000000000000;
        for (uint32_t i = 0; i < count;) {
            const uint32_t left = LeftContext(row, i);
            const uint32_t idle = left ? 0 : std::min<uint32_t>(std::countl_zero(busy << i), count - i);
            if (idle > 0) {
                const uint32_t zeros = decoder.DecodeZeros(m_states[0], idle);
                i += zeros;
                if (zeros == idle) continue;
                row |= Pixel(i);
            } else if (decoder.Decode(m_states[above.Context(i) | left])) {
                row |= Pixel(i);
            }
            ++i;
        }
        words[x / 32] = static_cast<uint32_t>(row >> 16);
    }
    ++m_y;
    return words;
}

}  // namespace kivLjbig2
