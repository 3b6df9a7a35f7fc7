/*
 * Instantiates the row conversions for AVX2 as a compile-time table.
 */
#include "ColorVector.h"
#include "VectorAvx2.h"

namespace kivvp {

constinit const ColorKernels kColorAvx2 = ColorVector<V>::Kernels();

}  // namespace kivvp
