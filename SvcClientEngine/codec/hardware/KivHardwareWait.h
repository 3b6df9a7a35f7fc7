#pragma once

#include <cstdint>

namespace torva {

// How long anybody waits for a graphics adapter.
constexpr uint32_t kKivHardwareWaitMs = 6000;

}  // namespace torva
