#pragma once

// What start-up asks of the hardware codecs, which aren't there yet.

namespace torva {

inline bool KivIntelMediaInit() {
    return false;
}
inline void KivIntelMediaUninit() {}
inline bool KivAmfMediaInit() {
    return false;
}

}  // namespace torva
