#pragma once

#include <mfxvideo.h>

// What an asynchronous call left to do. Whoever waits for it does it, so that the caller's memory is used as
// late as a real device may use it.
struct _mfxSyncPoint {
    virtual mfxStatus Finish() = 0;
    bool pending = false;

protected:
    ~_mfxSyncPoint() = default;
};
