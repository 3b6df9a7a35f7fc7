#pragma once

#include "ScaleKernels.h"

namespace kivvp {

// The row kernels over a vector type V. Each instruction set's file brings a V of its own, local to that file,
// so that no copy of this code is shared between them. Rows end with a block that overlaps the one before.
template <class V>
class ScaleVector {
public:
    static constexpr ScaleKernels Kernels() {
        return {HalveRow, HalvePairRow, Gather, MixTruncated, MixExact, MixColumns, BlendRows};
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
        if (width < kBytes) return kScalePlain.halveRow(upper, lower, out, width);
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
        if (width < kBytes) return kScalePlain.halvePairRow(upper, lower, out, width);
        auto halve = [&](int32_t at) {
            const V u = V::Load(upper + at);
            const V l = V::Load(lower + at);
            return V::LowerWords(V::AverageBytes(V::AverageBytes(u, V::template ShiftDoubleWords<16>(u)),
                                                 V::AverageBytes(l, V::template ShiftDoubleWords<16>(l))));
        };
        ForEachBlock<kBytes>(
            width, [&](int32_t i) { V::JoinDoubleWords(halve(2 * i), halve(2 * i + kBytes)).Store(out + i); });
    }

    static void Gather(const ScaleColumns& columns, const uint8_t* row, uint8_t* samples) {
        if (columns.blockCount == 0) return kScalePlain.gather(columns, row, samples);
        const int32_t step = 2 * columns.columnsPerBlock;
        int32_t i = 0;
        // Full blocks follow each other without a gap, so that several make one register.
        if (step == 16) {
            for (; i + V::kLanes <= columns.blockCount; i += V::kLanes, samples += kBytes) {
                V::Pick(row, columns.bases + i, columns.shuffles + 16 * i).Store(samples);
            }
        }
        for (; i < columns.blockCount; ++i, samples += step) {
            V::PickOne(row + columns.bases[i], columns.shuffles + 16 * i, samples);
        }
    }

    // Weights of half the columns of a block: those that Zip takes from each lane's lower or upper half.
    static V HalfOfWeights(const uint16_t* weights, int32_t i, bool upperHalf) {
        return V::LoadLanes(weights + 2 * i + (upperHalf ? 8 : 0), 32);
    }

    static void MixTruncated(const uint8_t* upper, const uint8_t* lower, const uint16_t* weights,
                             uint32_t fraction, uint8_t* out, int32_t width) {
        if (width < kWords) return kScalePlain.mixTruncated(upper, lower, weights, fraction, out, width);
        const V lowerPart = V::Words(static_cast<int>(fraction));
        const V upperPart = V::Words(static_cast<int>(32767 - fraction));
        const V half = V::DoubleWords(1 << 14);
        auto mix = [&](V u, V l, V weight) {
            const V sum = V::AddDoubleWords(V::SumWordProducts(V::MultiplyWordsHigh(weight, upperPart), u),
                                            V::SumWordProducts(V::MultiplyWordsHigh(weight, lowerPart), l));
            return V::template ShiftDoubleWords<15>(V::AddDoubleWords(sum, half));
        };
        ForEachBlock<kWords>(width, [&](int32_t i) {
            const V u = V::Load(upper + 2 * i);
            const V l = V::Load(lower + 2 * i);
            const V low = mix(V::ZipLowBytes(u, V::Zero()), V::ZipLowBytes(l, V::Zero()),
                              HalfOfWeights(weights, i, false));
            const V high = mix(V::ZipHighBytes(u, V::Zero()), V::ZipHighBytes(l, V::Zero()),
                               HalfOfWeights(weights, i, true));
            V::StoreWordsAsBytes(V::PackDoubleWords(low, high), out + i);
        });
    }

    static void MixExact(const uint8_t* upper, const uint8_t* lower, const uint16_t* weights, uint32_t fraction,
                         uint8_t* out, int32_t width) {
        if (width < kWords) return kScalePlain.mixExact(upper, lower, weights, fraction, out, width);
        const V rowWeights = V::DoubleWords(static_cast<int>(fraction << 16 | (32767 - fraction)));
        const V lowByte = V::DoubleWords(0xFF);
        const V half = V::DoubleWords(1 << 21);
        // A column's two blended samples have 23 bits each. Their upper 15 and lower 8 are weighted apart,
        // which keeps every sum within 32 bits and exact.
        auto mix = [&](V samples, V weight) {
            const V left = V::SumWordProducts(V::ZipLowBytes(samples, V::Zero()), rowWeights);
            const V right = V::SumWordProducts(V::ZipHighBytes(samples, V::Zero()), rowWeights);
            const V upperBits = V::SumWordProducts(V::PackDoubleWords(V::template ShiftDoubleWords<8>(left),
                                                                      V::template ShiftDoubleWords<8>(right)),
                                                   weight);
            const V lowerBits = V::SumWordProducts(V::PackDoubleWords(left & lowByte, right & lowByte), weight);
            return V::template ShiftDoubleWords<22>(V::AddDoubleWords(
                V::AddDoubleWords(upperBits, half), V::template ShiftDoubleWords<8>(lowerBits)));
        };
        ForEachBlock<kWords>(width, [&](int32_t i) {
            const V u = V::Load(upper + 2 * i);
            const V l = V::Load(lower + 2 * i);
            const V low = mix(V::ZipLowBytes(u, l), HalfOfWeights(weights, i, false));
            const V high = mix(V::ZipHighBytes(u, l), HalfOfWeights(weights, i, true));
            V::StoreWordsAsBytes(V::PackDoubleWords(low, high), out + i);
        });
    }

    static void MixColumns(const uint8_t* samples, const uint16_t* weights, uint8_t* out, int32_t width) {
        if (width < kWords) return kScalePlain.mixColumns(samples, weights, out, width);
        const V half = V::DoubleWords(64);
        auto mix = [&](V pairs, V weight) {
            return V::template ShiftDoubleWords<7>(V::AddDoubleWords(V::SumWordProducts(pairs, weight), half));
        };
        ForEachBlock<kWords>(width, [&](int32_t i) {
            const V pairs = V::Load(samples + 2 * i);
            const V low = mix(V::ZipLowBytes(pairs, V::Zero()), HalfOfWeights(weights, i, false));
            const V high = mix(V::ZipHighBytes(pairs, V::Zero()), HalfOfWeights(weights, i, true));
            V::StoreWordsAsBytes(V::PackDoubleWords(low, high), out + i);
        });
    }

    static void BlendRows(const uint8_t* upper, const uint8_t* lower, uint32_t fraction, uint8_t* out,
                          int32_t width) {
        // Without a fraction the upper row's weight would not fit a byte.
        if (width < kBytes || fraction == 0) return kScalePlain.blendRows(upper, lower, fraction, out, width);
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
