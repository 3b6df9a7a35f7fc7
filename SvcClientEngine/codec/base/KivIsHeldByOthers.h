#pragma once

#include "IPnUnknown.h"

namespace torva {

// For a call that keeps its object by a reference of its own: somebody else still has one, too.
inline bool KivIsHeldByOthers(IPnUnknown& object) {
    object.AddRef();
    return object.Release() > 1;
}

}  // namespace torva
