#pragma once

#include "IKivVideoRenderer.h"
#include "windows.h"

namespace torva {

// ZEL_E_FAIL: it is no window, or nothing can be drawn here.
KivResult CreateVideoRenderer(HWND window, IKivVideoRenderer** out);
KivResult CreateWindowLessVideoRenderer(IKivVideoRenderer** out);

}  // namespace torva
