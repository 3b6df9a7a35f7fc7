#pragma once

// The AV1 encoder library, libqorenc.dll. It is loaded at run time; its functions are found by name.
//
// The work on a picture is a number of jobs: the library announces them, av1_encoder_run does one, on any
// thread. Records are the library's formats: their layouts are fixed, and what is not named in a comment is
// carried without effect.

#include <cstdarg>
#include <cstddef>
#include <cstdint>

struct AV1Encoder;

// ---- Pictures ----

enum AV1PictureFormat : uint32_t {  // bits 2 and 3: chroma has half the width, half the height
    AV1_FORMAT_I420 = 0x10000C,
    AV1_FORMAT_RGB_PLANAR = 0x130000,  // red, green, blue
};

struct AV1Picture {
    uint8_t* planes[3];  // the first visible pixel
    uint32_t width;
    uint32_t height;
    uint32_t luma_stride;
    uint32_t chroma_stride;
    uint32_t border_a;  // as the library asked for them
    uint32_t border_b;
    uint32_t reserved48[2];
    uint32_t format;  // AV1PictureFormat
    uint32_t reserved60[17];
    void* owner;  // of the pixels; for who made the record
};
static_assert(sizeof(AV1Picture) == 136 && offsetof(AV1Picture, luma_stride) == 32 &&
              offsetof(AV1Picture, format) == 56 && offsetof(AV1Picture, owner) == 128);

// ---- What the library hands out ----

enum AV1FrameType : uint32_t {
    AV1_FRAME_KEY = 0,
    AV1_FRAME_INTER = 1,
};

struct AV1Unit {  // one OBU
    uint32_t size;
    uint32_t reserved4;
    const uint8_t* data;
    uint64_t reserved16;
};
static_assert(sizeof(AV1Unit) == 24);

struct AV1BitstreamInfo {
    uint32_t frame_type;  // AV1FrameType
    uint32_t reserved4;
    uint64_t time_stamp;  // of the picture's parameter block
    uint16_t frame_num;   // since the last key frame
    uint8_t reserved18[6];
    uint16_t second_counter;
    uint8_t reserved26[34];
    uint32_t tu_last;  // the last of the picture's temporal unit
    uint32_t reserved64;
    uint32_t picture_kind;
    uint32_t reserved72[30];
    uint32_t temporal_id;
    int32_t unit_count;
    uint32_t reserved200[2];

    const AV1Unit* GetUnits() const { return reinterpret_cast<const AV1Unit*>(this + 1); }  // lie behind it
};
static_assert(sizeof(AV1BitstreamInfo) == 208 && offsetof(AV1BitstreamInfo, second_counter) == 24 &&
              offsetof(AV1BitstreamInfo, tu_last) == 60 && offsetof(AV1BitstreamInfo, picture_kind) == 68 &&
              offsetof(AV1BitstreamInfo, temporal_id) == 192);

struct AV1FrameInfo {
    const AV1Picture* picture;
    uint32_t frame_type;  // AV1FrameType
    uint32_t reserved12[11];
    uint32_t qp;
    uint32_t reserved60[2];
    uint32_t skipped;  // the picture was not coded
    uint32_t reserved72[2];
    uint64_t time_stamp;
};
static_assert(sizeof(AV1FrameInfo) == 88 && offsetof(AV1FrameInfo, qp) == 56 &&
              offsetof(AV1FrameInfo, skipped) == 68 && offsetof(AV1FrameInfo, time_stamp) == 80);

struct AV1StatsRecord {
    uint32_t reserved0[2];
    uint32_t word8;
    uint32_t reserved12;
    uint32_t word16;
    uint32_t reserved20;
    uint32_t word24;
    uint32_t reserved28[5];
    uint64_t picture_count;
    uint64_t reserved56[4];
    uint64_t total_us;      // for all pictures
    uint64_t layer_us[99];  // for the spatial layer's newest picture
    uint32_t average_qp;
    uint32_t reserved892[63];
};
static_assert(sizeof(AV1StatsRecord) == 1144 && offsetof(AV1StatsRecord, picture_count) == 48 &&
              offsetof(AV1StatsRecord, total_us) == 88 && offsetof(AV1StatsRecord, layer_us) == 96 &&
              offsetof(AV1StatsRecord, average_qp) == 888);

// ---- Callbacks; the context comes first ----

using AV1MallocProc = void*(void* context, size_t size);
using AV1FreeProc = void(void* context, void* memory);
// For pictures of the library's own. Null: none.
using AV1AllocPictureProc = AV1Picture*(void* context, uint32_t width, uint32_t height, uint32_t border_a,
                                        uint32_t border_b, uint32_t format);
