/*
 * Builds the AVX-512 table at compile time, with kColorAvx2 as template argument.
 */
#include "ColorVector.h"
#include "VectorAvx512.h"

namespace kivvp {

constinit const ColorKernels kColorAvx512 = ColorVector<V, kColorAvx2>::Kernels();

}  // namespace kivvp
