/*
 * Fills the AVX2 scaling table; narrow halving and blending use kScalePlain.
 */
#include "ScaleVector.h"
#include "VectorAvx2.h"

namespace kivvp {

constinit const ScaleKernels kScaleAvx2 = ScaleVector<V>::Kernels();

}  // namespace kivvp
