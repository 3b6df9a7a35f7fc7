#pragma once

// The H.264 codec library, cobh264.dll. It is loaded at run time; its entry points are found by name.
//
// One object is used by one thread at a time. Every operation answers a CodecResult unless its comment says
// otherwise. Records are the library's formats: their layouts are fixed, and what is not named in a comment is
// carried without effect. A new parameter record is all zero.

#include <cstddef>
#include <cstdint>

enum CodecResult : int32_t {
    CODEC_OK = 0,
    CODEC_E_FAILED = 1,
    CODEC_E_INVALID = 2,  // a wrong argument, or an unknown option
    CODEC_E_NOT_OPEN = 3,
};

constexpr int32_t kCodecMaxSpatialLayers = 4;
constexpr int32_t kCodecMaxLayerGroups = 128;
constexpr uint32_t kCodecMaxRegions = 4;

// Gets the context, the line's level as one bit (1 to 32, 1 for failures) and the text.
using CodecTraceCallback = void (*)(void* context, uint32_t level_bit, const char* text);

// ---- Encoder ----

enum CodecRateControl : int32_t {
    CODEC_RC_OFF = -1,      // every layer has its fixed quantiser, layer_qp
    CODEC_RC_QUALITY = 0,   // follows the target, never skips pictures
    CODEC_RC_BITRATE = 1,   // as 3, with half the buffer
    CODEC_RC_SCREEN = 2,    // as 0, and bursts of a second are allowed
    CODEC_RC_REALTIME = 3,  // follows the target and skips pictures when the buffer overflows
};

enum CodecSliceMode : int32_t {
    CODEC_SLICE_SINGLE = 0,
    CODEC_SLICE_COUNT = 1,
    CODEC_SLICE_SIZE = 3,  // no unit above max_nalu_size
};

struct CodecLayerParam {
    int32_t width;
    int32_t height;
    float frame_rate;           // a layer below the picture rate leaves out its upper temporal layers
    int32_t min_qp;             // 0: none
    int32_t max_qp;             // 0: none
    int32_t spatial_bitrate;    // bit/s
    int32_t max_layer_bitrate;  // bit/s
    int32_t uiProfileIdc;       // 0: 66
    int32_t uiLevelIdc;         // the least; size, rate and temporal layers may need more
    int32_t layer_qp;
    int32_t reserved40;
    int32_t slice_mode;  // CodecSliceMode
    int32_t slice_count;
    uint8_t reserved52[140];
    uint32_t max_nalu_size;
    uint8_t reserved196[387];
    uint8_t preset583;
    uint32_t preset584;
    uint32_t reserved588;
};
static_assert(sizeof(CodecLayerParam) == 592);
static_assert(offsetof(CodecLayerParam, slice_mode) == 44);
static_assert(offsetof(CodecLayerParam, max_nalu_size) == 192);
static_assert(offsetof(CodecLayerParam, preset583) == 583);
static_assert(offsetof(CodecLayerParam, preset584) == 584);

