#include "KivEncoderMakers.h"

#include "CKivH264SvcEncoder.h"

namespace torva {

const KivEncoderMakers kKivEncoderMakers{CreateKivH264Encoder, nullptr, nullptr};

}  // namespace torva
