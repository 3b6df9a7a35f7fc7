#pragma once

#include "d3d9.h"

namespace torva {

// A frame in graphics memory that another device made for others to open.
struct SharedSurfaceDesc {
    HANDLE hSharedHandle;
    uint32_t width;
    uint32_t height;
    D3DFORMAT format;
    D3DPOOL pool;

    bool operator==(const SharedSurfaceDesc&) const = default;
};

}  // namespace torva
