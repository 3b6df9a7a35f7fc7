#pragma once

#include "IKivVideoSampleAllocator.h"
#include "KivPtr.h"

namespace kivtest {

// A pool of samples as the engine makes its own.
inline KivPtr<torva::IKivVideoSampleAllocator> MakeAllocator() {
    KivPtr<torva::IKivVideoSampleAllocator> allocator;
    torva::CreateVideoSampleAllocator(64, allocator.Out());
    return allocator;
}

}  // namespace kivtest
