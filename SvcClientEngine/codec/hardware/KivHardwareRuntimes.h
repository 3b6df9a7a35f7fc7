#pragma once

#include <cstdint>
#include <optional>

#include "amf.h"

namespace torva {

// Start-up looks for the runtimes, Intel's first; KivProcessState keeps what it found. A runtime whose version
// is known to fail isn't loaded, and one that lacks an entry point isn't kept.
int32_t KivIntelMediaInit();  // 1: it is there
bool KivIntelMediaUninit();   // gives up the engine's share: sessions that are open keep theirs
bool KivAmfMediaInit();       // it stays loaded for the life of the process

struct KivAmfEntries {
    decltype(&AMFInit) Init;
    decltype(&AMFQueryVersion) QueryVersion;
};
std::optional<KivAmfEntries> KivGetAmfEntries();  // nothing: the last start found no AMD runtime

}  // namespace torva
