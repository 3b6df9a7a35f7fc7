#pragma once

#include <cstddef>
#include <cstdint>

#include "IKivDecoder.h"

namespace torva {

struct KivDelayStatistics {  // ms
    uint32_t mean;
    uint32_t largest;
    uint32_t smallest;
};

// What a receive channel tells by KIV_LISTEN_CHANNEL_STATISTICS. Hosts hold the same record. Counts run since
// Start where nothing else is said. The delta part is filled for those who ask for it, else 0.
struct KivListenStatistics {
    uint32_t width;
    uint32_t height;
    float decoded_fps;
    float bit_rate;  // bit/s, of the last second
    float average_bit_rate;
    uint32_t key_frame_requests;
    uint32_t key_frames;  // received
    float drop_ratio;     // frames that the buffer dropped, of all within its last period
    uint32_t shown_frames;
    uint32_t concealed_frames;
    uint32_t unsupported_units;
    float concealed_fps;
    uint32_t decode_us;  // of the codec library
    uint32_t out_of_sync_ms;
    uint32_t in_sync_ms;
    uint8_t last_frame_failed;
    uint8_t hardware_decoder;
    uint32_t decoder_profile;    // of H.264: profile << 8 | level
    int32_t decoder_qp;          // -1: not known
    uint32_t temporal_units[4];  // received, by temporal id
    uint32_t codec;              // KivRtpCodec of the last unit
    uint8_t motion_content;
    uint32_t missing_frames;  // not shown, or dropped by the buffer
    uint32_t delta_key_frame_requests;
    uint32_t delta_shown_frames;
    uint32_t buffer_percent;
    KivDelayStatistics end_to_end;            // delta
    KivDelayStatistics end_to_end_key_frame;  // delta
    KivDelayStatistics receive_to_decode;     // delta
    uint32_t largest_frame;                   // delta: bytes, since the size last changed
    uint8_t largest_frame_is_key;             // delta
    uint32_t render_area;                     // of the largest window
    uint32_t decoded_area;
    uint32_t render_width;
    uint32_t render_height;
    uint32_t decoded_width;
    uint32_t decoded_height;
    uint8_t source_kind;
    uint32_t super_resolution;  // 0 not needed, 1 needed, 2 by 2, 5 by 1.5
    float super_resolution_fps;
    float max_super_resolution_fps;
    uint32_t super_resolution_ms;
    uint32_t remote_client_type;
    uint32_t remote_os_type;
    uint32_t remote_down_sampler;
    uint32_t flicker_starts;
    uint32_t flicker_detection_ms;
    uint32_t flicker_detections;
    KivColorDescription color;
};
static_assert(sizeof(KivListenStatistics) == 232);
static_assert(offsetof(KivListenStatistics, last_frame_failed) == 0x3C);
static_assert(offsetof(KivListenStatistics, temporal_units) == 0x48);
static_assert(offsetof(KivListenStatistics, missing_frames) == 0x60);
static_assert(offsetof(KivListenStatistics, end_to_end) == 0x70);
static_assert(offsetof(KivListenStatistics, largest_frame) == 0x94);
static_assert(offsetof(KivListenStatistics, source_kind) == 0xB4);
static_assert(offsetof(KivListenStatistics, remote_client_type) == 0xC8);
static_assert(offsetof(KivListenStatistics, color) == 0xE0);

struct KivFreezeStart {
    uint32_t loss_reason;
    uint32_t seconds;  // of the wall clock
    uint32_t microseconds;
};

// What a channel of a shared screen binds in the configuration store: the longest standstill since the last
// read.
struct KivMediaState {
    uint32_t longest_ms;
    KivFreezeStart longest;
    uint8_t freezing;
    uint32_t start_tick;  // of the standstill that still lasts
    KivFreezeStart start;
};
static_assert(sizeof(KivMediaState) == 36 && offsetof(KivMediaState, start_tick) == 20);

}  // namespace torva
