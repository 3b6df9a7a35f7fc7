#pragma once

#include <cstddef>
#include <cstdint>

namespace kivvp {

struct GaussCoefficients {
    float a0, a1, a2, a3;
    float b1, b2;
    float gF, gB;  // what a constant signal leaves behind in each direction
};

constexpr int32_t kGaussLanes = 32;

struct GaussKernels {
    // A recursive filter over kGaussLanes sequences at once, which lie side by side and run down the rows:
    // forwards and backwards, the sum of both to `out`, whose rows have kGaussLanes values.
    void (*filter)(const GaussCoefficients& k, const float* in, ptrdiff_t stride, int32_t count, float* out);
    void (*toFloats)(const uint8_t* bytes, int32_t count, float* values);
    void (*toBytes)(const float* values, uint8_t* bytes);  // kGaussLanes of them
};

extern const GaussKernels kGaussFirstOrder;
extern const GaussKernels kGaussSecondOrder;
extern const GaussKernels kGaussSecondOrderAvx2;

}  // namespace kivvp
