#pragma once

#include <cstdint>

namespace torva {

// Hands on what a host that crashed has left in the temporary folder. The agent is named in the log.
void ReportHostCrash(const void* agent, uint32_t launch, uint32_t host_process);

}  // namespace torva
