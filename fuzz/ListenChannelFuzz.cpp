#include "KivAV1Libraries.h"
#include "ListenChannelTarget.h"

// The fuzzer counts in memory of the H.264 library, which must not be unloaded. The other one is only loaded
// once.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    return torva::KivDecodeModule().Acquire() | torva::KivAV1DecodeModule().Acquire();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    KivFuzz::Receive({data, size});
    return 0;
}
