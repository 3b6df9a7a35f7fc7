/*
 * Fills the AVX-512 scaling table; narrow halving and blending use kScaleAvx2.
 */
#include "ScaleVector.h"
#include "VectorAvx512.h"

namespace kivvp {

constinit const ScaleKernels kScaleAvx512 = ScaleVector<V, kScaleAvx2>::Kernels();

}  // namespace kivvp
