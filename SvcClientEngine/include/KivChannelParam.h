#pragma once

#include <cstdint>

namespace torva {

// What hosts set and ask by SetParams and GetParams of the media channels: a 32-bit value, a record, or both. A
// flag is a value, and any but 0 means on. "Get": can only be asked for. "Encoder": before StartSend the answer
// is ZEL_E_FAIL, and the value is kept all the same.
enum KivChannelParam : uint32_t {
    // Send and receive channels
    KIV_P2P_PARAM = 0,      // flag: a call of two
    KIV_ZEL_IDENTITY = 54,  // record: uint64_t, as ZELIdentity::SetIdentity takes it

    // Send channels
    KIV_VIDEO_MEETING_QUALITY = 3,  // record: uint32_t quality, uint8_t frame rate (8 bytes)
    KIV_PERIAD_INTRA_CODING = 6,    // flag; when on, also a record: uint32_t interval of the key frames
    // Record: KivSourceInfo. Hosts tell a new size before its first picture.
    KIV_SOURCE_INFO = 7,
    KIV_EXTERNAL_CODEC_TYPE = 15,           // KivRtpCodec of the stack; with AV1 nothing is dumped
    KIV_ENTROPY_MODE = 16,                  // encoder; flag
    KIV_MAX_PAYLOAD_SIZE = 19,              // bytes
    KIV_MAX_ENCODER_CAPABILITY = 20,        // record: KivVideoEncCapability
    KIV_VIDEO_CONTENT_DETECT_RESULT = 21,   // get, record
    KIV_SUBSCRIBE_MULTI_STREAM = 22,        // record: KivSubscribedStreams, which learns what was accepted
    KIV_VIDEO_ENCODE_PARAM = 23,            // get, record: KivEncodeParam
    KIV_VIDEO_ENCODE_SIMULCAST_AVC = 27,    // encoder; 0 (!): H.264 codes streams, else layers of one
    KIV_SOURCE_LANDSCAPE_FOR_LEGACY = 29,   // record: uint8_t
    KIV_HARDWARE_ACCELERATOR = 30,          // flag; tells whether a hardware encoder is at work
    KIV_ROTATION_IN_TIMESTAMP = 31,         // flag: the two low bits of time stamps are quarter turns
    KIV_DISABLE_90P = 32,                   // flag
    KIV_SCREEN_CONTENT_STRATEGY = 33,       // encoder; as ENCODER_CONFIG_AS_STRATEGY
    KIV_ENABLE_1080P = 34,                  // flag
    KIV_SUSPEND_INPUT = 35,                 // flag: drop all pictures
    KIV_VIDEO_CONTENT_DETECT = 36,          // flag: find out whether a shared screen shows text or a film
    KIV_VIDEO_DYNAMIC_PERF = 37,            // 0 to 7: what the machine can do now
    KIV_VIDEO_TEMPORAL_LAYER_NUM = 38,      // encoder; record: uint32_t
    KIV_VIDEO_ENCODER_MULTI_THREAD = 39,    // encoder; record: uint16_t threads
    KIV_VIDEO_AV1_ENCODER_SPEED = 40,       // encoder; record: int32_t; -1: the encoder chooses
    KIV_VIDEO_DPC_ENCODER_CAPABILITY = 41,  // record: KivVideoEncCapability, what the machine can encode
    KIV_VIDEO_STRATEGY = 48,                // record: KivVideoStrategy
    KIV_VIDEO_ADAPTIVE_FPS = 50,            // flag
    KIV_VIDEO_ENABLE_AV1 = 51,              // flag
    KIV_SPC_DISABLE_AV1_SHARE = 52,         // flag
    KIV_DISABLE_DENOISE = 53,               // flag
    KIV_HIGH_FIDELITY_HFPS = 55,            // flag
    KIV_VIDEO_CONTENT_DETECT_BY_AI = 56,    // flag
    KIV_VIDEO_ENABLE_4KP = 57,              // flag
    KIV_DPC_DISABLE_AV1 = 64,               // flag
    KIV_SCENE_CHANGE_TYPE = 66,             // record: uint32_t
    KIV_ENABLE_LANCZOS_TUNE = 71,           // flag: scale down by the Lanczos filter
    KIV_CONTENT_ROI_DETECT_BY_AI = 73,      // flag
    KIV_ENABLE_ENCODE_BUFFER = 80,          // flag: up to five pictures wait for the encoder, not just one
    KIV_SOURCE_DOWN_SAMPLE_MIN_HEIGHT = 0x10001,  // record: uint32_t
    KIV_SOURCE_DOWN_SAMPLE_MAX_HEIGHT = 0x10002,  // record: uint32_t
    // Record: uint32_t width << 16 | height of the delivered pictures, if the capturer makes them smaller than
    // the surface that KIV_SOURCE_INFO tells.
    KIV_SOURCE_CAPTURER_SOURCE_INFO = 0x10003,
    KIV_SCREEN_SET_SOURCE_TYPE = 0x10005,                // record: KivVideoSourceType
    KIV_SOURCE_DOWN_SAMPLE_MAX_FS = 0x10007,             // record: uint32_t macroblocks
    KIV_CHANGE_SHARING_RESOLUTION_FOR_UPLINK = 0x10008,  // flag
    KIV_CHANGE_SHARING_CONTENT_TYPE = 0x10009,           // 1: text, 2: a film; a running detection overrules it
    KIV_SET_IMMERSIVE_OVERLAP_POS = 0x10010,      // record: KivOverlapPosition and one more word (28 bytes)
    KIV_SHARE_SPC_FPS_INFO = 0x10011,             // record: KivEncodeRuleList
    KIV_MAX_SHARE_SPC_FPS = 0x10012,              // get, record: uint32_t
    KIV_SET_IMMERSIVE_ENABLE_SEI = 0x10014,       // flag
    KIV_VIDEO_ENABLE_AV1_RGB_ENCODING = 0x10015,  // flag
    // Flag: detect the content. With a record (uint32_t) only if that is the content type told last.
    KIV_VIDEO_CONTENT_DETECT_FROM_SHARE_ENGINE = 0x10016,
    KIV_NEW_SHARE_DPC_STATUS_INFO = 0x10017,  // record: uint32_t, which comes back to the notify sink
    KIV_SET_MAX_RESOLUTION = 0x10018,         // record: uint32_t width << 16 | height; 0: no limit
    // 1: text, 2: a film, whatever is detected; 0: as detected
    KIV_CHANGE_SHARING_CONTENT_TYPE_PREFERRED = 0x10019,

    // Receive channels
    KIV_RENDER_BLOCK_TIMEOUT = 9,        // ms without a picture after which the stream counts as blocked
    KIV_RESET_RENDER_BLOCK_STATUS = 10,  // the value is not read
    KIV_DECODER_CODEC_OPTION = 11,       // for the H.264 library
    KIV_IS_APPLICATION_SHARING = 14,     // flag: the stream is a shared screen
    KIV_ERROR_CONCEALMENT = 17,          // flag
    KIV_LISTEN_CHANNEL_STATISTICS = 18,  // get, record; value 1: also what happened since the last time
    KIV_LAST_DECODED_TIME_STAMP = 28,    // get: of the last picture without errors
    KIV_ENABLE_RECEIVER_SIDE_SUPER_RESOLUTION = 49,  // flag
    KIV_ENABLE_FLICKER_DETECTION = 70,               // flag
    KIV_ENABLE_SUPERRES_1PT5 = 72,                   // flag: enlarge by 1.5, too
    KIV_SHARING_DECODE_TYPE_SEI = 0x10006,  // flag: hear from the stream whether it shows text or a film
};

}  // namespace torva
