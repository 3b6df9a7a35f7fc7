#pragma once

#include <array>
#include <cstddef>

#include "IKivEncoder.h"
#include "KivEncoderOption.h"
#include "KivSourceInfo.h"

namespace torva {

// What an encoder that is made in mid-call must hear of the options sent before, except for video strategies.
// Each encoder takes what it knows.
class CKivKeptOptions {
public:
    void Keep(uint32_t option, const void* value);
    void GiveTo(IKivEncoder& encoder) const;

private:
    struct Entry {
        KivEncoderOption option;
        size_t size;
        bool sent = false;
        alignas(KivSourceInfo) std::array<std::byte, sizeof(KivSourceInfo)> value{};
    };

    std::array<Entry, 6> m_entries{{{ENCODER_CONFIG_SOURCE_INFO, sizeof(KivSourceInfo)},
                                    {ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, sizeof(uint32_t)},
                                    {ENCODER_CONFIG_AV1_ENCODER_SPEED, sizeof(int32_t)},
                                    {ENCODER_CONFIG_IMMERSIVE_SWITCH, sizeof(uint32_t)},
                                    {ENCODER_CONFIG_AV1_RGB_ENCODING, sizeof(uint8_t)},
                                    {ENCODER_CONFIG_VIDEO_SIMULCAST_AV1, sizeof(uint8_t)}}};
};

}  // namespace torva
