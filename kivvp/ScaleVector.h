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
        return {V::kWindow, HalveRow, HalvePairRow, MixTruncated, MixExact, MixColumns, BlendRows};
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

    // `mix` gets the weights and the samples of a quarter of a register's columns, as words, and answers double
    // words with so many fractional bits.
    template <int kFraction, typename Mix>
    static void ForEachColumn(ScaleColumns columns, const uint8_t* upper, const uint8_t* lower, uint8_t* out,
                              int32_t width, const Mix& mix) {
        constexpr int32_t kBlock = ScaleBlock::kColumns;
        const uint32_t* windows = columns.windows;
        auto mixBlock = [&](const ScaleBlock& block, uint8_t* to) {
            for (int32_t i = 0; i < kBlock; i += kWords, windows += 4 * kWords / V::kWindow) {
                auto mixHalf = [&](int32_t half) {
                    const int32_t column = i + half * kWords / 2;
                    const uint8_t* const places = block.places + 4 * column;
                    return mix(V::Load(block.weights + 2 * column), V::PickWords(upper, windows, half, places),
                               V::PickWords(lower, windows, half, places));
                };
                const V first = mixHalf(0);
                V::template StoreWhole<kFraction>(first, mixHalf(1), to + i);
            }
        };
        const ScaleBlock* block = columns.blocks;
        for (; width >= kBlock; width -= kBlock, out += kBlock) mixBlock(*block++, out);
        if (width > 0) {
            uint8_t last[kBlock];
            mixBlock(*block, last);
            std::memcpy(out, last, width);
        }
    }

    static void MixTruncated(const ScaleColumns& columns, const uint8_t* upper, const uint8_t* lower,
                             uint32_t fraction, uint8_t* out, int32_t width) {
        const V lowerPart = V::Words(static_cast<int>(fraction));
        const V upperPart = V::Words(static_cast<int>(32767 - fraction));
        const V half = V::DoubleWords(1 << 14);
        ForEachColumn<15>(columns, upper, lower, out, width, [&](V weights, V u, V l) {
            const V upperSum = V::AddWordProducts(half, V::MultiplyWordsHigh(weights, upperPart), u);
            return V::AddWordProducts(upperSum, V::MultiplyWordsHigh(weights, lowerPart), l);
        });
    }

    // As the two rows' parts make 32767, the sum is 32767 times the upper row's plus the difference of the rows
    // times the lower part. A product of two weights has 30 bits. Its upper and lower 15 are applied apart,
    // which keeps every sum within 32 bits and exact.
    static void MixExact(const ScaleColumns& columns, const uint8_t* upper, const uint8_t* lower,
                         uint32_t fraction, uint8_t* out, int32_t width) {
        const V part = V::Words(static_cast<int>(fraction));
        const V twice = V::AddWords(part, part);
        const V lowerBits = V::Words(0x7FFF);
        const V half = V::DoubleWords(1 << 14);
        ForEachColumn<15>(columns, upper, lower, out, width, [&](V weights, V u, V l) {
            const V difference = V::SubtractWords(l, u);
            const V upperSum = V::SumWordProducts(weights, u);
            const V rest = V::SubtractDoubleWords(
                V::SumWordProducts(V::MultiplyWords(weights, part) & lowerBits, difference), upperSum);
            return V::AddWordProducts(V::AddDoubleWords(V::AddDoubleWords(upperSum, half),
                                                        V::template ShiftSignedDoubleWords<15>(rest)),
                                      V::MultiplyWordsHigh(weights, twice), difference);
        });
    }

    static void MixColumns(const ScaleColumns& columns, const uint8_t* row, uint8_t* out, int32_t width) {
        const V half = V::DoubleWords(64);
        ForEachColumn<7>(columns, row, row, out, width,
                         [&](V weights, V samples, V) { return V::AddWordProducts(half, weights, samples); });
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