struct CodecEncodeParam {
    int32_t iUsageType;  // 1: screen sharing
    int32_t width;       // of the pictures that will come
    int32_t height;
    int32_t target_bitrate;  // bit/s, all layers
    int32_t rc_mode;         // CodecRateControl
    float frame_rate;
    int32_t temporal_layer_num;                      // 1 to 4
    int32_t spatial_layer_num;                       // 0 to 4
    CodecLayerParam layers[kCodecMaxSpatialLayers];  // the smallest first
    uint8_t reserved2400[76];
    int32_t preset2476;
    uint32_t reserved2480;
    uint32_t uiIntraPeriod;  // pictures between IDR pictures; 0: none
    int32_t preset2488;
    int32_t preset2492;
    uint8_t svc_kind;  // parameter sets and SEI are meant for every spatial layer
    uint8_t preset2497;
    uint8_t immersive_switch;
    uint8_t bSimulcastAVC;
    int32_t padding;
    int32_t iEntropyCodingModeFlag;
    uint8_t reserved2508;
    uint8_t enable_frame_skip;
    uint8_t reserved2510[2];
    int32_t max_bitrate;     // bit/s, all layers
    int32_t overall_max_qp;  // 0: none
    int32_t overall_min_qp;  // 0: none
    uint32_t max_nalu_size;
    uint8_t enable_long_term_reference;
    uint8_t reserved2529[3];
    int32_t ltr_ref_num;
    uint32_t ltr_mark_period;
    uint16_t iMultipleThreadIdc;
    uint8_t reserved2542[2];
    int32_t preset2544;
    int32_t preset2548;
    int32_t preset2552;
    int32_t denoise_mode;
    uint8_t background_detection;
    uint8_t adaptive_quant;
    uint8_t enable_crop_pic;
    uint8_t scenechange_detection;
    uint8_t preset2564;
    uint8_t reserved2565[7];
    uint8_t m_bSetAdapFpsToCodec;
    uint8_t adaptive_resolution;
    uint8_t reserved2574[22];
    int32_t strategy3_switch;
    uint8_t sei_only;  // no pictures, only units of metadata
    uint8_t reserved2601[7];
    int32_t sei_capacity;
    uint8_t reserved2612[140];
};
static_assert(sizeof(CodecEncodeParam) == 2752);
static_assert(offsetof(CodecEncodeParam, layers) == 32);
static_assert(offsetof(CodecEncodeParam, preset2476) == 2476);
static_assert(offsetof(CodecEncodeParam, uiIntraPeriod) == 2484);
static_assert(offsetof(CodecEncodeParam, svc_kind) == 2496);
static_assert(offsetof(CodecEncodeParam, padding) == 2500);
static_assert(offsetof(CodecEncodeParam, enable_frame_skip) == 2509);
static_assert(offsetof(CodecEncodeParam, max_bitrate) == 2512);
static_assert(offsetof(CodecEncodeParam, ltr_ref_num) == 2532);
static_assert(offsetof(CodecEncodeParam, iMultipleThreadIdc) == 2540);
static_assert(offsetof(CodecEncodeParam, denoise_mode) == 2556);
static_assert(offsetof(CodecEncodeParam, preset2564) == 2564);
static_assert(offsetof(CodecEncodeParam, m_bSetAdapFpsToCodec) == 2572);
static_assert(offsetof(CodecEncodeParam, strategy3_switch) == 2596);
static_assert(offsetof(CodecEncodeParam, sei_only) == 2600);
static_assert(offsetof(CodecEncodeParam, sei_capacity) == 2608);

constexpr int32_t CODEC_FORMAT_I420 = 23;

struct CodecSourcePicture {
    int32_t format;  // CODEC_FORMAT_I420
    int32_t strides[4];
    const uint8_t* planes[4];
    int32_t width;
    int32_t height;
    int64_t time_stamp;  // milliseconds
};
static_assert(sizeof(CodecSourcePicture) == 72);
static_assert(offsetof(CodecSourcePicture, planes) == 24);
static_assert(offsetof(CodecSourcePicture, time_stamp) == 64);

enum CodecFrameType : int32_t {
    CODEC_FRAME_INVALID = 0,
    CODEC_FRAME_IDR = 1,
    CODEC_FRAME_I = 2,
    CODEC_FRAME_P = 3,
    CODEC_FRAME_SKIPPED = 4,
};

// Units of one layer, back to back, each behind a start code of four bytes that its length includes.
struct CodecLayerBSInfo {
    uint8_t temporal_id;
    uint8_t spatial_id;
    uint8_t quality_id;
    int32_t frame_type;  // CodecFrameType
    uint8_t layer_type;  // 1: coded picture data; 0: parameter sets and SEI
    int32_t sub_seq_id;  // 0: key picture; 3 + temporal id: the others
    int32_t nal_count;
    int32_t* nal_lengths;  // valid until the next EncodePicture
    uint8_t* bs_buf;       // valid until the next EncodePicture
};
static_assert(sizeof(CodecLayerBSInfo) == 40);
static_assert(offsetof(CodecLayerBSInfo, sub_seq_id) == 12);
static_assert(offsetof(CodecLayerBSInfo, nal_lengths) == 24);

