#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

class IDataDropNotifySink;

enum KivFrameType : uint32_t {
    KIV_FRAME_IDR = 1,
    KIV_FRAME_I = 2,
    KIV_FRAME_P = 3,
};

// One group of units of one layer of one picture, as an encoder hands it to its data sink. The units lie back
// to back in one buffer, which is valid during the call only. Hosts implement the sink too, so the layout is
// fixed.
struct KivEncodedOutput {
    uint32_t layer_tag;  // 63: parameter sets or SEI that every spatial layer needs
    uint32_t mode_idx;
    uint32_t stream_count;
    uint32_t stream_index;
    uint32_t width;
    uint32_t height;
    uint32_t resolution_idx;
    uint8_t spare_flag;
    uint8_t hardware_encoded;
    uint32_t source_type;
    uint32_t codec_type;
    uint32_t time_stamp;  // milliseconds; the same in all records of a picture
    const uint8_t* bs_buf;
    const uint32_t* nal_lengths;  // start codes included
    int32_t nal_count;
    uint32_t frame_idc;
    uint32_t frame_type;  // KivFrameType
    uint32_t nTotalLen;
    uint32_t nal_ref_idc;
    uint32_t spatial_id;
    uint32_t temporal_id;
    uint32_t max_temporal_id;
    uint32_t max_spatial_id;
    IDataDropNotifySink* data_drop_sink;  // valid until the encoder's Uninit
    uint32_t start_code_len;
    uint32_t priority;  // 0 (most important) to 15
    uint32_t lowest_priority;
    int32_t fec_level;  // -1: none
    uint8_t vcl;        // the units carry coded picture data; the last one ends the picture
    uint8_t vid_count;
    uint8_t vids[32];
    uint32_t word164;
    uint32_t codec_word168;
    uint32_t codec_word172;
    uint32_t suggested_fps;
    uint32_t suggested_word180;
    uint16_t frame_num;
    uint16_t frame_counter2;
    uint8_t av1_key_picture;
    uint32_t tu_last;  // AV1: the last record of a temporal unit
    uint32_t layer_word196;
    uint32_t scene_change_idr_count;
    uint32_t param_change_idr_count;
    uint32_t periodic_idr_count;
    uint32_t layer_word212;
    uint32_t layer_word216;
    uint32_t layer_word220;
    uint32_t layer_change_idr_count;
    uint32_t codec_word228;
    uint32_t codec_word232;
    uint32_t average_frame_qp;
    uint32_t roi_count;
    uint32_t roi_area_percent;
    uint32_t encode_end;
    uint32_t encode_start;
    uint32_t avg_encode_ms;
    uint32_t peak_encode_ms;
    uint32_t av1_speed_setting;
    char encoder_text[16];
    char encoder_note[64];
};
static_assert(sizeof(KivEncodedOutput) == 352);
static_assert(offsetof(KivEncodedOutput, time_stamp) == 40);
static_assert(offsetof(KivEncodedOutput, bs_buf) == 48);
static_assert(offsetof(KivEncodedOutput, data_drop_sink) == 104);
static_assert(offsetof(KivEncodedOutput, vcl) == 128);
static_assert(offsetof(KivEncodedOutput, word164) == 164);
static_assert(offsetof(KivEncodedOutput, frame_num) == 184);
static_assert(offsetof(KivEncodedOutput, layer_word196) == 196);
static_assert(offsetof(KivEncodedOutput, encoder_text) == 268);

// What the encoder's owner learns of each record that went to the data sink.
struct KivOutputBytesInfo {
    uint32_t time_stamp;
    uint32_t width;
    uint32_t height;
    uint32_t nTotalLen;  // 0: the record's byte counts don't count
    uint32_t stream_index;
    uint32_t stream_count;
    uint32_t frame_type;
    uint8_t vcl;
    uint32_t word32;
    uint32_t temporal_id;
    uint32_t average_frame_qp;
    uint32_t codec_word44;
    uint32_t codec_word48;
    uint32_t unused52[4];
    uint32_t scene_change_idr_count;
    uint32_t param_change_idr_count;
    uint32_t unused76;
    uint32_t periodic_idr_count;
    uint32_t unused84;
    uint32_t layer_change_idr_count;
    uint32_t unused92;
    uint32_t suggested_fps;
    uint32_t suggested_word100;
    uint32_t codec_word104;
    uint32_t codec_word108;
    uint32_t roi_count;
    uint32_t roi_area_percent;
    uint32_t encode_start;
    uint32_t encode_end;
    uint32_t avg_encode_ms;
    uint32_t peak_encode_ms;
    uint8_t hardware_encoded;
    uint32_t codec_type;
    uint32_t av1_speed_setting;
    char encoder_text[16];
    char encoder_note[64];
};
static_assert(sizeof(KivOutputBytesInfo) == 228);
static_assert(offsetof(KivOutputBytesInfo, word32) == 32);
static_assert(offsetof(KivOutputBytesInfo, scene_change_idr_count) == 68);
static_assert(offsetof(KivOutputBytesInfo, suggested_fps) == 96);
static_assert(offsetof(KivOutputBytesInfo, hardware_encoded) == 136);
static_assert(offsetof(KivOutputBytesInfo, encoder_note) == 164);

// An in-band metadata unit; the bytes belong to the sink and stay valid until its next call.
struct KivMetadataUnit {
    const uint8_t* data;
    uint32_t length;  // 0: nothing to send
    uint32_t start_code_len;
};
static_assert(sizeof(KivMetadataUnit) == 16);

// What the codec measured of each spatial layer; encode control reads it.
struct KivEncoderStatistics {
    struct Layer {
        uint8_t measurements[40];
    };
    uint8_t owner[96];
    Layer layers[6];
};
static_assert(sizeof(KivEncoderStatistics) == 336);

}  // namespace torva
