#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

constexpr int32_t kMaxEncodeStreams = 6;
constexpr int32_t kMaxStreamVids = 32;

enum KivCodecType : uint32_t {
    KIV_CODEC_H264 = 0,
    KIV_CODEC_H264_SCALABLE = 1,  // parameter sets and SEI serve every spatial layer
    KIV_CODEC_AV1 = 3,
};

// The receivers that a stream serves.
struct KivStreamVids {
    uint8_t nNumVids;
    uint8_t aVidArray[kMaxStreamVids];
};
static_assert(sizeof(KivStreamVids) == 33);

// What an encoder is to produce for one send channel: up to six streams, from the smallest to the largest, and
// what holds for all of them. Hosts read and write this block, so its layout is fixed. Whoever receives one
// copies it.
struct KivEncodeParam {
    uint32_t reserved0;                   // the pictures' type, for hosts that read it: no encoder does
    int32_t mode_num;                     // streams; 0: nothing to encode
    int32_t mode_idx[kMaxEncodeStreams];  // the mode that encode control chose
    int32_t stream_count;                 // of the complete set, when this record is a part of one
    int32_t stream_index[kMaxEncodeStreams];
    uint32_t reserved60;
    uint32_t encode_width[kMaxEncodeStreams];
    uint32_t encode_height[kMaxEncodeStreams];
    float encode_frame_rate[kMaxEncodeStreams];
    int32_t max_target_bitrate[kMaxEncodeStreams];  // bit/s
    int32_t layer_qp[kMaxEncodeStreams];
    int32_t min_qp[kMaxEncodeStreams];
    int32_t max_qp[kMaxEncodeStreams];
    uint32_t bandwidth_to_smoothsend[kMaxEncodeStreams];  // bit/s at which the stream is paced out
    uint32_t resolution_idx[kMaxEncodeStreams];           // KivPackResolution
    uint32_t uProfileLevelIdc[kMaxEncodeStreams];         // profile << 16 | constraint flags << 8 | level
    int32_t rc_mode;                                      // 1 to 5
    int32_t padding;
    uint8_t enable_periodic_intra;
    uint8_t reserved313[3];
    uint32_t idr_interval;
    int32_t enable_long_term_reference;
    int32_t denoise_mode;
    uint32_t max_nalu_size;  // bytes; 0: no limit
    int32_t max_bitrate[kMaxEncodeStreams];
    KivStreamVids vids[kMaxEncodeStreams];
    uint8_t is_split_part;  // part of a larger set: output is labelled by stream_count and stream_index
    uint8_t reserved555;
    uint32_t codec_array[kMaxEncodeStreams];  // KivCodecType
    uint32_t uTier[kMaxEncodeStreams];
    uint32_t uProfile[kMaxEncodeStreams];
    uint32_t uLevel[kMaxEncodeStreams];
    int32_t nAV1Speed;
    uint8_t is_top_stream;  // the part that holds the largest stream of the complete set
    uint8_t reserved657[3];
};
static_assert(sizeof(KivEncodeParam) == 660);
static_assert(offsetof(KivEncodeParam, encode_width) == 64);
static_assert(offsetof(KivEncodeParam, rc_mode) == 304);
static_assert(offsetof(KivEncodeParam, max_bitrate) == 332);
static_assert(offsetof(KivEncodeParam, is_split_part) == 554);
static_assert(offsetof(KivEncodeParam, nAV1Speed) == 652);

// A size that is the same in portrait and landscape.
constexpr uint32_t KivPackResolution(uint32_t width, uint32_t height) {
    return width > height ? width << 16 | height : height << 16 | width;
}

}  // namespace torva