struct CodecFrameBSInfo {
    int32_t layer_count;
    CodecLayerBSInfo layers[kCodecMaxLayerGroups];
    int32_t frame_type;  // CodecFrameType
    int32_t frame_size;  // bytes
    int64_t time_stamp;
};
static_assert(sizeof(CodecFrameBSInfo) == 5144);
static_assert(offsetof(CodecFrameBSInfo, layers) == 8);
static_assert(offsetof(CodecFrameBSInfo, frame_type) == 5128);

// Options are set and read through a pointer to the value named here. Records are copied during the call.
enum CodecEncoderOption : int32_t {
    ENCODER_OPTION_SVC_ENCODE_PARAM = 3,         // set: CodecEncodeParam, on an open encoder
    ENCODER_OPTION_DATA_DROPPED = 14,            // set: CodecDropNotice
    ENCODER_OPTION_LTR_RECOVERY_REQUEST = 15,    // set: 16 bytes as received (four big-endian words)
    ENCODER_OPTION_LTR_MARKING_FEEDBACK = 16,    // set: 12 bytes as received (three big-endian words)
    ENCODER_OPTION_TRACE_LEVEL = 25,             // set: int32_t, a mask of level bits
    ENCODER_OPTION_TRACE_CALLBACK = 26,          // set: CodecTraceCallback
    ENCODER_OPTION_EXTERNAL_TRACE_SINK = 27,     // set: the callback's context itself
    ENCODER_OPTION_STATISTICS = 28,              // get: CodecEncoderStatistics
    ENCODER_OPTION_REGIONS = 34,                 // set: CodecROIRecord
    ENCODER_OPTION_LAYER_STATISTICS = 35,        // get: CodecLayerStatistics
    ENCODER_OPTION_FRAME_RATE_SUGGESTIONS = 38,  // get: CodecFrameRateSuggestion[4]
    ENCODER_OPTION_IMMERSIVE_SWITCH = 39,        // set: uint32_t; 0: masks are left out
    ENCODER_OPTION_IMMERSIVE_RECORD = 40,        // set: CodecImmersiveRecord
    ENCODER_OPTION_RECT_INFO_UNIT = 41,          // get: CodecSeiUnit, what option 40 led to
    ENCODER_OPTION_META_INFO_UNIT = 42,          // get: CodecSeiUnit, what option 34 led to
    ENCODER_OPTION_VIEW_INFO = 43,               // set: accepted without effect
    ENCODER_OPTION_VIEW_INFO_UNIT = 44,          // get: CodecSeiUnit, always empty
};

// Packets of a picture were dropped on their way out.
struct CodecDropNotice {
    uint8_t delivery_flag;  // without effect
    uint32_t frame_idc;
    uint32_t drop_size;  // bytes; 0: none were
};
static_assert(sizeof(CodecDropNotice) == 12);

struct CodecRect {
    uint32_t left;
    uint32_t top;
    uint32_t width;
    uint32_t height;
};

// Two uses. With people_focus 0: these regions of the next picture get finer quantisers. With people_focus 1:
// the regions, in a picture of the given size, go out as metadata; the first is the group.
struct CodecROIRecord {
    uint32_t count;  // 0: none any more
    const CodecRect* rects;
    uint32_t tag;
    uint32_t width;
    uint32_t height;
    uint32_t people_focus;
};
static_assert(sizeof(CodecROIRecord) == 32);
static_assert(offsetof(CodecROIRecord, tag) == 16);

