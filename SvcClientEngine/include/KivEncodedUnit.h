#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

enum KivRtpCodec : uint32_t {
    KIV_RTP_NO_CODEC = 0,
    KIV_RTP_H264 = 100,
    KIV_RTP_H264_SCALABLE = 101,
    KIV_RTP_AV1 = 104,
};

// One encoded unit, an H.264 NAL unit without its start code or an AV1 OBU, on its way between a channel and
// the host's RTP stack. The send channel fills the record; the stack carries it to the receivers and completes
// what is marked "received". What the pointers lead to is valid during the call only: a stack that keeps the
// record copies that, too.
struct KivEncodedUnit {
    uint32_t kind;               // 2
    uint32_t time_stamp;         // ms: of the picture; received: NTP time
    uint32_t rtp_time_stamp;     // 90 kHz
    uint8_t ntp_time_recovered;  // received: time_stamp can be compared with other streams
    uint32_t codec;              // KivRtpCodec; received: the sender's
    uint8_t marker;              // the last unit of its picture
    uint32_t length;             // bytes
    const uint8_t* data;
    void* data_holder;  // always null
    uint32_t ssrc;      // received
    uint8_t reserved52;
    // Received: the source within the stream; null stands for 0. Another one needs a key frame to begin with.
    const uint32_t* csi;
    uint8_t vid_count;
    const uint8_t* vids;    // the receivers that get the unit; a receive channel reads the first
    uint32_t loss_reason;   // received: 0 to 3, counted where a picture is missing
    int64_t ntp_delta;      // received: ms between the sender's clock and this one; 0: unknown
    uint64_t capture_tick;  // received: ms by the sender's clock; 0: unknown
    uint32_t width;
    uint32_t height;
    uint8_t spare_flag;
    uint32_t resolution_idx;  // with the time stamp it names the stream in a request for a key frame
    uint32_t frame_idc;
    uint8_t temporal_id_valid;  // received
    uint8_t disposable;         // no other unit depends on this one
    uint8_t key_picture;        // of a key frame, or of an AV1 picture that counts as one
    uint8_t reserved127;
    uint32_t marker_value;  // with the marker: 1; 3 at the end of an AV1 temporal unit
    uint8_t reserved132;
    uint8_t priority;   // 0 (most important) to 15
    uint8_t key_frame;  // 1: of a key frame; 3: frame_idc is 8
    uint8_t spatial_id;
    uint8_t temporal_id;
    uint8_t max_temporal_id;
    uint8_t max_spatial_id;
    uint8_t has_rotation;
    uint8_t rotation;      // clockwise quarter turns, in the two low bits
    uint8_t end_of_frame;  // received: the sender's marker
    uint16_t frame_num;    // AV1: pictures since the key frame; 0 where the stack doesn't carry it
    uint16_t frame_counter2;
};
static_assert(sizeof(KivEncodedUnit) == 152);
static_assert(offsetof(KivEncodedUnit, ntp_time_recovered) == 0x0C);
static_assert(offsetof(KivEncodedUnit, marker) == 0x14);
static_assert(offsetof(KivEncodedUnit, data) == 0x20);
static_assert(offsetof(KivEncodedUnit, ssrc) == 0x30);
static_assert(offsetof(KivEncodedUnit, csi) == 0x38);
static_assert(offsetof(KivEncodedUnit, vids) == 0x48);
static_assert(offsetof(KivEncodedUnit, ntp_delta) == 0x58);
static_assert(offsetof(KivEncodedUnit, spare_flag) == 0x70);
static_assert(offsetof(KivEncodedUnit, temporal_id_valid) == 0x7C);
static_assert(offsetof(KivEncodedUnit, marker_value) == 0x80);
static_assert(offsetof(KivEncodedUnit, priority) == 0x85);
static_assert(offsetof(KivEncodedUnit, end_of_frame) == 0x8D);
static_assert(offsetof(KivEncodedUnit, frame_counter2) == 0x90);

}  // namespace torva
