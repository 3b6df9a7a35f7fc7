#pragma once

#include <cstdint>

#include "windows.h"

namespace torva {

// Product version of a library in the system's folder; false: there is none, or it doesn't tell.
bool GetSystemDLLVersion(const WCHAR* name, uint32_t& major, uint32_t& minor, uint32_t& build);
bool GetKernel32Version(uint32_t& major, uint32_t& minor, uint32_t& build);  // the system's own

bool KivIsMLSupported();  // the system can run the engine's neural networks

}  // namespace torva
