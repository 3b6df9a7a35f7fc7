#pragma once

#include <string>

namespace torva {

// Where the neural-network runtime lies: in the host's folder, or in "x64" beside the program.
std::string GetVrkLibraryPath();
bool KivHasVrk(const std::string& folder);

}  // namespace torva