struct CodecImmersivePosition {
    int32_t layout;
    int32_t x;
    int32_t y;
    int32_t width;
    int32_t height;
    int32_t share_width;
    int32_t share_height;
};
static_assert(sizeof(CodecImmersivePosition) == 28);

struct CodecImmersiveMask {
    uint32_t type;
    uint32_t extra;
    const uint8_t* data;
    uint32_t length;
    uint32_t width;
    uint32_t height;
    uint32_t has_extra_values;
    uint32_t extra_values[4];
};
static_assert(sizeof(CodecImmersiveMask) == 48);
static_assert(offsetof(CodecImmersiveMask, length) == 16);

// Where the camera picture lies on the shared screen, and its cut-out.
struct CodecImmersiveRecord {
    uint32_t kind;  // 16 ends, 17 position, 18 mask, 19 both
    const CodecImmersivePosition* position;
    const CodecImmersiveMask* mask;
};
static_assert(sizeof(CodecImmersiveRecord) == 24);

// One SEI unit behind its start code. It is handed out once and stays valid until the next call.
struct CodecSeiUnit {
    const uint8_t* data;
    uint32_t size;  // 0: nothing new
};
static_assert(sizeof(CodecSeiUnit) == 16);

struct CodecEncoderStatistics {
    uint8_t reserved0[8];
    float average_encode_ms;
    float peak_encode_ms;
    uint8_t reserved16[12];
    uint32_t average_frame_qp;
    uint32_t encode_start_ms;
    uint32_t encode_end_ms;
    uint8_t reserved40[76];
    uint32_t word116;  // 0
    uint32_t word120;  // 0
    uint8_t reserved124[36];
    uint32_t coded_pictures;
    uint32_t reserved164;
    uint32_t skipped_pictures;
    uint8_t reserved172[180];
};
static_assert(sizeof(CodecEncoderStatistics) == 352);
static_assert(offsetof(CodecEncoderStatistics, average_encode_ms) == 8);
static_assert(offsetof(CodecEncoderStatistics, average_frame_qp) == 28);
static_assert(offsetof(CodecEncoderStatistics, word116) == 116);
static_assert(offsetof(CodecEncoderStatistics, coded_pictures) == 160);
static_assert(offsetof(CodecEncoderStatistics, skipped_pictures) == 168);

struct CodecLayerStatistics {
    uint32_t spatial_id;  // written by the caller
    uint8_t reserved4[128];
    uint32_t idr_count;
    uint32_t scene_change_idr_count;
    uint32_t param_change_idr_count;
    uint32_t periodic_idr_count;
    uint32_t requested_idr_count;
    uint32_t recovery_count;  // recoveries without a key picture
    uint32_t word156;         // 0
    uint32_t layer_change_idr_count;
    uint8_t reserved164[196];
};
static_assert(sizeof(CodecLayerStatistics) == 360);
static_assert(offsetof(CodecLayerStatistics, idr_count) == 132);
static_assert(offsetof(CodecLayerStatistics, layer_change_idr_count) == 160);

// One for each spatial layer.
struct CodecFrameRateSuggestion {
    uint32_t valid;
    int32_t frame_rate;
    uint32_t reserved8;
    uint8_t measurements[40];
};
static_assert(sizeof(CodecFrameRateSuggestion) == 52);

class CodecEncoder {
public:
    virtual int32_t Open(const CodecEncodeParam* param) = 0;
    virtual int32_t Close() = 0;
    virtual int32_t EncodePicture(const CodecSourcePicture* picture, CodecFrameBSInfo* output) = 0;
    // The next picture of one spatial layer, or of all (-1), is an IDR picture.
    virtual int32_t ForceIntraPicture(int32_t idr, int32_t spatial_layer) = 0;
    virtual int32_t SetParam(int32_t option, const void* value) = 0;
    virtual int32_t GetParam(int32_t option, void* value) = 0;

protected:
    ~CodecEncoder() = default;
};

