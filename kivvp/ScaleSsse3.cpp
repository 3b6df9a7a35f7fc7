/*
 * Fills the SSSE3 scaling table; narrow halving and blending use kScalePlain.
 */
#include "ScaleVector.h"
#include "VectorSsse3.h"

namespace kivvp {

constinit const ScaleKernels kScaleSsse3 = ScaleVector<V>::Kernels();

}  // namespace kivvp
