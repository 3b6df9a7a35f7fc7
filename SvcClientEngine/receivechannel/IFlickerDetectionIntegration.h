#pragma once

#include <cstdint>

#include "IKivVideoSample.h"
#include "KivResult.h"
#include "lumvex.h"

namespace torva {

// Turns the video-processing library's word on single pictures into a state that holds.
class IFlickerDetectionIntegration {
public:
    explicit IFlickerDetectionIntegration(IVideoProcess& library) : m_library(library) {}
    IFlickerDetectionIntegration(const IFlickerDetectionIntegration&) = delete;
    IFlickerDetectionIntegration& operator=(const IFlickerDetectionIntegration&) = delete;
    virtual ~IFlickerDetectionIntegration() = default;

    virtual KivResult Init(uint32_t width, uint32_t height) = 0;
    virtual KivResult Uninit() = 0;
    virtual KivResult Reset();
    // An I420 picture. *bShouldNotify: the state is a new one, or begins anew.
    virtual KivResult Process(IKivVideoSample* picture, uint8_t* bIsFlickering, uint8_t* bShouldNotify,
                              uint64_t tickNowMs) = 0;
    virtual uint32_t GetVersion() const = 0;

protected:
    // After a long pause everything begins anew. Milliseconds since the last picture; 0 for the first, and when
    // the clock fell back.
    uint64_t BeginPicture(uint64_t now, uint8_t* bIsFlickering, uint8_t* bShouldNotify);
    // What the library says of a picture.
    KivResult Analyse(VPMethod method, const VPPictureInfo& picture, VPPictureInfo* previous, bool* flickering);

    IVideoProcess& m_library;
    bool m_initialized = false;
    bool m_flickering = false;
    uint64_t m_last_picture = 0;  // ms
};

KivResult VP_EResultToZEL(int32_t result);

}  // namespace torva
