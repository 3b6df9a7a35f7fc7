#pragma once

#include "GaussKernels.h"

namespace kivvp {

// Loops that the compiler turns into vector code; each sum is written in the order in which it must be rounded.
// `Order` chooses the recursion by its kSecond. Every file brings types of its own for it, so that no copy of
// this code is shared between instruction sets.
template <class Order>
class GaussFilter {
public:
    static constexpr GaussKernels Kernels() { return {Filter, ToFloats, ToBytes}; }

private:
    static void Filter(const GaussCoefficients& k, const float* __restrict in, ptrdiff_t stride, int32_t count,
                       float* __restrict out) {
        // One and two steps back: inputs u and results w.
        float u1[kGaussLanes], u2[kGaussLanes], w1[kGaussLanes], w2[kGaussLanes];
        for (int32_t i = 0; i < kGaussLanes; ++i) {
            u1[i] = in[i];
            w1[i] = w2[i] = k.gF * u1[i];
        }
        for (int32_t row = 0; row < count; ++row) {
            for (int32_t i = 0; i < kGaussLanes; ++i) {
                const float x = in[row * stride + i];
                const float y = Order::kSecond ? (k.a0 * x + k.a1 * u1[i]) - (k.b1 * w1[i] + k.b2 * w2[i])
                                               : (k.a1 + k.a0) * x - (k.b2 + k.b1) * w1[i];
                u1[i] = x;
                w2[i] = w1[i];
                w1[i] = y;
                out[row * kGaussLanes + i] = y;
            }
        }
        for (int32_t i = 0; i < kGaussLanes; ++i) {
            u1[i] = u2[i] = in[(count - 1) * stride + i];
            w1[i] = w2[i] = k.gB * u1[i];
        }
        for (int32_t row = count - 1; row >= 0; --row) {
            for (int32_t i = 0; i < kGaussLanes; ++i) {
                const float x = in[row * stride + i];
                const float z = Order::kSecond ? (k.a2 * u1[i] + k.a3 * u2[i]) - (k.b1 * w1[i] + k.b2 * w2[i])
                                               : (k.a3 + k.a2) * x - (k.b2 + k.b1) * w1[i];
                u2[i] = u1[i];
                u1[i] = x;
                w2[i] = w1[i];
                w1[i] = z;
                out[row * kGaussLanes + i] += z;
            }
        }
    }

    static void ToFloats(const uint8_t* __restrict bytes, int32_t count, float* __restrict values) {
        for (int32_t i = 0; i < count; ++i) {
            values[i] = bytes[i];
        }
    }

    static void ToBytes(const float* __restrict values, uint8_t* __restrict bytes) {
        for (int32_t i = 0; i < kGaussLanes; ++i) {
            const float low = values[i] > 0.0f ? values[i] : 0.0f;
            bytes[i] = static_cast<uint8_t>(static_cast<int32_t>(low < 255.0f ? low : 255.0f));
        }
    }
};

}  // namespace kivvp
