/*
 * Scales a plane two output rows at a time. Scale finds the source rows and the fraction for both,
 * Mix prepares their columns and runs the kernel, and the samples at the right and bottom edges
 * are then put in unmixed. The columns must have been built for these widths before.
 */
#include "BilinearScaler.h"

#include <algorithm>

namespace kivvp {

void BilinearScaler::Scale(const ScalePlane& from, const ScalePlane& to, const Rows& rows) {
    const int32_t mixedRows = rows.mixedColumns ? rows.mixedRows : 0;
    for (int32_t first = 0; first < to.height; first += 2) {
        // An odd last row is paired with itself, so the kernel still gets two rows: height 5 ends
        // with rows 4 and 4.
        const int32_t numbers[]{first, std::min(first + 1, to.height - 1)};
        MixedRow pair[2];
        for (int32_t i = 0; i < 2; ++i) {
            const uint32_t y = rows.start + static_cast<uint32_t>(numbers[i]) * rows.step;
            const int32_t upper = std::min(static_cast<int32_t>(y >> 15), from.height - 1);
            const int32_t lower = std::min(upper + 1, from.height - 1);
            pair[i] = {from.Row(upper), from.Row(lower), y & 0x7FFF, to.Row(numbers[i])};
        }
        if (first < mixedRows) {
            Mix(pair, to.width);
        }
        for (int32_t i = 0; i < 2; ++i) {
            const auto& [upper, lower, fraction, out] = pair[i];
            // Must follow Mix, which writes full rows. If only the first of the pair is a mixed
            // row, the second is overwritten from column 0.
            for (int32_t column = numbers[i] < mixedRows ? rows.mixedColumns : 0; column < to.width; ++column) {
                out[column] = upper[m_columns[column].first];
            }
        }
    }
}

void BilinearScaler::Mix(const MixedRow (&rows)[2], int32_t width) {
    MixedRow prepared[]{rows[0], rows[1]};
    for (int32_t i = 0; i < 2; ++i) {
        prepared[i].upper = m_columns.Prepare(rows[i].upper, m_samples[i][0]);
        prepared[i].lower = m_columns.Prepare(rows[i].lower, m_samples[i][1]);
    }
    m_mix(m_columns.ForKernels(), prepared, width);
}

}  // namespace kivvp
