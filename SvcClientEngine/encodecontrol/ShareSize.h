#pragma once

#include <cstdint>

namespace torva {

struct AreaLimit;
struct ControlInputs;

struct ShareSize {
    uint32_t width;
    uint32_t height;
    uint32_t frame_size;  // macroblocks
};

// The first of the classic landscape sizes within the limits; the smallest if none is.
const ShareSize& FindLandscapeSize(const AreaLimit& area, uint32_t max_width, uint32_t max_height);

// The largest size of the shared surface's shape within the limits.
ShareSize GetEncodeWidthHeightForDS(AreaLimit area, uint32_t max_width, uint32_t max_height,
                                    const ControlInputs& inputs);

// The heights between which a surface is scaled, if it must be.
uint32_t xGetMinSourceHeightForDS(const ControlInputs& inputs);
uint32_t xGetMaxSourceHeightForDS(const ControlInputs& inputs);

// A poor uplink gets smaller and fewer pictures, if the host wants that; 0 sets no limit.
struct UplinkLimits {
    uint32_t frame_size = 0;  // macroblocks
    uint32_t frame_rate = 0;
};
UplinkLimits GetUplinkLimitsForDS(const ControlInputs& inputs);

}  // namespace torva
