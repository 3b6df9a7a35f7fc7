#include "CKivModule.h"
#include "HardwareDecoderTarget.h"

// The fuzzer counts in memory of the codec library, which must not be unloaded.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    return torva::KivDecodeModule().Acquire();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    KivFuzz::DecodeInHardware({data, size});
    return 0;
}
