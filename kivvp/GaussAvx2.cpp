/*
 * Builds the AVX2 table of second-order Gauss kernels from GaussFilter.
 */
#include "GaussFilter.h"

namespace kivvp {
namespace {

struct Second {
    static constexpr bool kSecond = true;
};

}  // namespace

constinit const GaussKernels kGaussSecondOrderAvx2 = GaussFilter<Second>::Kernels();

}  // namespace kivvp
