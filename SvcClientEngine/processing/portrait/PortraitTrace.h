#pragma once

#include "PortraitSettings.h"

namespace torva {

// Log lines of portrait filters that tell more than what they stand beside. They name the filter.

void TraceBudgets(const EffectBudgets& before, const EffectBudgets& now, const void* filter);
void TraceEffectOption(const KivVideoEffectOption& given, const KivVideoEffectOption& before,
                       const void* filter);
void TraceEffectOptionSet(const PortraitSettings& settings, bool large_pictures, const void* filter);

}  // namespace torva
