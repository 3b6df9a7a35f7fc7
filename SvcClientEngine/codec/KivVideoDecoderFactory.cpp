#include "KivVideoDecoderFactory.h"

#include <utility>

#include "CKivAV1Decoder.h"
#include "CKivH264SvcDecoder.h"
#include "CKivH264SvcParser.h"
#include "CKivHWDecodeAdapter.h"
#include "KivEncodeParam.h"

namespace torva {

KivVideoDecoderFactory* KivVideoDecoderFactory::GetInstance() {
    static KivVideoDecoderFactory factory;
    return &factory;
}

IKivDecoder* KivVideoDecoderFactory::CreateVideoDecoder(uint32_t video_type, uint32_t codec_type,
                                                        int32_t try_hardware, IKivVideoDecoderSink* sink,
                                                        IKivVideoSampleAllocator* allocator, uint8_t external) {
    if (try_hardware != 0) {
        if (IKivDecoder* decoder = CreateHardwareDecoder(video_type, codec_type, sink, allocator, external))
            return decoder;
        KivLogThis(1,
                   "KivVideoDecoderFactory::CreateVideoDecoder create hardware decoder failed, create software "
                   "decoder");
    }
    return CreateSoftwareDecoder(video_type, codec_type, sink, allocator);
}

IKivDecoder* KivVideoDecoderFactory::CreateSoftwareDecoder(uint32_t video_type, uint32_t codec_type,
                                                           IKivVideoDecoderSink* sink,
                                                           IKivVideoSampleAllocator* allocator) {
    KivPtr<IKivDecoder> decoder;
    const char* name = "CKivH264SvcDecoder";  // the parser's, too
    if (codec_type == KIV_CODEC_AV1) {
        decoder = KivPtr(new CKivAV1Decoder(allocator));
        name = "CKivAV1Decoder";
    } else if (codec_type > 1) {
        KivLogThis(0, "KivVideoDecoderFactory::CreateSoftwareDecoder, not support CodecType: ", codec_type);
        return nullptr;
    } else if (video_type == kKivParseOnly) {
        decoder = KivPtr(new CKivH264SvcParser(allocator));
    } else {
        decoder = KivPtr(new CKivH264SvcDecoder(allocator, s_reframing_maker));
    }
    KivLogThis(2, "KivVideoDecoderFactory::CreateSoftwareDecoder, new ", name,
               ", pDecoder=", static_cast<const void*>(decoder.Get()));
    if (decoder->Init(video_type, codec_type, 0, sink) == ZEL_S_OK) return decoder.Detach();
    KivLogThis(2, "KivVideoDecoderFactory::CreateSoftwareDecoder, ", name, " init fail");
    return nullptr;
}

IKivDecoder* KivVideoDecoderFactory::CreateHardwareDecoder(uint32_t video_type, uint32_t codec_type,
                                                           IKivVideoDecoderSink* sink,
                                                           IKivVideoSampleAllocator* allocator,
                                                           uint8_t external) {
    if (codec_type > 1) {
        KivLogThis(0,
                   "KivVideoDecoderFactory::CreateHardwareDecoder, we dont try to support HW for CodecType: ",
                   codec_type);
        return nullptr;
    }
    IKivDecoder* const decoder = CKivHWDecodeAdapter::AccquireMe(allocator);
    KivLogThis(2, "KivVideoDecoderFactory::CreateHardwareDecoder, AccquireHardwareDecoder, pDecoder=",
               static_cast<const void*>(decoder));
    if (!decoder) return nullptr;
    decoder->SetExternalDecoder(external);
    if (decoder->Init(video_type, codec_type, 1, sink) == ZEL_S_OK) return decoder;
    KivLogThis(2, "KivVideoDecoderFactory::CreateHardwareDecoder, HardwareDecoder init fail");
    CKivHWDecodeAdapter::DropMe(decoder);
    return nullptr;
}

void KivVideoDecoderFactory::ReleaseVideoDecoder(IKivDecoder** decoder) {
    if (!decoder) return;
    KivLogThis(2, "KivVideoDecoderFactory::ReleaseVideoDecoder, pDecoder=", static_cast<const void*>(*decoder));
    IKivDecoder* const released = std::exchange(*decoder, nullptr);
    if (!released) return;
    uint32_t hardware = 0;
    released->IsHWDecoder(&hardware);
    if (hardware == 1) {
        CKivHWDecodeAdapter::DropMe(released);
    } else {
        released->Release();
    }
}

}  // namespace torva
