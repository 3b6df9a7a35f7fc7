#pragma once

#include "CKivEncoderCreateParam.h"
#include "IKivEncoder.h"

namespace torva {

enum KivEncoderWareType : uint32_t {
    KIV_ENCODER_SOFTWARE = 0,
    KIV_ENCODER_HARDWARE = 1,
    KIV_ENCODER_MULTI = 2,
    KIV_ENCODER_MULTI_SIMUL = 3,  // the same, as the send channel asks for it
};

// Makes every encoder. Where the wanted kind cannot be had, a software encoder takes its place.
class KivVideoEncoderFactory {
public:
    static KivVideoEncoderFactory* GetInstance();

    bool MakesHardwareEncoders() const;  // whether start-up found a graphics adapter's runtime

    // The encoder is initialised and has one reference for the caller; null when none could be made.
    // *ware_type: the kind wanted, out the kind made.
    IKivEncoder* CreateVideoEncoder(const KivEncodeParam* param, uint32_t* ware_type, IKivEncoderSink* sink,
                                    const CKivEncoderCreateParam* create_param);
    IKivEncoder* CreateSoftwareEncoder(const KivEncodeParam* param, IKivEncoderSink* sink);
    IKivEncoder* CreateHardwareEncoder(const KivEncodeParam* param, IKivEncoderSink* sink);
    void ReleaseVideoEncoder(IKivEncoder** encoder);  // and clears the caller's pointer
};

}  // namespace torva
