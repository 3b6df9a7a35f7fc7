#include "BilinearScaler.h"

#include <algorithm>

namespace kivvp {

void BilinearScaler::Scale(const ScalePlane& from, const ScalePlane& to, const Rows& rows) {
    uint32_t y = rows.start;
    for (int32_t row = 0; row < to.height; ++row, y += rows.step) {
        const int32_t upper = std::min(static_cast<int32_t>(y >> 15), from.height - 1);
        const int32_t lower = std::min(upper + 1, from.height - 1);
        const int32_t mixed = row < rows.mixedRows ? rows.mixedColumns : 0;
        uint8_t* out = to.Row(row);
        if (mixed) {
            m_mix(m_columns.ForKernels(), m_columns.Prepare(from.Row(upper), m_upper),
                  m_columns.Prepare(from.Row(lower), m_lower), y & 0x7FFF, out, to.width);
        }
        for (int32_t i = mixed; i < to.width; ++i) {
            out[i] = from.Row(upper)[m_columns[i].first];
        }
    }
}

}  // namespace kivvp