// ---- Decoder ----

struct CodecDecoderOpenRecord {
    const char* reconstruction_file;  // null
    uint32_t cpu_load;                // 0
    uint8_t target_layer;             // 255: the highest
    uint32_t error_concealment;       // 7: decoding; 0: parsing
    uint8_t parse_only;
    uint32_t video_property_size;  // 8
    uint32_t stream_kind;          // 0 or 1, the codec type
};
static_assert(sizeof(CodecDecoderOpenRecord) == 32);
static_assert(offsetof(CodecDecoderOpenRecord, error_concealment) == 16);
static_assert(offsetof(CodecDecoderOpenRecord, stream_kind) == 28);

// What a decoding call answers; 0: no error.
enum CodecDecodeState : int32_t {
    CODEC_STATE_FRAME_PENDING = 0x01,
    CODEC_STATE_REFERENCE_LOST = 0x02,  // damage that lasts until a key picture or a recovery
    CODEC_STATE_BITSTREAM_ERROR = 0x04,
    CODEC_STATE_NO_PARAMETER_SETS = 0x10,
    CODEC_STATE_PASSING_DAMAGE = 0x20,  // the next picture of the base layer is intact again
    CODEC_STATE_DATA_NOT_SUPPORTED = 0x40,
};

struct CodecPictureInfo {
    int32_t status;             // 1: this call gave a picture
    uint64_t input_time_stamp;  // written by the caller
    uint64_t output_time_stamp;
    int32_t width;
    int32_t height;
    int32_t format;  // CODEC_FORMAT_I420
    int32_t luma_stride;
    int32_t chroma_stride;
};
static_assert(sizeof(CodecPictureInfo) == 48);
static_assert(offsetof(CodecPictureInfo, width) == 24);
static_assert(offsetof(CodecPictureInfo, luma_stride) == 36);

struct CodecParseInfo {
    int32_t nal_count;
    const int32_t* nal_lengths;  // start codes included; valid until the next call, as the units
    const uint8_t* nal_units;
    int32_t iSpsWidthInPixel;
    int32_t iSpsHeightInPixel;
    uint64_t input_time_stamp;  // written by the caller
    uint64_t output_time_stamp;
};
static_assert(sizeof(CodecParseInfo) == 48);
static_assert(offsetof(CodecParseInfo, nal_units) == 16);
static_assert(offsetof(CodecParseInfo, input_time_stamp) == 32);

enum CodecDecoderOption : int32_t {
    DECODER_OPTION_LOSS_STATE = 3,        // get: CodecLossState of the last picture
    DECODER_OPTION_FRAME_NUM = 4,         // get: int32_t of the last intact picture; -1: none. Set: no effect
    DECODER_OPTION_IDR_PIC_ID = 5,        // get: uint32_t
    DECODER_OPTION_LTR_MARKING_FLAG = 6,  // get: uint32_t; 1: the last picture is a long-term reference
    DECODER_OPTION_LTR_MARKED_FRAME_NUM = 7,       // get: int32_t
    DECODER_OPTION_ERROR_CON_IDC = 8,              // set: uint32_t; 0: damaged pictures are kept back
    DECODER_OPTION_TRACE_LEVEL = 9,                // set: int32_t, a mask of level bits
    DECODER_OPTION_TRACE_CALLBACK = 10,            // set: CodecTraceCallback
    DECODER_OPTION_EXTERNAL_TRACE_THIS_SINK = 11,  // set: the callback's context itself
    DECODER_OPTION_STATISTICS = 12,                // get: CodecDecoderStatistics
    DECODER_OPTION_PICTURE_EXTENSION = 13,         // get: CodecPictureExtension of the last picture
    DECODER_OPTION_PROFILE = 14,                   // get: uint32_t, profile << 8 | level of the last picture
    DECODER_OPTION_KEY_PICTURE_LOST = 17,          // get: int32_t; 1: only a key picture or a recovery helps
    DECODER_OPTION_SHARP_INFO_CALLBACK = 18,       // set: CodecContentCallback
    DECODER_OPTION_SIDE_DATA = 19,                 // get: uint64_t, always 0
    DECODER_OPTION_PARSER_FIRST = 20,              // set: uint32_t, 20 to 22, no effect
    DECODER_OPTION_PARSER_LAST = 22,
    DECODER_OPTION_VIDEO_SIGNAL = 24,  // get: CodecVideoSignal
};

