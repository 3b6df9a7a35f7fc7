#pragma once

#include <cstdint>

namespace kivvp {

// Each column of an output row mixes two bytes of a source row, the same two in every row.
struct ScaleColumn {
    uint32_t first;
    uint32_t second;
};

// The columns of a row. For vector kernels they are there again in blocks of a few neighbours, whose bytes all
// lie in the 16 bytes of the source row from the block's base; 16 more bytes say where in there.
struct ScaleColumns {
    const ScaleColumn* columns;
    int32_t width;
    int32_t columnsPerBlock;
    int32_t blockCount;  // 0 when the source is narrower than 16 bytes
    const uint32_t* bases;
    const uint8_t* shuffles;
};

// The row kernels of both scalers; every set of them gives the same bytes. `width` counts output bytes.
struct ScaleKernels {
    using MixRows = void (*)(const uint8_t* upperSamples, const uint8_t* lowerSamples, const uint16_t* weights,
                             uint32_t fraction, uint8_t* out, int32_t width);

    // The average of 2 x 2 samples, rounded up at each of its two steps.
    void (*halveRow)(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width);
    // The same where two components alternate; for even widths.
    void (*halvePairRow)(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width);

    // Lays the two bytes of each column side by side and may write up to 16 bytes more.
    void (*gather)(const ScaleColumns& columns, const uint8_t* row, uint8_t* samples);

    // Bilinear, from gathered rows and two weights for each column: by products cut to 15 bits, and by exact
    // ones. The lower row counts `fraction` in 32768.
    MixRows mixTruncated;
    MixRows mixExact;

    // One gathered row alone, weights in 128.
    void (*mixColumns)(const uint8_t* samples, const uint16_t* weights, uint8_t* out, int32_t width);
    // Two finished rows; the lower one counts `fraction` in 256.
    void (*blendRows)(const uint8_t* upper, const uint8_t* lower, uint32_t fraction, uint8_t* out,
                      int32_t width);
};

extern const ScaleKernels kScalePlain;
extern const ScaleKernels kScaleSsse3;
extern const ScaleKernels kScaleAvx2;

const ScaleKernels& ScaleKernelsFor(uint32_t features);

}  // namespace kivvp
