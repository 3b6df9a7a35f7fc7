#pragma once

#include <cstdint>

#include "KivEncodedUnit.h"

namespace torva {

constexpr uint32_t kNoTemporalId = 0xFFFFFFFF;

// What is known of a frame beside its bytes. Every unit brings it along, all times in milliseconds.
struct KivFrameInfo {
    uint32_t codec = KIV_RTP_H264;  // KivRtpCodec
    uint32_t ssrc = 0;
    uint32_t csi = 0;
    uint32_t vid = 0;
    uint32_t rtp_time_stamp = 0;  // 90 kHz; names the frame, together with the CSI
    uint32_t time_stamp = 0;  // rtp_time_stamp / 90, its two low bits replaced by the rotation in quarter turns
    uint32_t ntp_time = 0;
    bool ntp_time_recovered = false;
    uint32_t arrival_time = 0;  // KivNowMs
    int64_t ntp_delta = 0;      // 0: unknown
    uint64_t capture_tick = 0;  // 0: unknown
    uint32_t loss_reason = 0;   // 0 to 3
    uint32_t temporal_id = kNoTemporalId;
    uint8_t max_temporal_id = 0;
    uint16_t frame_num = 0;  // AV1: pictures since the last key frame; 0: also unknown
    uint16_t sequence_number = 0;
    bool key_frame = false;  // H.264: the buffer itself finds only units that are IDR slices
};

// One received unit on its way into the buffer, which copies it.
struct KivPacketNode {
    const uint8_t* data = nullptr;  // without start code
    uint32_t length = 0;
    bool end_of_frame = false;
    KivFrameInfo frame;
};

}  // namespace torva
