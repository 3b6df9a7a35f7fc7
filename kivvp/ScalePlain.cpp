/*
 * Scales rows one byte at a time in integer arithmetic and picks the kernel set for a CPU. The
 * rounding here has to match the vector kernels bit for bit. The bilinear kernels take sample
 * positions from the column list but weights from the blocks, so the blocks' weights must be
 * filled for this set too.
 */
#include <utility>

#include "CpuFeatures.h"
#include "ScaleKernels.h"

namespace kivvp {
namespace {

uint8_t Average(uint32_t a, uint32_t b) {
    return static_cast<uint8_t>((a + b + 1) >> 1);
}

void HalveRow(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width) {
    for (int32_t i = 0; i < width; ++i) {
        // Rounding up twice is part of the result: 0, 1 above 0, 0 gives 1, though the mean is
        // 0.25.
        out[i] = Average(Average(upper[2 * i], upper[2 * i + 1]), Average(lower[2 * i], lower[2 * i + 1]));
    }
}

void HalvePairRow(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width) {
    for (int32_t i = 0; i < width; ++i) {
        // Partners lie two bytes apart: output 3 averages bytes 5 and 7, output 2 bytes 4 and 6.
        const int32_t at = i / 2 * 4 + i % 2;
        out[i] = Average(Average(upper[at], upper[at + 2]), Average(lower[at], lower[at + 2]));
    }
}

std::pair<uint32_t, uint32_t> WeightsOf(const ScaleColumns& columns, int32_t i) {
    const ScaleBlock& block = columns.blocks[i / ScaleBlock::kColumns];
    // Column 35 finds its pair in block 1, at weights 6 and 7.
    const uint16_t* const weights = block.weights + 2 * (i % ScaleBlock::kColumns);
    return {weights[0], weights[1]};
}

void MixTruncated(const ScaleColumns& columns, const MixedRow& row, int32_t width) {
    const auto [upper, lower, fraction, out] = row;
    // A fraction above 32767 would wrap around here.
    const uint32_t rest = 32767 - fraction;
    for (int32_t i = 0; i < width; ++i) {
        const auto [first, second] = columns.columns[i];
        const auto [left, right] = WeightsOf(columns, i);
        // Each product loses its low 16 bits before it meets a sample, so a weight pair must make
        // about 65536 for flat areas to keep their value; in MixExact it is about 32768.
        const uint32_t sum = (left * rest >> 16) * upper[first] + (right * rest >> 16) * upper[second] +
                             (left * fraction >> 16) * lower[first] + (right * fraction >> 16) * lower[second];
        out[i] = static_cast<uint8_t>(((sum >> 14) + 1) >> 1);
    }
}

void MixExact(const ScaleColumns& columns, const MixedRow& row, int32_t width) {
    const auto [upper, lower, fraction, out] = row;
    const uint32_t rest = 32767 - fraction;
    for (int32_t i = 0; i < width; ++i) {
        const auto [first, second] = columns.columns[i];
        const auto [left, right] = WeightsOf(columns, i);
        // Weights of 30 bits times a sample exceed 32 bits, hence the wide sum.
        const uint64_t sum = uint64_t{left} * (upper[first] * rest + lower[first] * fraction) +
                             uint64_t{right} * (upper[second] * rest + lower[second] * fraction);
        out[i] = static_cast<uint8_t>((sum + (1u << 29)) >> 30);
    }
}

template <void (*Mix)(const ScaleColumns&, const MixedRow&, int32_t)>
void MixBoth(const ScaleColumns& columns, const MixedRow (&rows)[2], int32_t width) {
    for (const MixedRow& row : rows) {
        Mix(columns, row, width);
    }
}

void MixColumns(const ScaleColumns& columns, const uint8_t* row, uint8_t* out, int32_t width) {
    for (int32_t i = 0; i < width; ++i) {
        const auto [first, second] = columns.columns[i];
        const auto [left, right] = WeightsOf(columns, i);
        // 64 is half of 128, so this rounds to nearest.
        out[i] = static_cast<uint8_t>((row[first] * left + row[second] * right + 64) >> 7);
    }
}

void BlendRows(const uint8_t* upper, const uint8_t* lower, uint32_t fraction, uint8_t* out, int32_t width) {
    for (int32_t i = 0; i < width; ++i) {
        // Fraction 64 between 10 and 20 gives (1920 + 1280 + 128) >> 8 = 13.
        out[i] = static_cast<uint8_t>((upper[i] * (256 - fraction) + lower[i] * fraction + 128) >> 8);
    }
}

}  // namespace

constinit const ScaleKernels kScalePlain{
    0, HalveRow, HalvePairRow, MixBoth<MixTruncated>, MixBoth<MixExact>, MixColumns, BlendRows};

const ScaleKernels& ScaleKernelsFor(uint32_t features) {
    // The widest set comes first, as a feature word may have several of these bits set.
    return features & kCpuAVX512  ? kScaleAvx512
           : features & kCpuAVX2  ? kScaleAvx2
           : features & kCpuSSSE3 ? kScaleSsse3
                                  : kScalePlain;
}

}  // namespace kivvp
