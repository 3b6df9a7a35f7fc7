#pragma once

#include "CKivModule.h"

namespace torva {

// The AV1 libraries. Like those of H.264 they are made by their first user and never end.
CKivSharedModule& KivAV1DecodeModule();
CKivSharedModule& KivAV1EncodeModule();

}  // namespace torva
