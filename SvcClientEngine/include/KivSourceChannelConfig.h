#pragma once

#include <cstddef>
#include <cstdint>

#include "KivVideoFormat.h"

namespace torva {

constexpr uint32_t kMaxSourceOutputs = 8;

// One of the pictures that a send channel makes of each that it gets.
struct KivSourceOutput {
    uint32_t reserved0;
    uint32_t kind;        // zel::ZelRelayedUnit: units go to the channel's transport
    uint32_t codec_type;  // KivCodecType
    uint32_t width;
    uint32_t height;
    float frame_rate;
    uint32_t min_qp;
    uint32_t max_qp;
    uint32_t profile;
    uint32_t level;
    uint32_t key_frame_interval;  // pictures; 0: no periodic key frames
    uint32_t rc_mode;
    uint32_t bitrate;  // bit/s
    uint32_t reserved52[17];
};
static_assert(sizeof(KivSourceOutput) == 120 && offsetof(KivSourceOutput, bitrate) == 48);

// How a send channel without an encode controller is told to encode.
struct KivSourceChannelConfig {
    // ZelEncodedStream: this record has no effect; ZelEncodedInput and ZelRelayedUnit: pictures come encoded
    // already; others: pictures.
    uint32_t kind;
    uint32_t width;
    uint32_t height;
    float frame_rate;
    uint32_t reserved16;
    uint32_t reserved20[2];  // not given back
    uint32_t output_num;     // 1 to 8, of which six are used
    KivSourceOutput outputs[kMaxSourceOutputs];
    uint32_t reserved992[4];
};
static_assert(sizeof(KivSourceChannelConfig) == 1008 && offsetof(KivSourceChannelConfig, output_num) == 28);
static_assert(offsetof(KivSourceChannelConfig, reserved992) == 992);

// What a channel gives back before its host has set anything.
constexpr KivSourceChannelConfig KivDefaultSourceConfig() {
    KivSourceChannelConfig config{.kind = 7,
                                  .width = 176,
                                  .height = 144,
                                  .frame_rate = 15,
                                  .reserved16 = 0,
                                  .reserved20 = {},
                                  .output_num = 6,
                                  .outputs = {},
                                  .reserved992 = {2, 0, 98, 111}};
    for (KivSourceOutput& output : config.outputs) {
        output.kind = zel::ZelEncodedStream;
        output.codec_type = 1;
        output.width = config.width;
        output.height = config.height;
        output.frame_rate = config.frame_rate;
        output.key_frame_interval = 15;
        output.rc_mode = 2;
        output.bitrate = 96000;
    }
    return config;
}

}  // namespace torva
