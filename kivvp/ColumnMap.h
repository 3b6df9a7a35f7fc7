#pragma once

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

    // `columnAt(i)` answers the Column i. Does nothing when both widths are those of last time.
    template <typename ColumnAt>
    void Build(int32_t sourceWidth, int32_t width, ColumnAt columnAt) {
        if (sourceWidth == m_sourceWidth && width == m_builtWidth) {
            return;
        }
        m_builtWidth = 0;  // until all is there: memory may run out
        m_columns.clear();
        m_weights.clear();
        for (int32_t i = 0; i < width; ++i) {
            const Column column = columnAt(i);
            m_columns.push_back(column.bytes);
            m_weights.insert(m_weights.end(), {column.firstWeight, column.secondWeight});
        }
        m_sourceWidth = sourceWidth;
        BuildBlocks();
        m_builtWidth = width;
    }

    int32_t Width() const { return static_cast<int32_t>(m_columns.size()); }
    const ScaleColumn& operator[](int32_t column) const { return m_columns[column]; }
    const uint16_t* Weights() const { return m_weights.data(); }

    // Room that ScaleKernels::gather needs.
    size_t SamplesSize() const { return m_columns.size() * 2 + 16; }

    ScaleColumns ForKernels() const {
        return {m_columns.data(), Width(),          m_columnsPerBlock, static_cast<int32_t>(m_bases.size()),
                m_bases.data(),   m_shuffles.data()};
    }

private:
    void BuildBlocks();
    bool TryBlocksOf(int32_t columnsPerBlock);

    int32_t m_sourceWidth = 0;
    int32_t m_builtWidth = 0;
    std::vector<ScaleColumn> m_columns;
    std::vector<uint16_t> m_weights;
    std::vector<uint32_t> m_bases;
    std::vector<uint8_t> m_shuffles;
    int32_t m_columnsPerBlock = 0;
};

}  // namespace kivvp
