#include "CKivAIBasedContentDetectionWrapper.h"
#include "CKivExportTrace.h"
#include "CKivImageDecoder.h"
#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoComposite.h"
#include "CKivVideoProcessing.h"
#include "CKivWinVideoGestureFilter.h"
#include "CKivWinVideoPortraitFilter.h"
#include "IKivImageDecoder.h"
#include "IKivVP.h"
#include "KivCatchNoMemory.h"
#include "KivClientExports.h"
#include "KivImageDecoders.h"
#include "KivStartup.h"
#include "KivVideoDecoderFactory.h"
#include "KivVideoEncoderFactory.h"
#include "KivVideoRenderers.h"

using namespace torva;

namespace {

KivResult DecodeStillPicture(uint32_t image_type, const uint8_t* data, uint32_t length,
                             const StillImageRoom& get_room) {
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        const KivPtr decoder(new CKivImageDecoder(kKivStillImage));
        return decoder->ProcessInto(image_type, data, static_cast<int32_t>(length), get_room);
    });
}

}  // namespace

KivResult TorvaKivCreateVideoRenderer(void* window, IKivVideoRenderer** out) {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::TorvaKivCreateVideoRenderer", 815, "hRenderWnd", window,
                                "ppVideoRenderer", out);
    return window ? CreateVideoRenderer(static_cast<HWND>(window), out) : ZEL_E_INVALIDARG;
}

KivResult TorvaKivCreateWindowLessVideoRenderer(IKivVideoRenderer** out) {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::TorvaKivCreateWindowLessVideoRenderer", 845, "ppVideoRenderer",
                                out);
    return CreateWindowLessVideoRenderer(out);
}

KivResult TorvaKivCreateVideoProcessing(uint32_t video_type, IKivVideoSampleAllocator* allocator,
                                        IKivVideoProcessing** out, bool reserved) {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::TorvaKivCreateVideoProcessing", 908, "videotype", video_type,
                                "pVideoSampleAllocator", allocator, "ppProcessing", out, "bLutraHW", reserved);
    const auto pool = KivChooseSamplePool(allocator);
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY,
                            [&] { return CreateVideoProcessing(video_type, pool.Get(), out); });
}

KivResult TorvaKivCreateMultiVideoProcessing(uint32_t video_type, IKivVideoSampleAllocator* allocator,
                                             IKivMultiVideoProcessing** out) {
    const auto pool = KivChooseSamplePool(allocator);
    return CreateMultiVideoProcessing(video_type, pool, DecodeStillPicture, out);
}

KivResult TorvaKivCreatePortraitFilter(IKivPortraitFilter** out, bool) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_FAIL, [&] { return CreatePortraitFilter(KivGetSystemSamplePool(), out); });
}

KivResult TorvaKivCreateGestureFilter(IKivVideoGestureFilter** out) {
    return CreateGestureFilter(out);
}

KivResult TorvaKivCreateImageDecoder(IKivImageDecoder** out, uint32_t image_type, bool media_library) {
    return CreateImageDecoder(out, image_type, media_library);
}

KivResult KivCreateAiBasedContentDetectionEngine(IKivAIBasedContentDetectionEngine** out,
                                                 KivContentTypeCallback callback, void* context,
                                                 uint32_t call_id) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        CContentJudge::Callback report;
        if (callback && context) report = [=](uint32_t content_type) { callback(context, content_type); };
        KivPtr engine(new CKivAIBasedContentDetectionWrapper(std::move(report), call_id));
        engine->FollowStore();
        engine->Init();  // the host may call it again
        *out = engine.Detach();
        return ZEL_S_OK;
    });
}

KivResult TorvaKivCreateColorspaceConverter(IKivVideoColorspaceConverter** out) {
    return CreateColorspaceConverter(out);
}

IKivEncoder* TorvaKivCreateVideoEncoder(const KivEncodeParam* param, uint32_t* ware_type, IKivEncoderSink* sink,
                                        const CKivEncoderCreateParam* create_param) {
    return KivCatchNoMemory<IKivEncoder*>(nullptr, [&] {
        return KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(param, ware_type, sink, create_param);
    });
}

void TorvaKivDestroyVideoEncoder(IKivEncoder* encoder) {
    KivVideoEncoderFactory::GetInstance()->ReleaseVideoEncoder(&encoder);
}

IKivDecoder* TorvaKivCreateVideoDecoder(uint32_t video_type, uint32_t codec_type, int32_t try_hardware,
                                        IKivVideoDecoderSink* sink, IKivVideoSampleAllocator* allocator) {
    const auto pool = KivChooseSamplePool(allocator);
    if (!pool) return nullptr;
    return KivCatchNoMemory<IKivDecoder*>(nullptr, [&] {
        return KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(video_type, codec_type, try_hardware,
                                                                         sink, pool.Get(), 0);
    });
}

void TorvaKivDestroyVideoDecoder(IKivDecoder* decoder) {
    KivVideoDecoderFactory::GetInstance()->ReleaseVideoDecoder(&decoder);
}

KivResult torva::TorvaKivCreateEncodeController(IKivEncodeController** out, KivEncodeControllerType type) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = CreateEncodeController(type);
    return *out ? ZEL_S_OK : ZEL_E_OUTOFMEMORY;
}

int32_t KivCreateVP(void** out, uint32_t version) {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::KivCreateVP", 830, "h", out, "version", version);
    constexpr auto kFailed = static_cast<int32_t>(ZEL_E_PLATFORM);
    return out ? KivCatchNoMemory(kFailed, [&] { return CreateVpInterface(out, version); }) : kFailed;
}

int32_t KivDestroyVP(void* handle, uint32_t version) {
    static std::atomic<uint32_t> calls{0};
    const CKivExportTrace trace(calls, "torva::KivDestroyVP", 839, "h", handle, "version", version);
    return DestroyVpInterface(handle, version);
}
