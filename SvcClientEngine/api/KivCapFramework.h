#pragma once

#include "KivResult.h"

namespace torva {

// What decides about the framework for cameras: 1 DirectShow, 2 Media Foundation, 3 both, 0 as the cameras' own
// code likes.
struct KivMachineFacts {
    bool media_foundation = false;        // it starts
    bool needs_media_foundation = false;  // by the model or the camera's driver
    uint32_t system_version = 0;
    bool is_virtual = false;

    bool MayUseBoth() const { return system_version >= 13 && !is_virtual; }
};

// The start's choice; `current` where nothing speaks for another one.
inline uint32_t KivChooseCapFramework(const KivMachineFacts& facts, bool both_wanted, uint32_t current) {
    if (!facts.media_foundation) return 1;
    if (facts.needs_media_foundation) return 2;
    return both_wanted && facts.MayUseBoth() ? 3 : current;
}

// Whether a host may choose it.
inline bool KivIsCapFrameworkPossible(const KivMachineFacts& facts, uint32_t framework) {
    if (!facts.media_foundation) return framework != 2 && framework != 3;
    return framework != 3 || facts.MayUseBoth();
}

}  // namespace torva