enum CodecLossState : int32_t {
    CODEC_LOSS_BASE = 0,       // the picture belongs to the base layer
    CODEC_LOSS_BELOW = 1,      // it belongs to an upper temporal layer, above a damaged base picture
    CODEC_LOSS_CONTAINED = 2,  // it belongs to an upper temporal layer, above an intact base picture
};

// The function is called while a picture with a content value is decoded; null: no more calls.
struct CodecContentCallback {
    void (*function)(void* context, uint32_t content_type);  // below 50: motion
    void* context;
};
static_assert(sizeof(CodecContentCallback) == 16);

struct CodecDecoderStatistics {
    uint32_t width;
    uint32_t height;
    uint32_t reserved8[2];
    uint32_t decoded_pictures;
    uint32_t damaged_pictures;
    uint32_t key_pictures;
    uint32_t average_decode_us;
    uint32_t reserved32[6];
    int32_t luma_qp;
    uint32_t reserved60[11];
};
static_assert(sizeof(CodecDecoderStatistics) == 104);
static_assert(offsetof(CodecDecoderStatistics, decoded_pictures) == 16);
static_assert(offsetof(CodecDecoderStatistics, average_decode_us) == 28);
static_assert(offsetof(CodecDecoderStatistics, luma_qp) == 56);

struct CodecPictureExtension {
    uint32_t frame_num;
    uint32_t idr_pic_id;
    uint8_t key_picture;
};
static_assert(sizeof(CodecPictureExtension) == 12);

struct CodecVideoSignal {
    uint8_t present;
    uint32_t video_format;
    uint8_t full_range;
    uint8_t colour_description_present;
    uint32_t colour_primaries;
    uint32_t transfer_characteristics;
    uint32_t matrix_coefficients;
};
static_assert(sizeof(CodecVideoSignal) == 24);
static_assert(offsetof(CodecVideoSignal, full_range) == 8);
static_assert(offsetof(CodecVideoSignal, colour_primaries) == 12);

// A decoder takes a whole access unit, or parameter sets and SEI alone, at a time. The caller repeats each call
// with no data (null, 0): the first call answers 0 and gives nothing, the second has the result. Pictures and
// units stay valid until the next call with data.
class CodecDecoder {
public:
    virtual int32_t Open(const CodecDecoderOpenRecord* record) = 0;
    virtual int32_t Close() = 0;
    // CodecDecodeState bits.
    virtual int32_t DecodeFrame2(const uint8_t* data, int32_t length, uint8_t* planes[3],
                                 CodecPictureInfo* info) = 0;
    // CodecDecodeState bits.
    virtual int32_t DecodeParser(const uint8_t* data, int32_t length, CodecParseInfo* info) = 0;
    virtual int32_t SetParam(int32_t option, const void* value) = 0;
    virtual int32_t GetParam(int32_t option, void* value) = 0;
    // 1: the object destroys itself.
    virtual void Dispose(int32_t destroy) = 0;

protected:
    ~CodecDecoder() = default;
};

// ---- Entry points ----

using BrovCreateSVCEncoderProc = int32_t (*)(CodecEncoder** encoder);
using BrovDestroySVCEncoderProc = void (*)(CodecEncoder* encoder);  // also one that was never opened or closed
using BrovCreateDecoderProc = int32_t (*)(CodecDecoder** decoder);
using BrovDestroyDecoderProc = void (*)(CodecDecoder* decoder);
