#pragma once

#include "IKivEncoder.h"

namespace torva {

// Makes an initialised encoder with one reference for the caller, or null.
using KivEncoderMaker = IKivEncoder* (*)(const KivEncodeParam* param, IKivEncoderSink* sink);

struct KivEncoderMakers {
    KivEncoderMaker h264;
    KivEncoderMaker av1;       // null: there are none
    KivEncoderMaker hardware;  // the same
};

extern const KivEncoderMakers kKivEncoderMakers;

}  // namespace torva
