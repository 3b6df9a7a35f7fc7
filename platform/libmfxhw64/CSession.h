#pragma once

#include <memory>
#include <new>

#include <mfxvideo.h>

#include "CMfxDecoder.h"
#include "CMfxEncoder.h"
#include "DriverFault.h"

// One user of the runtime. The module keeps all of them, so that one which is left open goes with it.
struct _mfxSession {
    CMfxEncoder encoder;
    CMfxDecoder decoder;
};

mfxSession OpenSession();
mfxStatus CloseSession(mfxSession session);
bool IsOpen(mfxSession session);

// The head of every call: what tests order for it, by the entry point's name. A warning comes on top of the
// work, but for those two that tell of none.
template <class Call>
mfxStatus Answer(const std::optional<int32_t>& ordered, Call call) {
    const auto status = static_cast<mfxStatus>(ordered.value_or(MFX_ERR_NONE));
    const bool works = status > 0 && status != MFX_WRN_DEVICE_BUSY && status != MFX_WRN_IN_EXECUTION;
    if (ordered && !works) return status;
    try {
        const mfxStatus result = call();
        return result == MFX_ERR_NONE ? status : result;
    } catch (const std::bad_alloc&) {
        return MFX_ERR_MEMORY_ALLOC;
    }
}

template <class Call>
mfxStatus Enter(const char* name, mfxSession session, Call call) {
    const CDriverWork work;
    const auto ordered = TakeDriverFault(name);
    return IsOpen(session) ? Answer(ordered, call) : MFX_ERR_INVALID_HANDLE;
}
