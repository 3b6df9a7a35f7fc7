#pragma once

#include "KivPictureView.h"

namespace torva {

// The engine converter's failures. Of each kind one in 30 is logged.

void TraceUnsupportedTarget(uint32_t target_type);
void TraceUnsupportedSource(uint32_t target_type, const KivPictureView& source);
void TraceDirectFailure(uint32_t target_type, int32_t result, const KivPictureView& source);
// Of the first step into I420 or the second out of it.
void TraceStepFailure(uint32_t target_type, bool second, int32_t result, const KivPictureView& source);
void TracePackFailure(int32_t result, const KivPictureView& source);

}  // namespace torva
