#include "AV1DecoderTarget.h"
#include "KivAV1Libraries.h"

// Loaded once for all inputs.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    return torva::KivAV1DecodeModule().Acquire();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    KivFuzz::DecodeAV1({data, size});
    return 0;
}
