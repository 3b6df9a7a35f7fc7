#pragma once

#include <cstdint>

namespace torva {

class CKivFecControl {
public:
    // How well to protect a unit; -1: not at all.
    static int32_t GetFecProtectLevel(int32_t temporal_id, int32_t quality, int32_t temporal_layer_count);
};

}  // namespace torva
