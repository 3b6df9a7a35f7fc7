#include "ColumnMap.h"

#include <algorithm>

namespace kivvp {
namespace {

constexpr int32_t kReach = 16;

}  // namespace

void ColumnMap::BuildBlocks() {
    m_bases.clear();
    if (m_sourceWidth < kReach) {
        return;
    }
    m_columnsPerBlock = kReach / 2;
    while (!TryBlocksOf(m_columnsPerBlock)) {
        m_columnsPerBlock /= 2;
    }
}

bool ColumnMap::TryBlocksOf(int32_t columnsPerBlock) {
    m_bases.clear();
    m_shuffles.assign((Width() + columnsPerBlock - 1) / columnsPerBlock * kReach, 0);
    for (int32_t start = 0; start < Width(); start += columnsPerBlock) {
        const int32_t end = std::min(start + columnsPerBlock, Width());
        // Bytes rise from column to column, save that two components may take turns.
        const auto [lowest, highest] = [&] {
            uint32_t low = UINT32_MAX;
            uint32_t high = 0;
            for (int32_t i = start; i < end; ++i) {
                low = std::min(low, m_columns[i].first);
                high = std::max(high, m_columns[i].second);
            }
            return std::pair(low, high);
        }();
        if (highest - lowest >= kReach) {
            return false;
        }
        const uint32_t base = std::min(lowest, static_cast<uint32_t>(m_sourceWidth - kReach));
        uint8_t* shuffle = &m_shuffles[m_bases.size() * kReach];
        for (int32_t i = start; i < end; ++i) {
            *shuffle++ = static_cast<uint8_t>(m_columns[i].first - base);
            *shuffle++ = static_cast<uint8_t>(m_columns[i].second - base);
        }
        m_bases.push_back(base);
    }
    return true;
}

}  // namespace kivvp
