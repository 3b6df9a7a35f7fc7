#pragma once

#include <string_view>

#include "KivResult.h"

// What start-up asks of folders that aren't there yet.

namespace torva {

inline KivResult KivMFInit() {
    return ZEL_E_PLATFORM;
}
inline void KivMFUninit() {}
inline bool KivCheckInMFAllowList(std::string_view) {
    return false;
}
struct CQmjDecoderModule {
    static void Unload() {}
};

inline bool KivIntelMediaInit() {
    return false;
}
inline void KivIntelMediaUninit() {}
inline bool KivAmfMediaInit() {
    return false;
}

}  // namespace torva
