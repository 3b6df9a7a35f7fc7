#pragma once

#include <atomic>

#include "IKivDecoder.h"
#include "IKivVideoReframing.h"
#include "IKivVideoSampleAllocator.h"

namespace torva {

// Makes every decoder.
class KivVideoDecoderFactory {
public:
    static KivVideoDecoderFactory* GetInstance();

    // The decoder is initialised and has one reference for the caller; null when none could be made. Its
    // pictures come from the allocator. try_hardware: a software decoder only if there is no other. external:
    // the hardware decoder is one that the host has registered, whose pictures are its own.
    IKivDecoder* CreateVideoDecoder(uint32_t video_type, uint32_t codec_type, int32_t try_hardware,
                                    IKivVideoDecoderSink* sink, IKivVideoSampleAllocator* allocator,
                                    uint8_t external);
    // For the decoders from then on. What follows faces lies above this library.
    static void SetReframingMaker(KivReframingMaker maker) { s_reframing_maker = maker; }
    void ReleaseVideoDecoder(IKivDecoder** decoder);  // and clears the caller's pointer

private:
    IKivDecoder* CreateSoftwareDecoder(uint32_t video_type, uint32_t codec_type, IKivVideoDecoderSink* sink,
                                       IKivVideoSampleAllocator* allocator);
    IKivDecoder* CreateHardwareDecoder(uint32_t video_type, uint32_t codec_type, IKivVideoDecoderSink* sink,
                                       IKivVideoSampleAllocator* allocator, uint8_t external);

    static inline std::atomic<KivReframingMaker> s_reframing_maker{nullptr};
};

}  // namespace torva
