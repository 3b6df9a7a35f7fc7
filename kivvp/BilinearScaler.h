#pragma once

#include <cstddef>

#include "ColumnMap.h"

namespace kivvp {

struct ScalePlane {
    uint8_t* bytes;
    ptrdiff_t stride;
    int32_t width;  // bytes
    int32_t height;

    bool IsEmpty() const { return width < 1 || height < 1; }
    uint8_t* Row(int32_t row) const { return bytes + row * stride; }
};

// Scales planes bilinearly from prepared columns.
class BilinearScaler {
public:
    // Vertical positions in 32768ths of a row. Samples right of the first `mixedColumns` and below the first
    // `mixedRows` are taken as they are.
    struct Rows {
        uint32_t start;
        uint32_t step;
        int32_t mixedColumns;
        int32_t mixedRows;
    };

    BilinearScaler(const ScaleKernels& kernels, ScaleKernels::MixRows mix) : m_mix(mix), m_columns(kernels) {}

    ColumnMap& Columns() { return m_columns; }
    void Scale(const ScalePlane& from, const ScalePlane& to, const Rows& rows);

private:
    void Mix(const MixedRow (&rows)[2], int32_t width);

    const ScaleKernels::MixRows m_mix;
    ColumnMap m_columns;
    std::vector<uint8_t> m_samples[2][2];  // of a pair's upper and lower rows
};

}  // namespace kivvp
