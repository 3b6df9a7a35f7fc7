#pragma once

#include <cstring>

#include "ScaleKernels.h"

namespace kivvp {

// The row kernels over a vector type V. Each instruction set's file brings a V of its own, local to that file,
// so that no copy of this code is shared between them. Rows end with a block that overlaps the one before.
// `kNarrow` does rows that don't fill a register.
template <class V, const ScaleKernels& kNarrow = kScalePlain>
class ScaleVector {
public:
    static constexpr ScaleKernels Kernels() {
        return {V::kWindow, HalveRow, HalvePairRow, MixRows<15, MixTruncated, 2>, MixRows<15, MixExact, 2>,
                MixColumns, BlendRows};
    }

private:
    static constexpr int32_t kBytes = 16 * V::kLanes;
    static constexpr int32_t kWords = kBytes / 2;

    template <int32_t kStep, typename Block>
    static void ForEachBlock(int32_t width, Block block) {
        int32_t i = 0;
        for (; i + kStep <= width; i += kStep) block(i);
        if (i < width) block(width - kStep);
    }

    static void HalveRow(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width) {
        if (width < kBytes) return kNarrow.halveRow(upper, lower, out, width);
        auto neighbours = [](V samples) {
            return V::AverageWords(V::SumByteProducts(samples, V::Bytes(1)), V::Zero());
        };
        auto halve = [&](int32_t at) {
            return V::AverageWords(neighbours(V::Load(upper + at)), neighbours(V::Load(lower + at)));
        };
        ForEachBlock<kBytes>(
            width, [&](int32_t i) { V::JoinWords(halve(2 * i), halve(2 * i + kBytes)).Store(out + i); });
    }

    static void HalvePairRow(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width) {
        if (width < kBytes) return kNarrow.halvePairRow(upper, lower, out, width);
        auto halve = [&](int32_t at) {
            const V u = V::Load(upper + at);
            const V l = V::Load(lower + at);
            return V::LowerWords(V::AverageBytes(V::AverageBytes(u, V::template ShiftDoubleWords<16>(u)),
                                                 V::AverageBytes(l, V::template ShiftDoubleWords<16>(l))));
        };
        ForEachBlock<kBytes>(
            width, [&](int32_t i) { V::JoinDoubleWords(halve(2 * i), halve(2 * i + kBytes)).Store(out + i); });
    }

    // `Mix` gets the weights and samples of a quarter of a register's columns, as words, and how much the lower
    // row counts. It answers double words with so many fractional bits.
    template <int kFraction, V (*Mix)(V weights, V upper, V lower, V lowerPart), size_t kRows>
    static void MixRows(const ScaleColumns& columns, const MixedRow (&given)[kRows], int32_t width) {
        // What lies in memory is loaded again behind each store: the compiler can't tell them apart. So here
        // are copies, and a block's rows are stored last.
        MixedRow rows[kRows];
        V lowerParts[kRows];
        for (size_t row = 0; row < kRows; ++row) {
            rows[row] = given[row];
            lowerParts[row] = V::Words(static_cast<int>(given[row].fraction));
        }
        constexpr int32_t kBlock = ScaleBlock::kColumns;
        const uint32_t* windows = columns.windows;
        auto mixBlock = [&](const ScaleBlock& block, auto to) {
            for (int32_t i = 0; i < kBlock; i += kWords, windows += 4 * kWords / V::kWindow) {
                V sums[kRows][2];
                for (size_t row = 0; row < kRows; ++row) {
                    for (int32_t half = 0; half < 2; ++half) {
                        const int32_t column = i + half * kWords / 2;
                        const uint8_t* const places = block.places + 4 * column;
                        sums[row][half] =
                            Mix(V::Load(block.weights + 2 * column),
                                V::PickWords(rows[row].upper, windows, half, places),
                                V::PickWords(rows[row].lower, windows, half, places), lowerParts[row]);
                    }
                }
                for (size_t row = 0; row < kRows; ++row) {
                    V::template StoreWhole<kFraction>(sums[row][0], sums[row][1], to(row) + i);
                }
            }
        };
        const ScaleBlock* block = columns.blocks;
        int32_t at = 0;
        for (; at + kBlock <= width; at += kBlock) {
            mixBlock(*block++, [&](size_t row) { return rows[row].out + at; });
        }
        if (at < width) {
            uint8_t last[kRows][kBlock];
            mixBlock(*block, [&](size_t row) { return last[row]; });
            for (size_t row = 0; row < kRows; ++row) std::memcpy(rows[row].out + at, last[row], width - at);
        }
    }

    static V MixTruncated(V weights, V upper, V lower, V lowerPart) {
        const V upperPart = V::SubtractWords(V::Words(0x7FFF), lowerPart);
        const V upperSum =
            V::AddWordProducts(V::DoubleWords(1 << 14), V::MultiplyWordsHigh(weights, upperPart), upper);
        return V::AddWordProducts(upperSum, V::MultiplyWordsHigh(weights, lowerPart), lower);
    }

    // As the two rows' parts make 32767, the sum is 32767 times the upper row's plus the difference of the rows
    // times the lower part. A product of two weights has 30 bits. Its upper and lower 15 are applied apart,
    // which keeps every sum within 32 bits and exact.
    static V MixExact(V weights, V upper, V lower, V lowerPart) {
        const V difference = V::SubtractWords(lower, upper);
        const V half = V::DoubleWords(1 << 14);  // for rounding; `rest` goes without it
        const V upperSum = V::AddWordProducts(half, weights, upper);
        const V lowerBits = V::MultiplyWords(weights, lowerPart) & V::Words(0x7FFF);
        const V rest = V::SubtractDoubleWords(V::AddWordProducts(half, lowerBits, difference), upperSum);
        return V::AddWordProducts(V::AddDoubleWords(upperSum, V::template ShiftSignedDoubleWords<15>(rest)),
                                  V::MultiplyWordsHigh(weights, V::AddWords(lowerPart, lowerPart)), difference);
    }

    static V MixNeighbours(V weights, V samples, V, V) {
        return V::AddWordProducts(V::DoubleWords(64), weights, samples);
    }

    static void MixColumns(const ScaleColumns& columns, const uint8_t* row, uint8_t* out, int32_t width) {
        MixRows<7, MixNeighbours, 1>(columns, {{row, row, 0, out}}, width);
    }

    static void BlendRows(const uint8_t* upper, const uint8_t* lower, uint32_t fraction, uint8_t* out,
                          int32_t width) {
        // Without a fraction the upper row's weight would not fit a byte.
        if (width < kBytes || fraction == 0) return kNarrow.blendRows(upper, lower, fraction, out, width);
        const V weights = V::Words(static_cast<int>(fraction << 8 | (256 - fraction)));
        // The product takes one signed factor: samples move down by 128 and their sum up again.
        const V signs = V::Bytes(0x80);
        const V offset = V::Words(0x8080);
        auto blend = [&](V samples) {
            return V::template ShiftWords<8>(V::AddWords(V::SumByteProducts(weights, samples ^ signs), offset));
        };
        ForEachBlock<kBytes>(width, [&](int32_t i) {
            const V u = V::Load(upper + i);
            const V l = V::Load(lower + i);
            V::PackWords(blend(V::ZipLowBytes(u, l)), blend(V::ZipHighBytes(u, l))).Store(out + i);
        });
    }
};

}  // namespace kivvp
