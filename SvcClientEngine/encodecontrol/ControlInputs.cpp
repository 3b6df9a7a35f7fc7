#include "ControlInputs.h"

#include <algorithm>

namespace torva {

const KivEncodeRule* ControlInputs::FindRule(KivEncodeRuleKind kind, uint32_t height) const {
    const auto covers = [&](const KivEncodeRule& rule) {
        return rule.kind == kind && rule.minHeight <= int64_t{height} && int64_t{height} <= rule.maxHeight;
    };
    const auto found = std::ranges::find_if(m_vecEncodeRules, covers);
    return found != m_vecEncodeRules.end() ? &*found : nullptr;
}

uint32_t ControlInputs::FrameRateRule(KivEncodeRuleKind kind, uint32_t height) const {
    const KivEncodeRule* rule = FindRule(kind, height);
    return rule ? static_cast<uint32_t>(std::max(rule->value, 0)) : 0;
}

}  // namespace torva
