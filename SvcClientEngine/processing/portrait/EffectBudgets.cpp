#include "EffectBudgets.h"

namespace torva {

EffectBudgets GetEffectBudgets(const PortraitEffects& effects, bool high_rate) {
    const uint32_t full = high_rate ? 30 : 24;
    EffectBudgets budgets{.required = 30, .infer = full, .skip = 6};
    if (effects.background || effects.touch_up) {
        budgets.required = full;
    } else if (effects.gestures) {
        budgets.required = effects.relighting ? 30 : 6;
        budgets.infer = 6;
    } else if (effects.be_right_back || effects.relighting) {
        budgets.required = effects.relighting ? 30 : 1;
        budgets.infer = 1;
    }
    if (!effects.gestures && (effects.be_right_back || effects.relighting)) budgets.skip = 1;
    return budgets;
}

}  // namespace torva
