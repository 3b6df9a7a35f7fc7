#pragma once

#include <cstdint>
#include <string>

#include "Messages.h"

namespace torva {

// What the host was told, for the next one after its death.
struct CHostSettings {
    uint32_t mode = 0;  // as sent last, or as the host said since
    uint32_t device_capacity = 0;
    std::string vrk_folder;
    std::string fenwa_path;

    void keepPath(const std::string& path, uint32_t kind) {
        if (kind == ipc::Command::kFenwaModel) fenwa_path = path;
        if (kind == ipc::Command::kVrkFolder) vrk_folder = path;
    }
};

// After a death models run on the processor alone: the mode that does the same there.
constexpr uint32_t GetModeAfterDeath(uint32_t mode) {
    switch (mode) {
        case 6:
            return 7;
        case 8:
        case 10:
            return 9;
        default:
            return mode;
    }
}

}  // namespace torva
