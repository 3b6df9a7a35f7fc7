/*
 * Fills the constant SSSE3 colour kernel table from ColorVector over V.
 */
#include "ColorVector.h"
#include "VectorSsse3.h"

namespace kivvp {

constinit const ColorKernels kColorSsse3 = ColorVector<V>::Kernels();

}  // namespace kivvp
