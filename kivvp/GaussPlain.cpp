/*
 * Fills the first-order and second-order filter tables from one template, with tag types local to
 * this unit.
 */
#include "GaussFilter.h"

namespace kivvp {
namespace {

struct First {
    static constexpr bool kSecond = false;
};
struct Second {
    static constexpr bool kSecond = true;
};

}  // namespace

constinit const GaussKernels kGaussFirstOrder = GaussFilter<First>::Kernels();
constinit const GaussKernels kGaussSecondOrder = GaussFilter<Second>::Kernels();

}  // namespace kivvp
