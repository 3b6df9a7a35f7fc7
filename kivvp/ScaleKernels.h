#pragma once

#include <cstdint>

namespace kivvp {

// Each column of an output row mixes two bytes of a source row, the same two in every row.
struct ScaleColumn {
    uint32_t first;
    uint32_t second;
};

// For vector kernels the columns are there in blocks of neighbours too. Their bytes are found in windows of the
// source row, one for each ScaleKernels::windowSize / 4 columns.
struct alignas(64) ScaleBlock {
    static constexpr int32_t kColumns = 32;

    uint8_t places[4 * kColumns];  // of each column's two bytes in its window, each followed by 128
    uint16_t weights[2 * kColumns];
};

// The last block goes on beyond the last column.
struct ScaleColumns {
    const ScaleColumn* columns;
    const ScaleBlock* blocks;
    const uint32_t* windows;  // where each begins
};

// An output row between two source rows, of which the lower one counts `fraction` in 32768.
struct MixedRow {
    const uint8_t* upper;
    const uint8_t* lower;
    uint32_t fraction;
    uint8_t* out;
};

// The row kernels of both scalers; every set of them gives the same bytes. `width` counts output bytes.
struct ScaleKernels {
    // Two rows at a time, as they share the columns. Both may be the same.
    using MixRows = void (*)(const ScaleColumns& columns, const MixedRow (&rows)[2], int32_t width);

    int32_t windowSize;  // 0: needs no blocks

    // The average of 2 x 2 samples, rounded up at each of its two steps.
    void (*halveRow)(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width);
    // The same where two components alternate; for even widths.
    void (*halvePairRow)(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width);

    // Bilinear: by products cut to 15 bits, and by exact ones.
    MixRows mixTruncated;
    MixRows mixExact;

    // One row alone, weights in 128.
    void (*mixColumns)(const ScaleColumns& columns, const uint8_t* row, uint8_t* out, int32_t width);
    // Two finished rows; the lower one counts `fraction` in 256.
    void (*blendRows)(const uint8_t* upper, const uint8_t* lower, uint32_t fraction, uint8_t* out,
                      int32_t width);
};

extern const ScaleKernels kScalePlain;
extern const ScaleKernels kScaleSsse3;
extern const ScaleKernels kScaleAvx2;
extern const ScaleKernels kScaleAvx512;

const ScaleKernels& ScaleKernelsFor(uint32_t features);

}  // namespace kivvp
