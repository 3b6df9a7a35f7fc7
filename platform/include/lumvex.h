#pragma once

// The video-processing library: one instance holds any number of methods, each initialised, fed and steered by
// its number. Calls on one instance may come from several threads.

#include <cstddef>
#include <cstdint>

#include "windows.h"

enum VP_EResult : int32_t {
    VP_RET_SUCCESS = 0,
    VP_RET_FAILED = -1,
    VP_RET_INVALID_PARAM = -2,
    VP_RET_OUT_OF_MEMORY = -3,
    VP_RET_NOT_SUPPORTED = -4,
    VP_RET_NOT_INITIALIZED = -5,
    VP_RET_INVALID_FORMAT = -8,
    VP_RET_NEED_ALIGN_MEM = -9,
    VP_RET_NEED_SAFE_MARGIN = -10,
};

enum VPMethod : uint32_t {
    VP_METHOD_INSTANCE = 0,  // options only
    VP_METHOD_COLORSPACE = 1,
    VP_METHOD_DENOISE = 2,
    VP_METHOD_BOOST = 3,
    VP_METHOD_SCENE_CHANGE = 6,
    VP_METHOD_SCALE = 7,
    VP_METHOD_CONTENT_DETECTION = 8,
    VP_METHOD_SUPER_RESOLUTION = 19,
    VP_METHOD_ADJUST = 22,
    VP_METHOD_MEDIA_READER = 27,
    VP_METHOD_FLICKER_V1 = 31,
    VP_METHOD_FLICKER_V2 = 32,
};

enum VPOption : uint32_t {
    VP_OPTION_DENOISE_MODE = 1,            // int32_t: VPDenoiseMode
    VP_OPTION_DENOISE_RESET = 4,           // null
    VP_OPTION_DENOISE_NOISE_LEVEL = 5,     // read, int32_t
    VP_OPTION_BOOST_RESET = 20,            // null
    VP_OPTION_CONTENT_CALLBACK = 40,       // VPContentSink
    VP_OPTION_CONTENT_DETECT_MOTION = 41,  // bool
    VP_OPTION_CONTENT_STARTED = 42,        // bool
    VP_OPTION_TRACE_CALLBACK = 43,         // VPTraceCallback, by its address
    VP_OPTION_TRACE_LEVEL = 44,            // int32_t: -1 (off) to 4
    VP_OPTION_ADJUST_BRIGHTNESS = 46,      // uint32_t, 50 is neutral; so are the next two
    VP_OPTION_ADJUST_CONTRAST = 47,
    VP_OPTION_ADJUST_SATURATION = 48,
    VP_OPTION_TRACE_CONTEXT = 49,       // the context itself in place of a value's address
    VP_OPTION_PROCESS_TIME = 54,        // read, double: microseconds of the method's last Process
    VP_OPTION_SCENE_CHANGE_CLASS = 56,  // read, int32_t: 0 static to 3 large
    VP_OPTION_SCALE_KEEP_MEMORY = 61,   // uint32_t; has no effect here, like the next one
    VP_OPTION_MEDIA_POSITION = 63,      // uint32_t, milliseconds
    VP_OPTION_FLICKER_VERDICT = 65,     // read, uint8_t: 1 flickering
    VP_OPTION_FLICKER_PARAMETERS = 83,  // the method's configuration
    VP_OPTION_SCALE_LANCZOS = 86,       // uint8_t
};

using VPTraceCallback = void (*)(void* context, uint32_t level, const char* text);

// Told with each picture. Result 1: text, any other: motion.
struct VPContentSink {
    void (*callback)(void* context, uint32_t result);
    void* context;
};

enum VPDenoiseMode : int32_t {
    VP_DENOISE_OFF_MODE = -1,  // the noise is measured only
    VP_DENOISE_ON_MODE = 0,
};

// Size and format are hints: each picture brings its own.
struct VPDenoiseConfiguration {
    uint32_t width;
    uint32_t height;
    uint32_t format;
    int32_t mode;
};
static_assert(sizeof(VPDenoiseConfiguration) == 16);

