#pragma once

#include "ostra.h"

// The processor's cores; 0: not known.
inline uint32_t KoGetCoreCount() {
    uint32_t cores = 0, second_count = 0;
    get_cpu_core(&cores, &second_count);
    return cores;
}
