#include "KivClientExports.h"

#include "CKivEngineImp.h"
#include "CKivVideoColorspaceConverter.h"
#include "KivVideoDecoderFactory.h"
#include "KivVideoEncoderFactory.h"

using namespace torva;

KivResult TorvaKivCreateEngine(IKivEngine** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = KivPtr<IKivEngine>(new CKivEngineImp).Detach();
    return ZEL_S_OK;
}

IKivEncoder* TorvaKivCreateVideoEncoder(const KivEncodeParam* param, uint32_t* ware_type, IKivEncoderSink* sink,
                                        const CKivEncoderCreateParam* create_param) {
    return KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(param, ware_type, sink, create_param);
}

void TorvaKivDestroyVideoEncoder(IKivEncoder* encoder) {
    KivVideoEncoderFactory::GetInstance()->ReleaseVideoEncoder(&encoder);
}

IKivDecoder* TorvaKivCreateVideoDecoder(uint32_t video_type, uint32_t codec_type, int32_t try_hardware,
                                        IKivVideoDecoderSink* sink, IKivVideoSampleAllocator* allocator) {
    return KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(video_type, codec_type, try_hardware, sink,
                                                                     allocator, 0);
}

void TorvaKivDestroyVideoDecoder(IKivDecoder* decoder) {
    KivVideoDecoderFactory::GetInstance()->ReleaseVideoDecoder(&decoder);
}

KivResult TorvaKivCreateColorspaceConverter(IKivVideoColorspaceConverter** out) {
    return CreateColorspaceConverter(out);
}

KivResult torva::TorvaKivCreateEncodeController(IKivEncodeController** out, KivEncodeControllerType type) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = CreateEncodeController(type);
    return *out ? ZEL_S_OK : ZEL_E_OUTOFMEMORY;
}