// A path, or the bytes of an encoded picture, which are read during the call.
struct VPMediaConfiguration {
    const void* data;
    uint32_t size;
    uint32_t kind;    // 1 a still picture, 2 an animated one, 3 a film
    uint32_t format;  // of the pictures wanted: 6, four bytes each for blue, green, red and alpha
    uint32_t reserved20;
};
static_assert(sizeof(VPMediaConfiguration) == 24 && offsetof(VPMediaConfiguration, kind) == 12);

struct VPPictureInfo {
    uint8_t* planes[3];
    int32_t strides[3];  // bytes
    int32_t width;
    int32_t height;
    uint32_t data_length;  // media reader only, bytes
    uint32_t format;  // the pixel framework's codes: 23 I420, 9 planar RGB...; bit 31 is a bottom-up picture
    uint32_t reserved52;
    void* side_data;  // super resolution only: what the decoder found beside the picture
    uint32_t reserved64;
    uint32_t source_width;  // content detection only
    uint32_t source_height;
    int32_t mask_width;  // light only: who is in the picture, one byte for each pixel
    int32_t mask_height;
    uint32_t reserved84;
    const uint8_t* mask;
    uint32_t rotation;  // media reader only, as the next ones: degrees clockwise that bring the picture upright
    uint32_t reserved100;
    uint8_t* data;
    uint32_t pitch;    // bytes
    uint32_t elapsed;  // milliseconds; flicker analysis: since the last picture, media reader: to the next one
};
static_assert(sizeof(VPPictureInfo) == 120);
static_assert(offsetof(VPPictureInfo, strides) == 24 && offsetof(VPPictureInfo, format) == 48);
static_assert(offsetof(VPPictureInfo, side_data) == 56 && offsetof(VPPictureInfo, source_width) == 68);
static_assert(offsetof(VPPictureInfo, mask_width) == 76 && offsetof(VPPictureInfo, mask) == 88);
static_assert(offsetof(VPPictureInfo, data_length) == 44 && offsetof(VPPictureInfo, rotation) == 96);
static_assert(offsetof(VPPictureInfo, data) == 104 && offsetof(VPPictureInfo, elapsed) == 116);

// Every operation answers a VP_EResult. The caller owns what it passes; only callbacks and their context are
// kept.
class IVideoProcess {
public:
    virtual int32_t Reserved0() = 0;
    virtual int32_t Init(uint32_t method, const void* configuration, uint32_t flag) = 0;
    virtual int32_t Uninit(uint32_t method) = 0;

    // A method need not be initialised before it runs. VP_METHOD_COLORSPACE converts into the destination's
    // planes. VP_METHOD_SCALE scales to the destination's width and height: into its planes, or, if it was
    // initialised with the flag 0, into memory of the method's own, valid until its next call: then it fills in
    // planes and strides. VP_METHOD_SUPER_RESOLUTION does the same but never writes to planes that it finds
    // there. VP_METHOD_DENOISE and VP_METHOD_ADJUST change the source itself; VP_METHOD_CONTENT_DETECTION reads
    // its luma and calls the callback before it returns. None of them has a destination. VP_METHOD_BOOST writes
    // into the destination's planes; that of VP_METHOD_SCENE_CHANGE is the earlier picture, which it only
    // reads. VP_METHOD_MEDIA_READER has no source: it gives the file's next picture, valid until its next call,
    // and begins again at the end.
    virtual int32_t Process(uint32_t method, const VPPictureInfo* source, VPPictureInfo* destination,
                            uint32_t flag) = 0;
    virtual int32_t Reserved4() = 0;
    virtual int32_t SetOption(uint32_t method, uint32_t option, const void* value) = 0;
    virtual int32_t GetOption(uint32_t method, uint32_t option, void* value) = 0;

protected:
    ~IVideoProcess() = default;
};

// How the library may load others; called before an instance is made. This one needs none.
using VPLoadLibrary = HMODULE (*)(const char* path, uint32_t kind, bool verify);
void SetZelLoadLibrarySink(VPLoadLibrary load);
int32_t CreateVideoProcess(IVideoProcess** out);
void DestroyVideoProcess(IVideoProcess* instance);
