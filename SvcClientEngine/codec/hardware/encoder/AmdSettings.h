#pragma once

#include <span>

#include "CKivHWDriver.h"

namespace torva {

// A stream in the AMD runtime's values.
struct AmdSettings {
    KivPictureSize size{1280, 720};
    int32_t frame_rate = 30;
    int32_t bitrate = 0;  // bit/s
    int32_t rate_control = 1;
    int32_t min_qp = 22;
    int32_t max_qp = 35;
    int32_t slices = 4;
    int32_t temporal_layers = 2;
};

// What the settings come to for an encoder that has the `current` ones: some sources keep its quantisers.
AmdSettings GetAmdSettings(const KivHWSettings& settings, const AmdSettings& current);

// The values that hold the bitrate, in the order in which they are set; none for a number of layers that there
// isn't.
std::span<const WCHAR* const> GetAmdBitrateNames(int32_t temporal_layers);

}  // namespace torva
