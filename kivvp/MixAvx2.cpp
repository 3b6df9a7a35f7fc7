/*
 * Fills the AVX2 mixing table; row ends fall to kMixPlain.
 */
#include "MixVector.h"
#include "VectorAvx2.h"

namespace kivvp {

constinit const MixKernels kMixAvx2 = MixVector<V>::Kernels();

}  // namespace kivvp
