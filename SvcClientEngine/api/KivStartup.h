#pragma once

#include "IKivVideoSampleAllocator.h"

namespace torva {

// The pool that start-up made for the whole process. Outside of start-up and shut-down each caller gets one of
// his own. Null: there is no memory for one.
KivPtr<IKivVideoSampleAllocator> KivGetSystemSamplePool();

// For the engine's own pictures: the host's pool, or without one the system's. Null also for one on a graphics
// adapter, whose pictures the engine couldn't write.
KivPtr<IKivVideoSampleAllocator> KivChooseSamplePool(IKivVideoSampleAllocator* of_host);

}  // namespace torva
