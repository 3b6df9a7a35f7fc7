#pragma once

#include <cstdint>

// From now on a crash leaves its stack where the engine looks for it.
void ReportCrashes(uint32_t engine_process, uint32_t launch);
