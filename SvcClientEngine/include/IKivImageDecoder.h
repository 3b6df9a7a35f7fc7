#pragma once

#include "IPnUnknown.h"

namespace torva {

class IKivVideoSample;
class IKivVideoSampleAllocator;

enum KivImageDecoderKind : uint32_t {
    kKivStillImage = 1,
    kKivAnimatedImage = 2,
    kKivVideoFile = 3,
};

// How a film is decoded, as far as the system's own decoders do it.
enum KivDecoderStrategy : uint32_t {
    kKivDecoderByFile = 0,  // in hardware if the film is demanding
    kKivDecoderSoftwareFirst = 1,
    kKivDecoderHardwareFirst = 2,
};

// Turns the picture, the animation or the film that stands behind a person into samples. One thread at a time;
// several need COM on each.
class IKivImageDecoder : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x829FDA56, 0x846A, 0x489C, {0x93, 0x11, 0x71, 0x20, 0xED, 0x43, 0x2B, 0xED}};

    // Decodes one picture, from its encoded bytes or, where the media library does it, from a path, into a
    // sample of type zel::ZelBGRA32. A picture that the sample has no room for lies in the decoder's memory
    // afterwards, if the media library decoded it: until the decoder is used again, or ends.
    virtual KivResult Process(uint32_t image_type, const void* data, int32_t size, IKivVideoSample* sample) = 0;
    // Opens a file in place of the one before; `size` counts the bytes of its UTF-8 path.
    virtual KivResult SetData(const char* path, uint32_t size, uint32_t strategy) = 0;
    // What is to be seen now, with a reference for the caller. Null: nothing, or, of an animated image, nothing
    // new. Files begin again at their end. Films keep the allocator of the first call.
    virtual IKivVideoSample* GetSample(IKivVideoSampleAllocator* allocator) = 0;
    virtual uint32_t GetDecoderKind() = 0;
    virtual KivResult Seek(uint32_t position) = 0;  // milliseconds; the system's decoders go to the beginning
};

}  // namespace torva
