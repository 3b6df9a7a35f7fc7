#pragma once

#include "IKivVideoDeliverer.h"

namespace torva {

class IKivBgSubSink;
class IKivFenwaFilterSink;
class IKivMLEngineSink;
struct KivVideoFormatEx;

// What SetOption takes beside KIV_PROCESSING_OPTION_GESTURE_FILTER and _VBG, which are switches of one byte
// here, and _BRB to _TOUCHUP. A value's size is in brackets.
enum KivPortraitOption : uint32_t {
    // (1) set by the pipeline, as are KIV_PROCESSING_OPTION_FACE_DETECT and, before the first picture that is
    // turned by another angle, _VIDEO_ROTATION
    KIV_PORTRAIT_OPTION_AUX_FLAG = 11,
    KIV_PORTRAIT_OPTION_EFFECTS = 15,  // (36) KivVideoEffectOption, with bEnableIPC 1 and a modeType
    KIV_PORTRAIT_OPTION_TAG = 27,  // (4) one less than the tag that finished pictures have with their regions
};

// What GetParams tells.
enum KivPortraitParam : uint32_t {
    KIV_PORTRAIT_PARAM_STATISTICS = 14,     // (128) KivProcessingStatistics
    KIV_PORTRAIT_PARAM_MODEL_VERSION = 21,  // a text with its end; refused where there is no room
    KIV_PORTRAIT_PARAM_FRAMEWORK = 22,      // (4) the kind of model that runs; 0: none
};

// Puts effects on the person in a picture. A pipeline hands it each I420 picture by DeliverImage and gets the
// finished ones back through its sink, on any thread.
class IKivPortraitFilter : public IKivVideoDeliverer {
public:
    virtual KivResult Init(uint8_t unused) = 0;
    virtual KivResult SetFenwaFilterSink(IKivFenwaFilterSink* sink) = 0;
    // What stands behind the person: a picture, an encoded one, or the UTF-8 path of an animation or a film,
    // for which `extra` is a KivDecoderStrategy. A size that is missing is written into the format. Without
    // data, and until a first background was accepted, the room is blurred. KIV_PROCESSING_OPTION_VBG with 0
    // shows it again.
    //
    // Nobody is seen before it until KIV_PORTRAIT_OPTION_EFFECTS has named a model that finds the person.
    virtual KivResult SetBgImg(KivVideoFormatEx* format, const void* data, uint32_t size, uint32_t extra) = 0;
    virtual KivResult SetBlurSigma(float image_sigma, float edge_sigma) = 0;
    virtual KivResult Reserved7() = 0;
    virtual KivResult StopQueue() = 0;  // what comes next may be another camera's
    virtual KivResult GetParams(uint32_t id, void* value, uint32_t size) = 0;
    virtual KivResult SetOption(uint32_t id, const void* value, uint32_t size) = 0;

    // The pipeline calls these two with a lock of its own: they wait for nobody and call nobody. The mask stays
    // as it is until the next GetMask.
    virtual KivResult GetMask(const uint8_t** mask, uint32_t* width, uint32_t* height) = 0;
    virtual KivResult AttachMask(IKivVideoSample* sample) = 0;  // 0: it wants no faces to be looked for

    // Null: finished pictures go nowhere. Neither this nor the last release waits for the sink before, which
    // may still be in its last call.
    virtual KivResult SetBgSubSink(IKivBgSubSink* sink) = 0;
    virtual KivResult SetMLEngineSink(IKivMLEngineSink* sink) = 0;
    virtual KivResult SetReportAllGestures(bool all) = 0;
    virtual KivResult SetSyncProcess(uint8_t synchronous) = 0;
    virtual KivResult SetBypassInferFilter(uint8_t bypass) = 0;
};

}  // namespace torva
