#include "KivEncoderMakers.h"

#include "CKivAV1Encoder.h"
#include "CKivH264SvcEncoder.h"
#include "CreateKivHWEncoder.h"

namespace torva {

const KivEncoderMakers kKivEncoderMakers{CreateKivH264Encoder, CreateKivAV1Encoder, CreateKivHWEncoder};

}  // namespace torva
