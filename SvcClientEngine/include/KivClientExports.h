#pragma once

// What hosts call to start the library and to make its objects. Each object comes with one reference for the
// caller. Where this build can't make one yet, the out-pointer is cleared and a failure is answered. Settings
// and questions are in KivClientSettings.h.

#include "IKivDecoder.h"
#include "IKivEncodeController.h"
#include "IKivEncoder.h"
#include "IKivTorvaInterface.h"
#include "IKivVideoColorspaceConverter.h"
#include "KivContentType.h"

namespace kivLjbig2 {
class ikiv_jbig2Dec;
class ikiv_jbig2Enc;
}  // namespace kivLjbig2

namespace torva {

class IKivAIBasedContentDetectionEngine;
class IKivEngine;
class IKivImageDecoder;
class IKivMultiVideoProcessing;
class IKivPortraitFilter;
class IKivTranscoderEngine;
class IKivVideoGestureFilter;
class IKivVideoProcessing;
class IKivVideoRenderer;
class IKivVideoSampleAllocator;
struct CKivEncoderCreateParam;

}  // namespace torva

extern "C" {

// Start and end of the library; calls are counted. Flag bit 0: cameras may use both capture frameworks. The
// last TorvaKivUninit waits up to 1.2 s for cameras that are still held or being closed.
KivResult TorvaKivInit(uint32_t flags);
KivResult TorvaKivUninit();

// Calls
KivResult TorvaKivCreateEngine(torva::IKivEngine** out);
KivResult KivCreateTranscoderEngine(torva::IKivTranscoderEngine** out);

// Cameras; torva::setInjectHook replaces them. The allocator may be null, and with DirectShow the format too.
// The only kind of notifier is 0.
KivResult TorvaKivCreateVideoCapEngine(torva::IKivVideoCapDevice* device, const torva::KivVideoFormat* format,
                                       torva::IKivVideoSampleAllocator* allocator,
                                       torva::IKivVideoCapEngine** out);
KivResult TorvaKivCreateEnumVideoCapDevice(uint32_t reserved, torva::IKivEnumVideoCapDevice** out);
KivResult TorvaKivCreateVideoCapDevicesNotifier(uint32_t kind, torva::IKivVideoCapDevicesNotifierSink* sink,
                                                torva::IPnUnknown** out);

// Renderers: in a window (its HWND), and without one.
KivResult TorvaKivCreateVideoRenderer(void* window, torva::IKivVideoRenderer** out);
KivResult TorvaKivCreateWindowLessVideoRenderer(torva::IKivVideoRenderer** out);

// What happens to pictures on their way. Allocators may be null.
KivResult TorvaKivCreateVideoProcessing(uint32_t video_type, torva::IKivVideoSampleAllocator* allocator,
                                        torva::IKivVideoProcessing** out, bool reserved);
KivResult TorvaKivCreateMultiVideoProcessing(uint32_t video_type, torva::IKivVideoSampleAllocator* allocator,
                                             torva::IKivMultiVideoProcessing** out);
KivResult TorvaKivCreatePortraitFilter(torva::IKivPortraitFilter** out, bool flag);
KivResult TorvaKivCreateGestureFilter(torva::IKivVideoGestureFilter** out);
KivResult TorvaKivCreateImageDecoder(torva::IKivImageDecoder** out, uint32_t image_type, bool media_library);
KivResult KivCreateAiBasedContentDetectionEngine(torva::IKivAIBasedContentDetectionEngine** out,
                                                 torva::KivContentTypeCallback callback, void* context,
                                                 uint32_t call_id);
KivResult TorvaKivCreateColorspaceConverter(torva::IKivVideoColorspaceConverter** out);

// *ware_type: 0 a software, 1 a hardware, 2 a multi encoder; out the kind that was made. Null when none was.
torva::IKivEncoder* TorvaKivCreateVideoEncoder(const torva::KivEncodeParam* param, uint32_t* ware_type,
                                               torva::IKivEncoderSink* sink,
                                               const torva::CKivEncoderCreateParam* create_param);
void TorvaKivDestroyVideoEncoder(torva::IKivEncoder* encoder);

// Pictures of the video type come from the allocator; null: the engine's own. Null when none was made.
torva::IKivDecoder* TorvaKivCreateVideoDecoder(uint32_t video_type, uint32_t codec_type, int32_t try_hardware,
                                               torva::IKivVideoDecoderSink* sink,
                                               torva::IKivVideoSampleAllocator* allocator);
void TorvaKivDestroyVideoDecoder(torva::IKivDecoder* decoder);

// The pixel framework and the mask coder, whose headers lie with them: kivvp/IKivVP.h and
// jbig2_generic_region_compression/src/ikiv_jbig2.h. They answer 0, or anything else when they fail.
int32_t KivCreateVP(void** out, uint32_t version);
int32_t KivDestroyVP(void* handle, uint32_t version);  // the version that it was made with
int32_t createKivJbig2Dec(kivLjbig2::ikiv_jbig2Dec** out);
int32_t deleteKivJbig2Dec(kivLjbig2::ikiv_jbig2Dec* decoder);
int32_t createKivJbig2Enc(kivLjbig2::ikiv_jbig2Enc** out);
int32_t deleteKivJbig2Enc(kivLjbig2::ikiv_jbig2Enc* encoder);

}  // extern "C"

namespace torva {

// COM for a thread that uses cameras or renderers; the one whose TorvaKivInit started the library has it. 0, or
// 1 when the thread had it before; each is ended by a call of its own.
KivResult TorvaKivInitThreadContext();
KivResult TorvaKivUninitThreadContext();

KivResult TorvaKivCreateEncodeController(IKivEncodeController** out, KivEncodeControllerType type);

}  // namespace torva
