#pragma once

#include <cstdint>
#include <optional>

#include "KivString.h"

namespace torva {

// What a file tells of itself, if it does; a missing one gives that log line.
std::optional<VS_FIXEDFILEINFO> KivReadFileInfo(const KivWString& path, int32_t level, const char* missing);

// Product version of a library in the system's folder; false: there is none, or it doesn't tell.
bool GetSystemDLLVersion(const WCHAR* name, uint32_t& major, uint32_t& minor, uint32_t& build);
bool GetKernel32Version(uint32_t& major, uint32_t& minor, uint32_t& build);  // the system's own

bool KivIsMLSupported();  // the system can run the engine's neural networks

}  // namespace torva
