#include "KivVideoEncoderFactory.h"

#include <utility>

#include "CKivAV1Encoder.h"
#include "CKivH264SvcEncoder.h"
#include "CKivMultiEncoder.h"
#include "CreateKivHWEncoder.h"
#include "KivEncodeParam.h"
#include "KivProcessState.h"

namespace torva {
namespace {

constexpr uint32_t kNoCodec = 0x10000000;

bool IsH264(uint32_t codec_type) {
    return codec_type == KIV_CODEC_H264 || codec_type == KIV_CODEC_H264_SCALABLE;
}

const void* Address(const void* object) {
    return object;
}

}  // namespace

KivVideoEncoderFactory* KivVideoEncoderFactory::GetInstance() {
    static KivVideoEncoderFactory factory;
    return &factory;
}

bool KivVideoEncoderFactory::MakesHardwareEncoders() const {
    const KivProcessState& state = KivGetProcessState();
    return state.intel_runtime_exists || state.amd_runtime_exists;
}

IKivEncoder* KivVideoEncoderFactory::CreateVideoEncoder(const KivEncodeParam* param, uint32_t* ware_type,
                                                        IKivEncoderSink* sink,
                                                        const CKivEncoderCreateParam* create_param) {
    if (!ware_type) return nullptr;
    KivLog(2, "KivVideoEncoderFactory::CreateVideoEncoder wareType = ", *ware_type);
    IKivEncoder* encoder = nullptr;
    switch (*ware_type) {
        case KIV_ENCODER_SOFTWARE:
            encoder = CreateSoftwareEncoder(param, sink);
            KivLogThis(2, "KivVideoEncoderFactory::CreateVideoEncoder create software encoder, pEncoder = ",
                       Address(encoder));
            return encoder;
        case KIV_ENCODER_HARDWARE:
            encoder = CreateHardwareEncoder(param, sink);
            if (encoder) {
                KivLogThis(2, "KivVideoEncoderFactory::CreateVideoEncoder create hardware encoder, pEncoder = ",
                           Address(encoder));
                return encoder;
            }
            encoder = CreateSoftwareEncoder(param, sink);
            *ware_type = KIV_ENCODER_SOFTWARE;
            KivLogThis(
                1,
                "KivVideoEncoderFactory::CreateVideoEncoder create hardware encoder failed, try to create "
                "software decoder again, pEncoder = ",
                Address(encoder));
            return encoder;
        case KIV_ENCODER_MULTI:
        case KIV_ENCODER_MULTI_SIMUL:
            encoder = CreateKivMultiEncoder(param, sink, create_param);
            if (encoder) {
                KivLogThis(2, "KivVideoEncoderFactory::CreateVideoEncoder create multi encoder, pEncoder = ",
                           Address(encoder), ", bEnableAV1 = ", create_param->bEnableAV1,
                           ", bHardWareAccelerator = ", create_param->bHardWareAccelerator);
                return encoder;
            }
            encoder = CreateSoftwareEncoder(param, sink);
            *ware_type = KIV_ENCODER_SOFTWARE;
            KivLogThis(1,
                       "KivVideoEncoderFactory::CreateVideoEncoder create multi encoder failed, try to create "
                       "software encoder again, pEncoder = ",
                       Address(encoder));
            return encoder;
        default:
            return nullptr;
    }
}

IKivEncoder* KivVideoEncoderFactory::CreateSoftwareEncoder(const KivEncodeParam* param, IKivEncoderSink* sink) {
    if (!param) return nullptr;
    const uint32_t codec_type = param->codec_array[0];
    if (IsH264(codec_type)) return CreateKivH264Encoder(param, sink);
    if (codec_type == KIV_CODEC_AV1) return CreateKivAV1Encoder(param, sink);
    KivLogThis(1, "KivVideoEncoderFactory::CreateSoftwareEncoder can't support the codec type - ", codec_type);
    return nullptr;
}

IKivEncoder* KivVideoEncoderFactory::CreateHardwareEncoder(const KivEncodeParam* param, IKivEncoderSink* sink) {
    if (!param) return nullptr;
    const uint32_t codec_type = param->codec_array[0];
    KivLog(2, "KivVideoEncoderFactory::CreateHardwareEncoder codec_array[0] = ", codec_type);
    if (IsH264(codec_type)) return CreateKivHWEncoder(param, sink);
    KivLogThis(1, "KivVideoEncoderFactory::CreateHardwareEncoder can't support the codec type - ", codec_type);
    return nullptr;
}

void KivVideoEncoderFactory::ReleaseVideoEncoder(IKivEncoder** encoder) {
    if (!encoder || !*encoder) return;
    uint32_t codec_type = kNoCodec;
    (*encoder)->GetCodecType(&codec_type);
    KivLogThis(2, "KivVideoEncoderFactory::ReleaseVideoEncoder release encoder, eCodecType = ", codec_type,
               ", pEncoder = ", Address(*encoder));
    (*encoder)->Uninit();
    std::exchange(*encoder, nullptr)->Release();
}

}  // namespace torva
