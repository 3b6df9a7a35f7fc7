/*
 * Fills the AVX-512 mixing table; row ends fall to kMixAvx2.
 */
#include "MixVector.h"
#include "VectorAvx512.h"

namespace kivvp {

constinit const MixKernels kMixAvx512 = MixVector<V, kMixAvx2>::Kernels();

}  // namespace kivvp
