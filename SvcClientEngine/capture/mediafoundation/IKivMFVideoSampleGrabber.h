#pragma once

#include <cstdint>

#include "MediaTypeChoice.h"

namespace torva {

// One picture as the camera gave it, for the time of a call.
struct KivMFPicture {
    const uint8_t* data;
    uint32_t length;
    int32_t pitch;  // negative: the image's last row comes first; 0: as the media type says
    int64_t time;   // 100 ns
};

// Gets what is read from a camera between one start and its stop. Called without a lock, but for
// SetAcceptedMediaType, which comes first and only remembers, and IsOver.
class IKivMFVideoSampleGrabber {
public:
    virtual ~IKivMFVideoSampleGrabber() = default;
    virtual void SetAcceptedMediaType(const KivMFMediaType& type) = 0;
    virtual void OnReadDone(HRESULT status) = 0;  // before the picture, or in its place
    virtual void Transform(const KivMFPicture& picture) = 0;
    virtual void OnReadLost(HRESULT status) = 0;  // the last call: pictures came before, but won't any more
    virtual bool IsOver() = 0;                    // its stop has begun
};

}  // namespace torva
