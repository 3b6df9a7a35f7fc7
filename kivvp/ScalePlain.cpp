#include "CpuFeatures.h"
#include "ScaleKernels.h"

namespace kivvp {
namespace {

uint8_t Average(uint32_t a, uint32_t b) {
    return static_cast<uint8_t>((a + b + 1) >> 1);
}

void HalveRow(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width) {
    for (int32_t i = 0; i < width; ++i) {
        out[i] = Average(Average(upper[2 * i], upper[2 * i + 1]), Average(lower[2 * i], lower[2 * i + 1]));
    }
}

void HalvePairRow(const uint8_t* upper, const uint8_t* lower, uint8_t* out, int32_t width) {
    for (int32_t i = 0; i < width; ++i) {
        const int32_t at = i / 2 * 4 + i % 2;
        out[i] = Average(Average(upper[at], upper[at + 2]), Average(lower[at], lower[at + 2]));
    }
}

void Gather(const ScaleColumns& columns, const uint8_t* row, uint8_t* samples) {
    for (int32_t i = 0; i < columns.width; ++i) {
        *samples++ = row[columns.columns[i].first];
        *samples++ = row[columns.columns[i].second];
    }
}

void MixTruncated(const uint8_t* upper, const uint8_t* lower, const uint16_t* weights, uint32_t fraction,
                  uint8_t* out, int32_t width) {
    const uint32_t rest = 32767 - fraction;
    for (int32_t i = 0; i < 2 * width; i += 2) {
        const uint32_t sum =
            (weights[i] * rest >> 16) * upper[i] + (weights[i + 1] * rest >> 16) * upper[i + 1] +
            (weights[i] * fraction >> 16) * lower[i] + (weights[i + 1] * fraction >> 16) * lower[i + 1];
        *out++ = static_cast<uint8_t>(((sum >> 14) + 1) >> 1);
    }
}

void MixExact(const uint8_t* upper, const uint8_t* lower, const uint16_t* weights, uint32_t fraction,
              uint8_t* out, int32_t width) {
    const uint32_t rest = 32767 - fraction;
    for (int32_t i = 0; i < 2 * width; i += 2) {
        const uint64_t first = upper[i] * rest + lower[i] * fraction;
        const uint64_t second = upper[i + 1] * rest + lower[i + 1] * fraction;
        *out++ = static_cast<uint8_t>((weights[i] * first + weights[i + 1] * second + (1u << 29)) >> 30);
    }
}

void MixColumns(const uint8_t* samples, const uint16_t* weights, uint8_t* out, int32_t width) {
    for (int32_t i = 0; i < 2 * width; i += 2) {
        *out++ = static_cast<uint8_t>((samples[i] * weights[i] + samples[i + 1] * weights[i + 1] + 64) >> 7);
    }
}

void BlendRows(const uint8_t* upper, const uint8_t* lower, uint32_t fraction, uint8_t* out, int32_t width) {
    for (int32_t i = 0; i < width; ++i) {
        out[i] = static_cast<uint8_t>((upper[i] * (256 - fraction) + lower[i] * fraction + 128) >> 8);
    }
}

}  // namespace

constinit const ScaleKernels kScalePlain{HalveRow, HalvePairRow, Gather,   MixTruncated,
                                         MixExact, MixColumns,   BlendRows};

const ScaleKernels& ScaleKernelsFor(uint32_t features) {
    return features & kCpuAVX2 ? kScaleAvx2 : features & kCpuSSSE3 ? kScaleSsse3 : kScalePlain;
}

}  // namespace kivvp
