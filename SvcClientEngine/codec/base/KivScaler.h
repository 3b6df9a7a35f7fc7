#pragma once

#include "KivVideoProcess.h"

namespace torva {

struct KivScalerDeleter {
    void operator()(IVideoProcess* scaler) const {
        scaler->Uninit(VP_METHOD_SCALE);
        DestroyVideoProcess(scaler);
    }
};
using KivScalerPtr = std::unique_ptr<IVideoProcess, KivScalerDeleter>;

// The instance of the video-processing library that scales an encoder's pictures, set up for VP_METHOD_SCALE.
// Null when the library gives none.
KivScalerPtr KivCreateScaler(void* encoder);

}  // namespace torva
