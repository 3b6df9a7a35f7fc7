#pragma once

#include "IKivEncoder.h"

namespace torva {

// The H.264 encoder of the graphics adapter whose runtime start-up found, Intel's first. Null: there is none,
// or it doesn't start.
IKivEncoder* CreateKivHWEncoder(const KivEncodeParam* param, IKivEncoderSink* sink);

}  // namespace torva
