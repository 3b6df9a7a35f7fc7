#pragma once

#include <cstddef>

#include "IKivVideoDeliverer.h"
#include "KivVideoFormat.h"

namespace torva {

class IKivVideoSampleAllocator;

// What delivered pictures look like.
struct KivVideoProcessParams {
    KivVideoFormat source{};     // what the camera gives; only its type is looked at
    KivVideoFormat output{};     // type and size; the size only gives the aspect, nothing is enlarged to it
    uint32_t resize_method = 0;  // KivResizeMethod
    uint8_t unused[32]{};
};
static_assert(sizeof(KivVideoProcessParams) == 92);
static_assert(offsetof(KivVideoProcessParams, output) == 28 &&
              offsetof(KivVideoProcessParams, resize_method) == 56);

enum KivResizeMethod : uint32_t {
    KIV_RESIZE_CROP = 1,  // to the largest part of the output's aspect; turned as the picture is
    KIV_RESIZE_FIT = 3,   // all of it, with black beside it
    KIV_RESIZE_NONE = 6,
};

// A value's size is in brackets; a byte switches on or off.
enum KivProcessingOption : int32_t {
    KIV_PROCESSING_OPTION_FIT_VERTICAL_FRAME = 1,       // (1) black beside upright pictures; readable
    KIV_PROCESSING_OPTION_BACKGROUND_REPLACE = 3,       // (8) an IKivBgSub itself in place of a value's address
    KIV_PROCESSING_OPTION_PORTRAIT_FILTER = 4,          // (8) an IKivPortraitFilter itself
    KIV_PROCESSING_OPTION_OUTPUT_VIDEO_TYPE = 5,        // (4)
    KIV_PROCESSING_OPTION_VIDEO_PROCESSING_PARAM = 6,   // (8) KivProcessingParam
    KIV_PROCESSING_OPTION_BRIGHTEN = 7,                 // (1)
    KIV_PROCESSING_OPTION_RETOUCH = 8,                  // (1) instead of brightening
    KIV_PROCESSING_OPTION_FACE_DETECT = 10,             // (1)
    KIV_PROCESSING_OPTION_TALK_DETECT = 13,             // (1) in place of face detection
    KIV_PROCESSING_OPTION_STATISTICS = 14,              // (128) KivProcessingStatistics, read only
    KIV_PROCESSING_OPTION_VIDEO_ROTATION = 16,          // (4) degrees clockwise; readable
    KIV_PROCESSING_OPTION_VIDEO_RESIZE_METHOD = 17,     // (4)
    KIV_PROCESSING_OPTION_GESTURE_FILTER = 18,          // (8) an IKivVideoGestureFilter itself
    KIV_PROCESSING_OPTION_VBG = 19,                     // (1) has no effect here, nor has VIRTUAL_CAMERA
    KIV_PROCESSING_OPTION_FPS_FILTER = 24,              // (4) a float: pictures per second that are taken in
    KIV_PROCESSING_OPTION_IMMERSIVE = 25,               // (1) pictures keep their shape
    KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE = 26,      // (4) 0 off, 1 automatic, 2 manual
    KIV_PROCESSING_OPTION_DISABLE_DENOISE = 28,         // (1) 1 at first
    KIV_PROCESSING_OPTION_VIRTUAL_CAMERA = 30,          // (1)
    KIV_PROCESSING_OPTION_NOISE_LEVEL = 31,             // (4) the highest since the last time, or -1; read only
    KIV_PROCESSING_OPTION_AV1RGBENCODING = 32,          // (1) pictures keep their type
    KIV_PROCESSING_OPTION_VIDEOBOOSTING_RESET = 33,     // nothing
    KIV_PROCESSING_OPTION_EXTERNAL_VP = 34,             // (1) the video-processing library converts
    KIV_PROCESSING_OPTION_ENABLE_ADJUST_CONTRAST = 35,  // (1)
    // 36 to 40 are options of portrait filters.
    KIV_PROCESSING_OPTION_BRB = 36,
    KIV_PROCESSING_OPTION_RESET_BRB = 37,
    KIV_PROCESSING_OPTION_RESET_FENWA = 38,
    KIV_PROCESSING_OPTION_RELIGHTING = 39,
    KIV_PROCESSING_OPTION_TOUCHUP = 40,
    KIV_PROCESSING_OPTION_DETACH = 41,  // (1) samples are processed on a thread of the pipeline's own
};

enum KivProcessingParamId : uint32_t {
    // The first three are heard while KIV_PROCESSING_OPTION_BRIGHTEN or _RETOUCH is on, and forgotten with it.
    KIV_VIDEO_PROCESSING_BRIGHTEN_AUTOMATIC = 0,
    KIV_VIDEO_PROCESSING_BRIGHTEN_LEVEL = 1,                   // 0 to 9
    KIV_VIDEO_PROCESSING_RETOUCH_LEVEL = 2,                    // 0 to 9
    KIV_VIDEO_PROCESSING_PORTRAIT_AUX_FLAG = 3,                // 1: on
    KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_BRIGHTNESS = 4,  // 50 is neutral; in boosting mode 2 only, as are
    KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_CONTRAST = 5,    // the next two
    KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_SATURATION = 6,
    KIV_VIDEO_PROCESSING_SCENE_CHANGE_DETECTION = 7,  // 1: on
    KIV_VIDEO_PROCESSING_DOWNSAMPLE_ENABLE_LANCZOS_TUNE = 8,
};

struct KivProcessingParam {
    uint32_t id;  // KivProcessingParamId
    uint32_t value;
};
static_assert(sizeof(KivProcessingParam) == 8);

// Filled by the pipeline and by a portrait filter, each leaving the other's fields alone.
struct KivProcessingStatistics {
    // Pictures, brightened ones, changes of light, pictures at each of nine levels of it. A portrait filter
    // tells its own pictures in the first.
    uint32_t brighten[12];
    // The portrait filter's
    uint32_t portrait_ms;  // for a picture, on average
    uint32_t relighting_ms;
    uint32_t model_load_ms;
    uint8_t be_right_back;  // on
    uint8_t relighting;     // on
    uint8_t unused62[2];
    uint32_t touchup_mode;
    float touchup_blend_factor;
    int32_t scene_changes;  // the pipeline's; -1: not looked for
    float portrait_rate;    // pictures a second
    uint32_t relit_frames;  // since the last question, as are the next
    uint32_t other_frames;
    float light_score;  // the detector's last
    uint32_t unused92;
    // The pipeline's
    uint64_t dropped_samples;  // that waited for its thread
    int32_t denoise_ms;        // of the last picture; -1: none since the last time
    int32_t boosting_ms;
    uint32_t unused112;
    int32_t face_detection_ms;
    int32_t faces;  // -1: not looked for
    float face_detection_rate;
};
static_assert(sizeof(KivProcessingStatistics) == 128);
static_assert(offsetof(KivProcessingStatistics, portrait_ms) == 48 &&
              offsetof(KivProcessingStatistics, touchup_mode) == 64 &&
              offsetof(KivProcessingStatistics, scene_changes) == 72 &&
              offsetof(KivProcessingStatistics, light_score) == 88 &&
              offsetof(KivProcessingStatistics, dropped_samples) == 96 &&
              offsetof(KivProcessingStatistics, face_detection_ms) == 116);

// Where a delivered picture shows what the camera saw.
struct KivOutputGeometry {
    uint32_t width;
    uint32_t height;
    uint32_t content_width;
    uint32_t content_height;
    uint32_t content_left = 0;
    uint32_t unused = 0;

