#pragma once

#include <memory>

#include "KivPictureView.h"
#include "lumvex.h"

namespace torva {

struct KivVideoProcessDeleter {
    void operator()(IVideoProcess* instance) const { DestroyVideoProcess(instance); }
};
using KivVideoProcessPtr = std::unique_ptr<IVideoProcess, KivVideoProcessDeleter>;

// An instance of the video-processing library whose lines reach the log under its owner's name. Null when the
// library gives none: *result says why, where it is wanted, and the log elsewhere.
KivVideoProcessPtr KivCreateVideoProcess(void* owner, int32_t* result = nullptr);

// A picture as the library takes it.
VPPictureInfo KivDescribeForVideoProcess(const KivPictureView& picture);
// A picture that the library has put into memory of its own.
KivPictureView KivViewAnswer(uint32_t video_type, const VPPictureInfo& answer);

}  // namespace torva
