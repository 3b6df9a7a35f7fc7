#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "ScaleKernels.h"

namespace kivvp {

// Owns the columns of one scaling and their weights, kept from picture to picture.
class ColumnMap {
public:
    struct Column {
        ScaleColumn bytes;
        uint16_t firstWeight;
        uint16_t secondWeight;
    };

    explicit ColumnMap(const ScaleKernels& kernels) : m_windowSize(kernels.windowSize) {}

    // `columnAt(i)` answers the Column i. Does nothing when both widths are those of last time.
    template <typename ColumnAt>
    void Build(int32_t sourceWidth, int32_t width, ColumnAt columnAt) {
        if (sourceWidth == m_sourceWidth && width == m_width) {
            return;
        }
        m_width = 0;  // until all is there: memory may run out
        constexpr int32_t kBlock = ScaleBlock::kColumns;
        m_blocks.resize((width + kBlock - 1) / kBlock);
        m_columns.resize(m_blocks.size() * kBlock);
        for (int32_t i = 0; i < static_cast<int32_t>(m_columns.size()); ++i) {
            const Column column = columnAt(std::min(i, width - 1));
            m_columns[i] = column.bytes;
            uint16_t* const weights = m_blocks[i / kBlock].weights + 2 * (i % kBlock);
            weights[0] = column.firstWeight;
            weights[1] = column.secondWeight;
        }
        m_sourceWidth = sourceWidth;
        BuildBlocks();
        m_width = width;
    }
    void Forget() { m_width = 0; }

    const ScaleColumn& operator[](int32_t column) const { return m_columns[column]; }
    ScaleColumns ForKernels() const { return {m_columns.data(), m_blocks.data(), m_windows.data()}; }

    // A source row as the kernels take it. It lies in `room` where a block's bytes don't fit a window.
    const uint8_t* Prepare(const uint8_t* row, std::vector<uint8_t>& room) const {
        return m_gathered ? Gather(row, room) : row;
    }

private:
    const uint8_t* Gather(const uint8_t* row, std::vector<uint8_t>& room) const;
    void BuildBlocks();
    template <typename BytesAt>
    bool TryBlocks(int32_t rowSize, BytesAt bytesAt);

    const int32_t m_windowSize;
    int32_t m_sourceWidth = 0;
    int32_t m_width = 0;
    std::vector<ScaleColumn> m_columns;
    std::vector<ScaleBlock> m_blocks;
    std::vector<uint32_t> m_windows;
    bool m_gathered = false;      // the two bytes of each column are laid side by side first
    size_t m_neighbourCount = 0;  // of the first columns, whose two bytes lie so already
};

}  // namespace kivvp
