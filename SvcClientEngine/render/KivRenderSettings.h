#pragma once

#include "CRenderPictures.h"

namespace torva {

// What a host has set, for the drawer at hand and for each that comes after it.
struct KivRenderSettings {
    uint32_t effects = 0;  // KivDrawEffect
    uint32_t aspect_mode = KIV_ASPECT_STRETCH;
    COLORREF background = 0;
    RECT user_source{};
    RECT user_target{};
    bool m_bEnableImmersiveShare = false;
    CRenderPictures pictures;

    uint32_t GetDrawMode() const;
    KivBackground GetBackground() const;
    void ApplyDrawSettings(CDraw& drawer) const;
};

}  // namespace torva
