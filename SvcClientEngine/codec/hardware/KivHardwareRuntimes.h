#pragma once

#include <cstdint>

#include "amf.h"

namespace torva {

// Start-up looks for the runtimes, Intel's first; KivProcessState keeps what it found. A runtime whose version
// is known to fail, or which lacks an entry point, is not loaded or not kept.
int32_t KivIntelMediaInit();  // 1: it is there
bool KivIntelMediaUninit();   // gives up the engine's share: sessions that are open keep theirs
bool KivAmfMediaInit();       // it stays loaded for the life of the process

// Null as long as there is no AMD runtime.
struct KivAmfEntries {
    decltype(&AMFInit) Init;
    decltype(&AMFQueryVersion) QueryVersion;
};
const KivAmfEntries* KivGetAmfEntries();

}  // namespace torva
