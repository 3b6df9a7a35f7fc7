#pragma once

#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"

namespace torva {

// Decodes a camera's JPEG frame into a new I420 sample. Null: it can't be read, or there is no sample or no
// decoder. `grabber` begins the log lines.
KivPtr<IKivVideoSample> MjpgDecode(IKivVideoSampleAllocator& allocator, const uint8_t* data, uint32_t size,
                                   const char* grabber);

// The decoder library stays loaded from the first frame on. Decodings that run end first.
void KivUnloadMjpgDecoder();

}  // namespace torva
