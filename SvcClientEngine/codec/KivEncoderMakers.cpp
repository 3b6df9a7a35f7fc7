#include "KivEncoderMakers.h"

#include "CKivH264SvcEncoder.h"

namespace torva {
namespace {

IKivEncoder* MakeNone(const KivEncodeParam*, IKivEncoderSink*) {
    return nullptr;
}

}  // namespace

const KivEncoderMakers kKivEncoderMakers{CreateKivH264Encoder, MakeNone, MakeNone};

}  // namespace torva
