#pragma once

#include "ostra.h"

// Tells roughly how fast the machine is; about 15 for each processor core.
class KoStaticPerformanceScore {
public:
    virtual ~KoStaticPerformanceScore() = default;

    static int32_t GetStaticPerformanceScore() {
        uint32_t cores = 0;
        get_cpu_core(&cores, nullptr);
        return static_cast<int32_t>(cores * 15);
    }

    int64_t score = GetStaticPerformanceScore();
};
