#pragma once

#include <cstdint>

namespace torva {

struct ModelPicture {
    uint32_t width;
    uint32_t height;
    float frame_rate;
};

// What a picture takes, in bit/s, given what another one of the same content takes.
uint32_t xCalcModelBitrate(const ModelPicture& picture, const ModelPicture& reference,
                           uint32_t reference_bitrate);

}  // namespace torva
