#include "CreateKivHWEncoder.h"

#include "CKivAmfHWEncodeAdapter.h"
#include "CKivHWEncoder.h"
#include "CKivIntelHWEncodeAdapter.h"
#include "KivProcessState.h"

namespace torva {

IKivEncoder* CreateKivHWEncoder(const KivEncodeParam* param, IKivEncoderSink* sink) {
    KivPtr<IKivEncoder> encoder;
    if (KivGetProcessState().intel_runtime_exists) {
        encoder = KivPtr<IKivEncoder>(new CKivHWEncoder(CKivIntelHWEncodeAdapter::kTraits));
    } else if (KivGetProcessState().amd_runtime_exists) {
        encoder = KivPtr<IKivEncoder>(new CKivHWEncoder(CKivAmfHWEncodeAdapter::kTraits));
    }
    return encoder && encoder->Init(param, sink) == ZEL_S_OK ? encoder.Detach() : nullptr;
}

}  // namespace torva
