#pragma once

#include "KoCoreCount.h"

// Tells roughly how fast the machine is; about 15 for each processor core.
class KoStaticPerformanceScore {
public:
    virtual ~KoStaticPerformanceScore() = default;

    static int32_t GetStaticPerformanceScore() { return static_cast<int32_t>(KoGetCoreCount() * 15); }

    int64_t score = GetStaticPerformanceScore();
};
