#pragma once

#include "KivResult.h"
#include "VideoRawDataPack.h"

namespace kivvp {
class IKivVP;
}

namespace torva {

class IKivVideoSample;

// Turns a picture of one type into another. Each user owns its converter and calls it from one thread at a
// time.
//
// A picture lands in the top left corner of a larger destination. Into I420 and NV12 it starts half the offset
// further right. What it leaves uncovered is painted black. Odd last columns and rows are lost where chroma has
// half the size. A destination that is too small gives ZEL_E_OUTOFMEMORY and stays as it was.
class IKivVideoColorspaceConverterEx {
public:
    virtual ~IKivVideoColorspaceConverterEx() = default;

    // 1 for success, 0 for failure; a second call starts anew. The framework behind the converter stays the
    // converter's: null after a failure. Callers that don't need it pass null.
    virtual uint32_t Init(kivvp::IKivVP** framework) = 0;

    // Turns the picture by the pack's rotation, into I420 only. A sample of the pack's own type, I420 and NV12
    // aside, or of none gets a copy and the pack's format, and the pack learns the copy's length.
    virtual KivResult ConvertPack(IKivVideoSample* destination, VideoRawDataPack* source, uint32_t offset) = 0;

    // The source's first list of rectangles goes with it, whatever the result.
    virtual KivResult Convert(IKivVideoSample* source, IKivVideoSample* destination, uint32_t offset) = 0;
};

}  // namespace torva
