#pragma once

#include "KivResult.h"

// Answers for what this build doesn't have yet.

namespace torva {

inline KivResult KivMFInit() {
    return ZEL_E_PLATFORM;
}
inline void KivMFUninit() {}
inline bool KivIsCameraInMFAllowList() {
    return false;
}
inline bool KivIntelMediaInit() {
    return false;
}
inline void KivIntelMediaUninit() {}
inline bool KivAmfMediaInit() {
    return false;
}

}  // namespace torva
