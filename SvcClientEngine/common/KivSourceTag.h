#pragma once

#include <cstdint>

namespace torva {

// How log lines name a KivVideoSourceType.
const char* KivSourceTag(int32_t source_type);

}  // namespace torva
