#include "MetadataTargets.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    KivFuzz::DecodeMetaInfo({data, size});
    return 0;
}
