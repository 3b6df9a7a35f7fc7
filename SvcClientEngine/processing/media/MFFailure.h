#pragma once

#include "KivLog.h"
#include "objbase.h"

namespace torva {

// Whether a call failed, which the log is told then.
inline bool MFFailed(HRESULT result, const char* line) {
    if (SUCCEEDED(result)) return false;
    KivLog(0, line, ",hr=", result);
    return true;
}

}  // namespace torva
