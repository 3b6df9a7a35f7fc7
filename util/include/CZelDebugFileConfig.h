#pragma once

#include <cstdint>

// What a developer writes into the debug file to see more of the engine.
class CZelDebugFileConfig {
public:
    static CZelDebugFileConfig& instance();
    int32_t GetValueInt(const char* key, int32_t& value) const;  // 0: the key is set
};
