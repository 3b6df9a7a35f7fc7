#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace kivvp {

// Two prepared source rows, one above the other. Most output rows need at least one that is here already.
class RowPair {
public:
    void Restart(size_t rowSize) {
        for (Row& row : m_rows) {
            row.index = -1;
            if (row.bytes.size() < rowSize) row.bytes.resize(rowSize);
        }
    }

    // `prepare(index, bytes)` fills a row.
    template <typename Prepare>
    void MoveTo(int32_t upper, int32_t lower, Prepare prepare) {
        if (m_rows[1].index == upper) std::swap(m_rows[0], m_rows[1]);
        const int32_t wanted[] = {upper, lower};
        for (int i = 0; i < 2; ++i) {
            if (m_rows[i].index != wanted[i]) {
                prepare(wanted[i], m_rows[i].bytes.data());
                m_rows[i].index = wanted[i];
            }
        }
    }

    const uint8_t* Upper() const { return m_rows[0].bytes.data(); }
    const uint8_t* Lower() const { return m_rows[1].bytes.data(); }

private:
    struct Row {
        int32_t index = -1;
        std::vector<uint8_t> bytes;
    };
    Row m_rows[2];
};

}  // namespace kivvp
