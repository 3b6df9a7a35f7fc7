#pragma once

#include <cstdint>

namespace torva {

// What the host has switched on; each picture is processed with one copy of it.
struct KivStageSettings {
    bool denoise = false;
    bool detect_scene_change = false;  // runs only for the sake of denoise or automatic boosting
    uint32_t boosting_mode = 0;        // 1 automatic, 2 manual
    bool adjust_contrast = false;      // to fixed values, in other modes
    uint32_t brightness = 50;          // in mode 2, as are the next two
    uint32_t contrast = 50;
    uint32_t saturation = 50;
    uint32_t source_type = 0;  // zel::ZelVideoType: what the host says that the camera delivers
};

// Who is in a picture: one byte for each pixel, in a size of its own.
struct KivPersonMask {
    const uint8_t* bytes = nullptr;
    uint32_t width = 0;
    uint32_t height = 0;
};

}  // namespace torva
