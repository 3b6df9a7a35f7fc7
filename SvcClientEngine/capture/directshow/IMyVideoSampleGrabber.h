#pragma once

#include <span>

#include "CKivCaptureFrames.h"
#include "IKivVideoSampleAllocator.h"
#include "dshow.h"

namespace torva {

// A picture as the grabber hands it on, valid during the call.
struct MVSGFrameInfo {
    IKivVideoSample* sample = nullptr;  // null: the picture lies in `data`
    const uint8_t* data = nullptr;
    uint32_t size = 0;
    GUID subtype{};
    int32_t width = 0;
    int32_t height = 0;       // negative: RGB with the top row first
    uint32_t timestamp = 0;   // of its arrival, in ms
    bool is_decoded = false;  // so it is whole, in whatever size the camera made it
};

// Gets a grabber's pictures, on the camera's streaming thread.
class IMVSGCallBack {
public:
    virtual ~IMVSGCallBack() = default;
    // Asked first, before the picture is decoded.
    virtual bool IsFrameAccepted(const CKivFrameDistances::Distances& distances) = 0;
    virtual void MVSGCallBack(const MVSGFrameInfo& frame) = 0;
};

// Only a stopped grabber takes the last two settings.
struct IMyVideoSampleGrabber : IUnknown {
    virtual HRESULT SetCallback(IMVSGCallBack* callback) = 0;  // not referenced
    // 0 and an empty list: any.
    virtual HRESULT SetAcceptedMediaType(uint32_t width, uint32_t height, std::span<const GUID> subtypes) = 0;
    virtual HRESULT SetVideoSampleAllocator(IKivVideoSampleAllocator* allocator) = 0;
    virtual HRESULT GetAcceptedMediaType(uint32_t* width, uint32_t* height, REFERENCE_TIME* interval,
                                         GUID* subtype) = 0;

protected:
    ~IMyVideoSampleGrabber() = default;
};
inline constexpr GUID IID_IMyVideoSampleGrabber{
    0xC1D44CBA, 0xC9D8, 0x4178, {0x86, 0x5B, 0x1C, 0x9F, 0x0C, 0xB0, 0xF8, 0x5C}};

}  // namespace torva
