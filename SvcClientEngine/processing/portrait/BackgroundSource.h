#pragma once

#include <memory>

#include "CKivVideoColorspaceConverter.h"
#include "IKivImageDecoder.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPtr.h"

namespace torva {

// What a host puts behind the person: a picture, or a file whose pictures move. It is made on the host's
// thread and handed to the filter's, which alone uses the decoder.
struct BackgroundSource {
    KivPtr<IKivVideoSample> picture;   // I420
    KivPtr<IKivImageDecoder> decoder;  // of a moving background
    bool whole = false;                // not cut to 16:9 or 9:16 before it is fitted to the camera's pictures
};
using BackgroundSourcePtr = std::shared_ptr<const BackgroundSource>;

// Reads a background as IKivPortraitFilter::SetBgImg takes it; `out` stays as it is when that fails. A missing
// size is written into the format. No data: `out` becomes null, and the camera's picture is to be blurred.
KivResult LoadBackground(const KivPtr<IKivVideoSampleAllocator>& pool, KivVideoFormatEx* format,
                         const void* data, uint32_t size, uint32_t strategy, bool whole,
                         BackgroundSourcePtr* out);

// A decoder's picture as a new one in I420, upright: phones' files only tell how their pictures lie.
KivResult MakeUpright(IKivVideoSampleAllocator& pool, CKivVideoColorspaceConverter& converter,
                      IKivVideoSample* decoded, IKivVideoSample** out);

}  // namespace torva
