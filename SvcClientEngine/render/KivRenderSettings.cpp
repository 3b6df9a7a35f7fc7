#include "KivRenderSettings.h"

namespace torva {

// The renderer itself sees to the native size, by the target that it gives.
uint32_t KivRenderSettings::GetDrawMode() const {
    constexpr uint32_t kModes[] = {KIV_DRAW_STRETCH, KIV_DRAW_FIT, KIV_DRAW_FILL, KIV_DRAW_STRETCH,
                                   KIV_DRAW_USER};
    return kModes[aspect_mode];
}

KivBackground KivRenderSettings::GetBackground() const {
    KivBackground description;
    description.color = background;
    return description;
}

void KivRenderSettings::ApplyDrawSettings(CDraw& drawer) const {
    drawer.SetEffect(effects);
    drawer.SetAspectRatioMode(GetDrawMode());
    drawer.SetRects(user_source, user_target);
    drawer.SetImmersiveShare(m_bEnableImmersiveShare);
    drawer.SetBkgnd(GetBackground());
    pictures.AddAllTo(drawer);
}

}  // namespace torva
