#include "CKivModule.h"
#include "KivAV1Libraries.h"
#include "SendChannelTarget.h"

// The fuzzer counts in memory of the codec libraries, which must not be unloaded.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    return torva::KivEncodeModule().Acquire() | torva::KivAV1EncodeModule().Acquire();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    KivFuzz::Send({data, size});
    return 0;
}
