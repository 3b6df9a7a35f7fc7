#pragma once

#include <cstdint>

namespace torva {

struct PortraitEffects {
    bool background = false;
    bool gestures = false;
    bool be_right_back = false;
    bool relighting = false;
    bool touch_up = false;

    bool Any() const { return background || gestures || be_right_back || relighting || touch_up; }
    bool ChangePictures() const { return background || relighting || touch_up; }
    bool operator==(const PortraitEffects&) const = default;
};

// Pictures a second.
struct EffectBudgets {
    uint32_t required = 30;  // taken in
    uint32_t infer = 30;     // shown to the model
    uint32_t skip = 6;       // looked at for gestures, absence and light

    bool operator==(const EffectBudgets&) const = default;
};

EffectBudgets GetEffectBudgets(const PortraitEffects& effects, bool high_rate);

}  // namespace torva
