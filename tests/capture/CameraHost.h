#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "CPnUnknown.h"
#include "CallNotes.h"
#include "IKivVideoCapDevice.h"
#include "IKivVideoCapEngine.h"
#include "IKivVideoDeliverer.h"
#include "IKivVideoSample.h"
#include "KivCameras.h"
#include "KivCaptureFactories.h"
#include "KivTesting.h"
#include "KoTime.h"
#include "MakeAllocator.h"
#include "VideoRawDataPack.h"

// A host of cameras as tests play it.
namespace kivtest {

using torva::KivVideoFormat;
using torva::VideoRawDataPack;

inline constexpr uint32_t Letters(const char (&text)[5]) {
    uint32_t letters = 0;
    for (int i = 3; i >= 0; --i) letters = letters << 8 | static_cast<uint8_t>(text[i]);
    return letters;
}

// A picture without what lies between its rows: each plane's rows, one after the other.
struct PlainPicture {
    KivVideoFormat format;
    std::vector<uint8_t> bytes;
};

struct PlaneShape {
    uint32_t row_bytes, rows;
};
inline std::vector<PlaneShape> GetPlanes(const KivVideoFormat& format) {
    const uint32_t width = format.width, height = format.height;
    switch (format.video_type) {
        case zel::ZelI420:
        case zel::ZelYV12:
            return {{width, height}, {width / 2, height / 2}, {width / 2, height / 2}};
        case zel::ZelNV12:
            return {{width, height}, {width / 2 * 2, height / 2}};
        case zel::ZelYUY2:
        case zel::ZelUYVY:
            return {{width * 2, height}};
        default:
            return {{width * 3, height}};
    }
}

inline void AddPlane(std::vector<uint8_t>& bytes, const uint8_t* plane, uint32_t stride,
                     const PlaneShape& shape) {
    for (uint32_t y = 0; y < shape.rows; ++y) {
        const uint8_t* row = plane + size_t{y} * stride;
        bytes.insert(bytes.end(), row, row + shape.row_bytes);
    }
}

// Keeps what a consumer is given.
class Consumer final : public torva::CPnUnknown<torva::IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack* pack) override {
        PlainPicture picture{pack->format, {}};
        const auto planes = GetPlanes(pack->format);
        for (size_t i = 0; i < planes.size(); ++i)
            AddPlane(picture.bytes, pack->planes[i], pack->strides[i], planes[i]);
        ++packs;
        return Keep(std::move(picture));
    }
    KivResult DeliverImage(torva::IKivVideoSample* sample) override {
        PlainPicture picture;
        sample->GetVideoFormat(&picture.format);
        const auto planes = GetPlanes(picture.format);
        uint8_t* plane = nullptr;
        uint32_t stride = 0;
        for (uint32_t i = 0; i < planes.size(); ++i) {
            if (planes.size() == 1) {
                sample->GetDataPointer(&plane);
                sample->GetPitch(&stride);
            } else {
                sample->GetPlanePointer(&plane, i);
                sample->GetPlaneStride(&stride, i);
            }
            AddPlane(picture.bytes, plane, stride, planes[i]);
        }
        ++samples;
        return Keep(std::move(picture));
    }

    std::vector<PlainPicture> Take() {
        const std::lock_guard guard(m_lock);
        return std::exchange(m_pictures, {});
    }

    std::atomic<uint32_t> packs{0}, samples{0};
    std::function<void()> on_picture;  // set before pictures come

private:
    KivResult Keep(PlainPicture picture) {
        {
            const std::lock_guard guard(m_lock);
            m_pictures.push_back(std::move(picture));
        }
        if (on_picture) on_picture();
        return ZEL_S_OK;
    }

    std::mutex m_lock;
    std::vector<PlainPicture> m_pictures;
};

// Notes each call with its time since the beginning, in ms.
class EngineSink final : public torva::IKivVideoCapEngineSink, public CallNotes {
public:
    EngineSink() : m_begin(KivNowMs()) {}

    void OnStartResult(torva::IKivVideoCapDevice*, KivResult result) override { Tell("start", Hex(result)); }
    void OnPictureSizeChanged(uint32_t width, uint32_t height) override {
        Tell("size", std::to_string(width) + "x" + std::to_string(height));
    }
    void OnVideoTypeChanged(uint32_t type) override { Tell("type", std::to_string(type)); }
    void OnKeepAliveTimeout(torva::IKivVideoCapDevice*, uint32_t silent_ms) override {
        Tell("timeout", std::to_string(silent_ms));
    }
    void OnCaptureAccessDenied(torva::IKivVideoCapDevice*) override { Tell("denied", ""); }
    void OnCaptureEvent(const torva::KivCaptureEvent* event) override {
        Tell("event", std::to_string(event->kind) + " " + std::to_string(event->value));
    }

private:
    static std::string Hex(uint32_t value) {
        char text[16];
        std::snprintf(text, sizeof(text), "%x", value);
        return text;
    }
    void Tell(const std::string& call, const std::string& values) {
        Note(std::to_string(KivNowMs() - m_begin) + " " + call + (values.empty() ? "" : " " + values));
    }

    const uint64_t m_begin;
};

using Device = KivPtr<torva::IKivVideoCapDevice>;
using Engine = KivPtr<torva::IKivVideoCapEngine>;

// The way to the cameras that a test takes: KivDirectShow or KivMediaFoundation.
struct Framework {
    KivResult (*enumerate)(torva::IKivEnumVideoCapDevice**);
    KivResult (*make_engine)(torva::IKivVideoCapDevice*, const KivVideoFormat*,
                             torva::IKivVideoSampleAllocator*, torva::IKivVideoCapEngine**);
    KivResult started;  // the answer to a start that is under way
};
inline constexpr Framework kDirectShow{&KivDirectShow::CreateEnumVideoCapDevice,
                                       &KivDirectShow::CreateVideoCapEngine, ZEL_E_PLATFORM};

inline std::vector<Device> ListCameras(const Framework& framework) {
    KivPtr<torva::IKivEnumVideoCapDevice> cameras;
    std::vector<Device> list;
    if (framework.enumerate(cameras.Out()) != ZEL_S_OK) return list;
    Device camera;
    while (cameras->Next(camera.Out()) == ZEL_S_OK) list.push_back(camera);
    return list;
}

// As a host asks: again while the camera is still being read. *end: the answer behind the last format.
inline std::vector<torva::KivCameraCapability> ReadFormats(const Device& camera, KivResult* end = nullptr) {
    std::vector<torva::KivCameraCapability> formats;
    for (;;) {
        torva::KivCameraCapability one{};
        const KivResult result = camera->GetCapCapabilities(static_cast<int32_t>(formats.size()), &one);
        if (result == ZEL_S_OK) {
            formats.push_back(one);
        } else if (result == ZEL_E_VIDEO_CAMERA_QUERY) {
            std::this_thread::yield();
        } else {
            if (end) *end = result;
            return formats;
        }
    }
}

inline Engine MakeEngine(const Framework& framework, const Device& camera,
                         const KivVideoFormat* format = nullptr) {
    Engine engine;
    framework.make_engine(camera.Get(), format, MakeAllocator().Get(), engine.Out());
    return engine;
}

}  // namespace kivtest
