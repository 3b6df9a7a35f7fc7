#pragma once

#include "IKivVideoProvider.h"
#include "KivVideoFormat.h"

namespace torva {

class IKivVideoCapDevice;

// Ids of IKivVideoCapEngine's options.
enum KivCaptureOption : uint32_t {
    KIV_CAPTURE_OPTION_ADJUST_TIMESTAMP = 0,  // uint8_t: even out the pictures' distances
    KIV_CAPTURE_OPTION_FRAME_COUNT = 7,       // get, uint64_t
    // Get, four int32_t in ms: least and largest distance at which pictures arrived, and by their time stamps.
    KIV_CAPTURE_OPTION_INTERVAL_STATS = 27,
    KIV_CAPTURE_OPTION_CAPTURE_FPS = 28,  // get, float
};

struct KivCaptureEvent {
    uint32_t kind;   // 0: the camera's privacy shutter
    uint32_t value;  // 1: it is closed
};
static_assert(sizeof(KivCaptureEvent) == 8);

// Hears how a camera fares. Not referenced; called without a lock, and may call the engine from there.
class IKivVideoCapEngineSink {
public:
    virtual ~IKivVideoCapEngineSink() = default;
    virtual void OnStartResult(IKivVideoCapDevice* device, KivResult result) = 0;
    virtual void OnPictureSizeChanged(uint32_t width, uint32_t height) = 0;
    virtual void Reserved3() {}
    virtual void OnVideoTypeChanged(uint32_t video_type) = 0;
    virtual void OnKeepAliveTimeout(IKivVideoCapDevice* device, uint32_t silent_ms) = 0;
    virtual void Reserved6() {}
    virtual void OnCaptureAccessDenied(IKivVideoCapDevice* device) = 0;
    virtual void Reserved8() {}
    virtual void Reserved9() {}
    virtual void OnCaptureEvent(const KivCaptureEvent* event) = 0;
};

// Takes pictures from one camera and hands them to its consumers, on a thread of the camera's.
class IKivVideoCapEngine : public IKivVideoProvider {
public:
    static constexpr KivIid kIid{0xFA9C6970, 0x1503, 0x4329, {0x8B, 0x53, 0x40, 0x12, 0x33, 0x47, 0x89, 0x8E}};

    virtual KivResult SetSink(IKivVideoCapEngineSink* sink) = 0;
    // ZEL_E_PLATFORM: the start is under way, and the sink will hear how it ended.
    virtual KivResult Start(bool synchronous) = 0;
    virtual KivResult Stop() = 0;  // afterwards no picture comes and nothing is reported
    virtual KivResult Reserved11() = 0;
    virtual KivResult GetOutputVideoFormat(KivVideoFormat* format) = 0;
    virtual KivResult IsSameDevice(const char16_t* name) = 0;
    virtual KivResult HasPropertyPage() = 0;
    virtual KivResult ShowPropertyPage(const char* title, uint32_t title_length, void* parent_window) = 0;
    virtual KivResult SetOption(uint32_t option, const void* value, uint32_t size) = 0;
    virtual KivResult GetOption(uint32_t option, void* value, uint32_t size) = 0;
};

// Inputs of a capture card. An engine has this interface while it knows of one. Indices are positions in its
// lists; there is one output.
class IKivVideoCrossBar : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x144770E2, 0x1E1A, 0x4306, {0xB6, 0xDA, 0x4B, 0x3B, 0xAF, 0x83, 0x17, 0xD0}};

    virtual KivResult GetCrossBarInput(int32_t index, char* name, uint32_t* length) = 0;
    virtual KivResult GetCrossBarOutput(int32_t index, char* name, uint32_t* length) = 0;
    virtual KivResult ConnectCrossBar(int32_t input, int32_t output) = 0;
    virtual KivResult GetCrossBarConnectedTo(int32_t* input, int32_t* output) = 0;
};

}  // namespace torva
