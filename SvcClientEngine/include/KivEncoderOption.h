#pragma once

#include <cstdint>

namespace torva {

// What IKivEncoder::SetOption takes, and through a pointer to which value. Every encoder knows its own subset.
enum KivEncoderOption : uint32_t {
    ENCODER_CONFIG_REALTIME_APP = 1,                     // uint32_t
    ENCODER_CONFIG_SOURCE_INFO = 2,                      // KivSourceInfo
    ENCODER_CONFIG_FEEDBACK = 3,                         // the bytes of a host's message; no encoder reads them
    ENCODER_CONFIG_DELIVERY_FLAG = 4,                    // uint8_t
    ENCODER_CONFIG_ENTROPY_MODE = 5,                     // uint8_t
    ENCDOER_CONFIG_SIMULCAST_AVC = 6,                    // uint8_t
    ENCODER_CONFIG_AS_STRATEGY = 9,                      // int32_t
    ENCODER_CONFIG_CONTENT_DETECTION = 10,               // uint8_t; no encoder reads it
    ENCDOER_CONFIG_TEMPORAL_LAYER_NUM = 11,              // uint32_t; 0: chosen by the frame rate
    ENCDOER_CONFIG_MULTI_THREAD = 12,                    // uint16_t
    ENCODER_CONFIG_AV1_ENCODER_SPEED = 13,               // int32_t; -1: chosen by source and bitrate
    ENCODER_CONFIG_VIDEO_STRATEGY = 14,                  // KivVideoStrategy
    ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT = 15,  // uint8_t
    ENCODER_CONFIG_OVERLAP_POS = 18,                     // KivOverlapPosition
    ENCODER_CONFIG_IMMERSIVE_SWITCH = 19,                // uint32_t
    ENCODER_CONFIG_SEI_RECT_INFO = 20,                   // CodecImmersiveRecord
    ENCODER_CONFIG_IDENTITY = 21,                        // uint64_t, as ZELIdentity::SetIdentity takes it
    ENCODER_CONFIG_AV1_RGB_ENCODING = 22,                // uint8_t
    ENCODER_CONFIG_SEI_META_INFO = 23,                   // CodecROIRecord
    ENCODER_CONFIG_RECREATE_ENCODER = 24,                // uint8_t; AV1 starts anew after a failure
    ENCODER_CONFIG_VIEW_INFO = 25,                       // what the H.264 library's option of that name takes
    ENCODER_CONFIG_ENABLE_AV1 = 26,                      // uint8_t
    ENCODER_CONFIG_ENABLE_ACCLERATOR = 27,               // uint8_t
    ENCODER_CONFIG_DOWNSAMPLING = 28,                    // uint8_t
    ENCODER_CONFIG_DISABLE_QSTAR = 29,                   // uint8_t
    ENCODER_CONFIG_VIDEO_SIMULCAST_AV1 = 30,             // uint8_t; AV1 scales pictures that are too large
};

// 7 has no effect.
enum KivVideoStrategyId : uint32_t {
    KIV_STRATEGY_CLEAR_ALL = 0,
    KIV_STRATEGY_BASE_LAYER_SHARE = 1,      // of the bitrate, in tenths, where there are two temporal layers
    KIV_STRATEGY_MAX_QP = 2,                // of a camera's pictures, if above 24
    KIV_STRATEGY_REALTIME_SHARE = 3,        // 1: a shared screen keeps to its bitrate as a camera does
    KIV_STRATEGY_SHARE_QUALITY = 4,         // KivShareQuality
    KIV_STRATEGY_IMAGE_QUALITY_PREFER = 5,  // 0 to 10: finer small pictures at a lower frame rate
    KIV_STRATEGY_ADAPTIVE_RESOLUTION = 6,   // of a camera's pictures; 0: off
    KIV_STRATEGY_HIGHER_BITRATE = 8,        // for a camera's small streams; 0: off
};

enum KivShareQuality : uint32_t {
    KIV_SHARE_NORMAL = 5,
    KIV_SHARE_HIGH_FIDELITY = 9,
    KIV_SHARE_FIXED_QP = 10,  // whatever the bitrate comes to
};

struct KivVideoStrategy {
    uint32_t id;  // KivVideoStrategyId
    uint32_t value;
};

// Where the camera picture lies on the shared screen.
struct KivOverlapPosition {
    uint32_t share_width;
    uint32_t share_height;
    uint32_t x;
    uint32_t y;
    uint32_t width;
    uint32_t height;
};
static_assert(sizeof(KivOverlapPosition) == 24);

}  // namespace torva
