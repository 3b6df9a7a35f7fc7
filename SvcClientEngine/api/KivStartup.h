#pragma once

#include "IKivVideoSampleAllocator.h"

namespace torva {

// The pool that start-up made for the whole process. Outside of start-up and shut-down each caller gets one of
// his own. Null: there is no memory for one.
KivPtr<IKivVideoSampleAllocator> KivGetSystemSamplePool();

}  // namespace torva
