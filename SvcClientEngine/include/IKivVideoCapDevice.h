#pragma once

#include <string>

#include "IPnUnknown.h"
#include "KivVideoFormat.h"

namespace torva {

// Which of the system's two ways leads to a camera.
enum KivCapFramework : uint32_t {
    KIV_CAP_FRAMEWORK_AUTO = 0,  // DirectShow first
    KIV_CAP_FRAMEWORK_DSHOW = 1,
    KIV_CAP_FRAMEWORK_MF = 2,
    KIV_CAP_FRAMEWORK_BEST = 3,  // Media Foundation if it names all cameras, else DirectShow
};

// Keeps cameras' format lists in the host's settings. Not referenced; called without a lock, also on a thread
// of the device's own. A host may answer GetCapability inside the call or later, by the device's
// SetCapabilities or by a value of that key in the configuration store's group 5.
class IKivVideoCapDeviceSink {
public:
    virtual ~IKivVideoCapDeviceSink() = default;
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void Reserved5() {}
    virtual void Reserved6() {}
    virtual void Reserved7() {}
    virtual void Reserved8() {}
    virtual void Reserved9() {}
    virtual void Reserved10() {}
    virtual void Reserved11() {}
    virtual void Reserved12() {}
    virtual void Reserved13() {}
    virtual void SetCapability(const char* key, uint32_t key_length, const char* text,
                               uint32_t text_length) = 0;
    virtual void GetCapability(const char* key, uint32_t key_length, uint32_t max_text_length) = 0;
    virtual void OnCapQueryResult(KivResult result) = 0;
};

// One camera. Texts are UTF-8 in the caller's buffer; *length is its size, and afterwards the text's.
class IKivVideoCapDevice : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x48ADE5FE, 0x54AE, 0x4659, {0x88, 0xEB, 0x0A, 0x52, 0x06, 0xE4, 0x92, 0x66}};

    virtual KivResult GetUniqueName(const char16_t** name) = 0;  // the device keeps it
    virtual KivResult GetUniqueNameUTF8(char* name, uint32_t* length) = 0;
    virtual KivResult GetFriendlyName(char* name, uint32_t* length) = 0;
    // By index until it fails. ZEL_E_VIDEO_CAMERA_QUERY: the camera is still being asked.
    virtual KivResult GetCapCapabilities(int32_t index, KivCameraCapability* capability) = 0;
    virtual KivResult IsSameDeviceEx(const char* name, uint32_t length, uint8_t any_category) = 0;
    virtual KivResult IsSameDevice(const char* name, uint32_t length) = 0;
    virtual KivResult IsSameDeviceW(const char16_t* name) = 0;
    virtual KivResult HasPropertyPage() = 0;
    virtual KivResult ShowPropertyPage(const char* title, uint32_t title_length, void* parent_window) = 0;
    virtual KivResult Reserved13() = 0;
    virtual KivResult Reserved14() = 0;
    virtual int32_t GetShutter() = 0;        // 0 open, 1 closed, -1: the camera can't tell
    virtual uint32_t GetCapQueryTime() = 0;  // ms; all ones: unknown
    virtual KivResult GetDriverVersion(char* first, uint32_t* first_length, char* second,
                                       uint32_t* second_length) = 0;
    virtual KivResult QueryCapDevice(uint32_t framework,
                                     IKivVideoCapDevice** device) = 0;  // without a reference
    virtual void AddCapDevice(uint32_t framework,
                              IKivVideoCapDevice* device) = 0;  // takes the caller's reference
    virtual uint32_t GetVideoCapFramework() = 0;
    virtual void SetVideoCapFramework(uint32_t framework) = 0;
    // The format of the camera's that comes nearest.
    virtual KivResult SelectCaptureFormat(uint32_t framework, const KivVideoFormat* wanted,
                                          KivVideoFormat* chosen) = 0;
    virtual KivResult SetDeviceSink(IKivVideoCapDeviceSink* sink) = 0;
    virtual KivResult SetCapabilities(const std::string& key, const char* text, int32_t length) = 0;
};

// The cameras that were there when it was made.
class IKivEnumVideoCapDevice : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x38420FC4, 0x3348, 0x456E, {0xBB, 0x1B, 0xEE, 0x75, 0x0E, 0x40, 0xE2, 0xB2}};

    virtual KivResult Next(IKivVideoCapDevice** device) = 0;
    virtual KivResult Skip(uint32_t count) = 0;
    virtual KivResult Reset() = 0;
    virtual KivResult FindDevice(const char* name, uint32_t length, IKivVideoCapDevice** device) = 0;
    virtual KivResult Reserved8() = 0;
};

enum KivDeviceEvent : uint32_t {
    KIV_DEVICE_ADDED = 0,
    KIV_DEVICE_REMOVED = 1,
};

// Hears of cameras that come and go, on the thread that made the notifier, whose messages must be dispatched.
// Not referenced; may release the notifier.
class IKivVideoCapDevicesNotifierSink {
public:
    virtual ~IKivVideoCapDevicesNotifierSink() = default;
    virtual void OnCameraNotify(const char* name, uint32_t length, uint32_t event) = 0;
};

}  // namespace torva
