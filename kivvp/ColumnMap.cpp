/*
 * Works out, for vector kernels, which stretch of a source row to load for each group of columns
 * and where in it each column's two bytes lie. BuildBlocks runs once the columns are in place and
 * first tries windows on the source row itself. If some group spreads too far, it plans windows on
 * a gathered row instead, which Gather must then make from each source row.
 */
#include "ColumnMap.h"

#include <cstring>

namespace kivvp {

void ColumnMap::BuildBlocks() {
    m_gathered = false;
    // A window size of 0 means that the kernels use no windows.
    if (m_windowSize == 0 || TryBlocks(m_sourceWidth, [this](int32_t i) { return m_columns[i]; })) {
        return;
    }
    m_gathered = true;
    const auto apart = std::find_if(m_columns.begin(), m_columns.end(),
                                    [](const ScaleColumn& bytes) { return bytes.second != bytes.first + 1; });
    m_neighbourCount = apart - m_columns.begin();
    // This try can't fail: a group of windowSize / 4 columns takes only windowSize / 2 bytes in a
    // row. The added windowSize keeps the last window inside, and Gather must allot the same size.
    // Places left by the failed try are all overwritten.
    TryBlocks(static_cast<int32_t>(2 * m_columns.size()) + m_windowSize, [](uint32_t i) {
        return ScaleColumn{2 * i, 2 * i + 1};
    });
}

template <typename BytesAt>
bool ColumnMap::TryBlocks(int32_t rowSize, BytesAt bytesAt) {
    m_windows.clear();
    if (rowSize < m_windowSize) {
        return false;
    }
    const auto count = static_cast<int32_t>(m_columns.size());
    // The count is a multiple of ScaleBlock::kColumns, so windowSize / 4 must divide that, or the
    // last group would run past the columns.
    for (int32_t start = 0; start < count; start += m_windowSize / 4) {
        const int32_t end = start + m_windowSize / 4;
        // Bytes rise from column to column, save that two components may take turns.
        uint32_t lowest = UINT32_MAX;
        uint32_t highest = 0;
        for (int32_t i = start; i < end; ++i) {
            lowest = std::min(lowest, bytesAt(i).first);
            highest = std::max(highest, bytesAt(i).second);
        }
        // Moves the window back where it would pass the end of the row. With 100 bytes, a window
        // of 16 and bytes 90 to 97, it starts at 84 and the places are 6 to 13.
        uint32_t window = std::min(lowest, static_cast<uint32_t>(rowSize - m_windowSize));
        if (highest - window >= static_cast<uint32_t>(m_windowSize)) {
            return false;
        }
        // Kernels take two windows at a time, which cost less when they are one.
        if (m_windows.size() % 2 == 1 && highest - m_windows.back() < static_cast<uint32_t>(m_windowSize)) {
            window = m_windows.back();
        }
        m_windows.push_back(window);
        for (int32_t i = start; i < end; ++i) {
            const ScaleColumn bytes = bytesAt(i);
            uint8_t* const places = m_blocks[i / ScaleBlock::kColumns].places + 4 * (i % ScaleBlock::kColumns);
            places[0] = static_cast<uint8_t>(bytes.first - window);
            places[2] = static_cast<uint8_t>(bytes.second - window);
            places[1] = places[3] = 0x80;
        }
    }
    return true;
}

const uint8_t* ColumnMap::Gather(const uint8_t* row, std::vector<uint8_t>& room) const {
    room.resize(2 * m_columns.size() + m_windowSize);
    uint8_t* samples = room.data();
    const ScaleColumn* column = m_columns.data();
    // Pairs that are neighbours in the source are copied in one go; from the first pair that
    // isn't, the bytes are taken singly.
    for (const ScaleColumn* const end = column + m_neighbourCount; column != end; ++column, samples += 2) {
        std::memcpy(samples, row + column->first, 2);
    }
    for (const ScaleColumn* const end = m_columns.data() + m_columns.size(); column != end; ++column) {
        *samples++ = row[column->first];
        *samples++ = row[column->second];
    }
    return room.data();
}

}  // namespace kivvp
