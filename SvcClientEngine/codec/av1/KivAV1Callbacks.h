#pragma once

#include "CKivAV1Jobs.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPictureView.h"
#include "qorenc.h"

namespace torva {

// What the AV1 encoder library calls for memory, log lines and jobs. Both objects must outlive its encoder.
AV1CallbackBlock KivMakeAV1Callbacks(IKivVideoSampleAllocator& pool, CKivAV1Jobs& jobs);

// A picture for the library, which holds the sample until KivFreeAV1Picture. Null: it isn't aligned.
AV1Picture* KivWrapSampleAsAV1Picture(IKivVideoSample* sample);
void KivFreeAV1Picture(AV1Picture* picture);
bool KivIsAlignedForAV1(const KivPictureView& picture);

// Planes and rows lie where the library's blocks begin, and the last block has room.
constexpr uint32_t kAV1BlockWidth = 64;
constexpr uint32_t kAV1BlockHeight = 8;

}  // namespace torva
