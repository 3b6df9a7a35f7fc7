#pragma once

#include "IKivVideoSample.h"
#include "dshow.h"

namespace torva {

// The engine's sample behind a media sample.
struct IKivVideoSampleProxy : IUnknown {
    virtual HRESULT GetVideoSample(IKivVideoSample** sample) = 0;  // with a reference

protected:
    ~IKivVideoSampleProxy() = default;
};
inline constexpr GUID IID_IKivVideoSampleProxy{
    0xB6C993D8, 0xA4C0, 0x4A49, {0xB8, 0x50, 0xF8, 0xD5, 0x37, 0xEA, 0x1B, 0xFE}};

}  // namespace torva
