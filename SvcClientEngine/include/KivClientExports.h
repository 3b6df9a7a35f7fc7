#pragma once

// What hosts call to make the engine's objects. Each object comes with one reference for the caller.

#include "IKivDecoder.h"
#include "IKivEncodeController.h"
#include "IKivEncoder.h"
#include "IKivVideoColorspaceConverter.h"

namespace torva {
class IKivEngine;
class IKivVideoSampleAllocator;
struct CKivEncoderCreateParam;
}  // namespace torva

extern "C" {

// Start and end of the library; calls are counted. Flag bit 0: cameras may use both capture frameworks.
KivResult TorvaKivInit(uint32_t flags);
KivResult TorvaKivUninit();

KivResult TorvaKivCreateEngine(torva::IKivEngine** out);

// *ware_type: 0 a software, 1 a hardware, 2 a multi encoder; out the kind that was made. Null when none was.
torva::IKivEncoder* TorvaKivCreateVideoEncoder(const torva::KivEncodeParam* param, uint32_t* ware_type,
                                               torva::IKivEncoderSink* sink,
                                               const torva::CKivEncoderCreateParam* create_param);
void TorvaKivDestroyVideoEncoder(torva::IKivEncoder* encoder);

// Pictures of the video type come from the allocator. Null when none was made.
torva::IKivDecoder* TorvaKivCreateVideoDecoder(uint32_t video_type, uint32_t codec_type, int32_t try_hardware,
                                               torva::IKivVideoDecoderSink* sink,
                                               torva::IKivVideoSampleAllocator* allocator);
void TorvaKivDestroyVideoDecoder(torva::IKivDecoder* decoder);

KivResult TorvaKivCreateColorspaceConverter(torva::IKivVideoColorspaceConverter** out);

}  // extern "C"

namespace torva {
KivResult TorvaKivCreateEncodeController(IKivEncodeController** out, KivEncodeControllerType type);
}
