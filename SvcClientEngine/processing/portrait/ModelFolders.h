#pragma once

#include <string>

namespace torva {

// Where the host process finds what it runs: folders that the program has set, or those beside it. UTF-8.
std::string GetEffectsModelFolder();
std::string GetRuntimeFolder();  // of vrk.dll

}  // namespace torva
