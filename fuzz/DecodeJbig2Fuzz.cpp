#include "MetadataTargets.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    KivFuzz::DecodeJbig2({data, size});
    return 0;
}
