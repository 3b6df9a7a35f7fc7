#pragma once

#include <vector>

#include "CDraw.h"
#include "d3d9.h"

namespace torva {

// The YUV types that a card turns into the desktop's format for us. Few cards know all of them.
class CD3D9Formats {
public:
    explicit CD3D9Formats(const void* drawer) : m_drawer(drawer) {}

    bool IsKnown() const { return m_is_known; }
    void Forget() { m_is_known = false; }
    void UpdateFourCCList(IDirect3D9* direct3d, UINT adapter, D3DFORMAT display);

    bool Converts(uint32_t surface) const;
    bool HasSurfaceFor(uint32_t frame) const;  // false: it must come as RGB

private:
    const void* const m_drawer;
    bool m_is_known = false;
    std::vector<uint32_t> m_list;  // by their four letters
};

}  // namespace torva
