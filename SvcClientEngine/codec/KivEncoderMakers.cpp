#include "KivEncoderMakers.h"

#include "CKivAV1Encoder.h"
#include "CKivH264SvcEncoder.h"

namespace torva {

const KivEncoderMakers kKivEncoderMakers{CreateKivH264Encoder, CreateKivAV1Encoder, nullptr};

}  // namespace torva
