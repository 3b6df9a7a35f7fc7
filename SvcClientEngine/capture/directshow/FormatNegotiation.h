#pragma once

#include "DShowTypes.h"

namespace torva {

// From one picture to the next, in 100 ns; 0 for a rate that is none.
int64_t KivFrameRateToFrameInterval(float frame_rate);

// Whether a format that the camera lists covers the wanted one.
bool KivMatchStreamCaps(int32_t width, int32_t height, int64_t interval, const AM_MEDIA_TYPE* type,
                        const VIDEO_STREAM_CONFIG_CAPS& caps);

// Asks a camera for a format, from the exact one to whatever has its size. S_OK: pictures will have the size;
// after a failure the camera may be left with any format.
HRESULT SetVideoProperties(IAMStreamConfig* config, const KivVideoFormat& format);

}  // namespace torva
