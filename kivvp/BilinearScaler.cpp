#include "BilinearScaler.h"

#include <algorithm>

namespace kivvp {

void BilinearScaler::Scale(const ScalePlane& from, const ScalePlane& to, const Rows& rows) {
    m_samples.Restart(m_columns.SamplesSize());
    uint32_t y = rows.start;
    for (int32_t row = 0; row < to.height; ++row, y += rows.step) {
        const int32_t upper = std::min(static_cast<int32_t>(y >> 15), from.height - 1);
        const int32_t lower = std::min(upper + 1, from.height - 1);
        const int32_t mixed = row < rows.mixedRows ? rows.mixedColumns : 0;
        uint8_t* out = to.Row(row);
        if (mixed) {
            m_samples.MoveTo(upper, lower, [&](int32_t index, uint8_t* samples) {
                m_kernels.gather(m_columns.ForKernels(), from.Row(index), samples);
            });
            m_mix(m_samples.Upper(), m_samples.Lower(), m_columns.Weights(), y & 0x7FFF, out, mixed);
        }
        for (int32_t i = mixed; i < to.width; ++i) {
            out[i] = from.Row(upper)[m_columns[i].first];
        }
    }
}

}  // namespace kivvp