    bool operator==(const KivOutputGeometry&) const = default;
};
static_assert(sizeof(KivOutputGeometry) == 24);

// The host's ear. It isn't referenced and is called without a lock, on whatever thread processes a picture.
class IKivVideoProcessingNotifySink {
public:
    virtual ~IKivVideoProcessingNotifySink() = default;
    // Behind the first picture of another geometry. Other answers than 0: tell it again with the next one.
    virtual KivResult OnOutputGeometry(const KivOutputGeometry* geometry) = 0;
    virtual void OnRetouchState(bool enabled) = 0;
    virtual void OnSceneChangeState(int32_t state) = 0;  // 0 static to 3 large; -1: not looked for any more
};

// Takes pictures back from filters, on any thread. It may be called at any time, also when its pipeline is
// gone.
class IKivBgSubSink {
public:
    virtual ~IKivBgSubSink() = default;
    virtual KivResult Process(IKivVideoSample* sample) = 0;  // an I420 picture, which the pipeline may change
};

// A host's object that replaces the background. It gets its pictures elsewhere and hands the finished ones to
// the sink.
class IKivBgSub : public IPnUnknown {
public:
    virtual KivResult Init(IKivBgSubSink* sink, IKivVideoSampleAllocator* allocator) = 0;
};

// The pipeline between a camera and whoever shows or sends its pictures. Its IKivVideoProvider takes the
// consumers. Any thread may call it at any time.
//
// After the last Release neither the consumers nor the notify sink are called any more, and the consumers'
// references are given back. It waits for a running call 1.2 s at most, and not for one that it is made in.
class IKivVideoProcessing : public IKivVideoDeliverer {
public:
    // The next picture's geometry is told again.
    virtual KivResult SetProcessParams(const KivVideoProcessParams* params) = 0;
    virtual KivResult SetOption(int32_t option, const void* value, int32_t size) = 0;
    virtual KivResult GetOption(uint32_t option, void* value, int32_t size) = 0;
    // On return the sink before isn't called any more, but for a call that this is made in. There is always
    // one: null is refused.
    virtual KivResult SetNotifySink(IKivVideoProcessingNotifySink* sink) = 0;
};

}  // namespace torva