// Also gives back the picture that was to be coded, once its last job has read it.
using AV1FreePictureProc = void(void* context, AV1Picture* picture);
using AV1LogProc = void(void* context, char* text, const char* format, va_list arguments);  // 1024 bytes
// So many jobs wait now. Never called inside the functions that make or end an encoder.
using AV1JobProc = void(void* context, uint32_t count);

// The library keeps the values, not the block.
struct AV1CallbackBlock {
    AV1MallocProc* malloc;
    AV1FreeProc* free;
    AV1AllocPictureProc* alloc_picture;
    AV1FreePictureProc* free_picture;
    void* memory_context;  // of these four
    uint32_t log_mask;
    uint32_t reserved44;
    AV1LogProc* log;
    uint64_t reserved56[2];
    AV1JobProc* jobs;
    void* job_context;
};
static_assert(sizeof(AV1CallbackBlock) == 88 && offsetof(AV1CallbackBlock, log) == 48 &&
              offsetof(AV1CallbackBlock, jobs) == 72);

// Called one at a time, before the picture's last job ends.
using AV1OutputFrameProc = void(void* context, const AV1FrameInfo* info);
using AV1OutputBitstreamProc = void(void* context, const AV1BitstreamInfo* info);
using AV1ClockProc = uint64_t(void* context);  // microseconds

// ---- How to code a picture ----

constexpr uint32_t kAV1MaxTemporalLayers = 11;

struct AV1ParamBlock {
    uint32_t width;  // the largest that may come; what is coded has the picture's own size
    uint32_t height;
    uint32_t key_frame;  // wanted
    uint32_t profile;    // 1 for RGB
    uint32_t level;
    uint32_t tier;
    AV1Picture* picture;
    uint32_t reserved32[2];
    uint64_t time_stamp;  // 90000 a second
    uint32_t reserved48;
    uint32_t tile_rows;
    uint32_t tile_cols;
    uint32_t reserved60[2];
    uint32_t preset68;
    uint32_t preset72;
    uint32_t content_detection_level;
    uint32_t reserved80;
    uint32_t preset84;
    uint32_t value_a;  // by source type and bit rate
    uint32_t value_b;
    uint32_t value_c;
    uint32_t reserved100[3];
    uint32_t target_bitrate[kAV1MaxTemporalLayers];  // bit/s of each temporal layer
    uint32_t num_tl;
    uint32_t num_sl;
    uint32_t speed_setting;
    uint32_t content_setting;  // 1: a screen
    float preset172;
    uint32_t reserved176[3];
    uint32_t preset188;
    uint32_t rgb_input;
    uint32_t reserved196[7];
    AV1OutputFrameProc* output_frame;
    AV1OutputBitstreamProc* output_bitstream;
    AV1ClockProc* clock;
    void* output_context;  // of these three
    uint8_t reserved256[8];
};
static_assert(sizeof(AV1ParamBlock) == 264 && offsetof(AV1ParamBlock, picture) == 24 &&
              offsetof(AV1ParamBlock, time_stamp) == 40 && offsetof(AV1ParamBlock, tile_rows) == 52 &&
              offsetof(AV1ParamBlock, preset84) == 84 && offsetof(AV1ParamBlock, target_bitrate) == 112 &&
              offsetof(AV1ParamBlock, num_tl) == 156 && offsetof(AV1ParamBlock, preset188) == 188 &&
              offsetof(AV1ParamBlock, rgb_input) == 192 && offsetof(AV1ParamBlock, output_frame) == 224);

// ---- Functions, by name. 0 is success ----

constexpr int32_t AV1_RUN_AGAIN = 1;  // av1_encoder_run: the same job goes on

extern "C" {

int32_t av1_init_lib(char* text);  // 16 bytes that tell the version, or null
int32_t av1_encoder_make_default_encode_params(AV1ParamBlock* params);
AV1Encoder* av1_encoder_create(const AV1CallbackBlock* callbacks, void* reserved);
// Takes the picture over, unless it fails.
int32_t av1_encoder_encode(AV1Encoder* encoder, const AV1ParamBlock* params);
// After a failure the picture is lost and the next one a key frame.
int32_t av1_encoder_run(AV1Encoder* encoder);
void av1_encoder_destroy(AV1Encoder* encoder);  // no callback comes afterwards
const AV1StatsRecord* av1_encoder_get_stats(AV1Encoder* encoder);
// Goes into the next picture that is coded as a metadata OBU of the type, in place of one that still waits and
// has the same type and identifier (the first 16 bytes of longer data). The data is copied.
int32_t av1_encoder_add_private_metadata(AV1Encoder* encoder, uint32_t flag, uint32_t type, const void* data,
                                         uint64_t length);
int32_t av1_encoder_test_make_default_control_params(void* params);

}  // extern "C"
