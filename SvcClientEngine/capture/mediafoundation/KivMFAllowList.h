#pragma once

#include <string>

namespace torva {

// Whether cameras of this machine, whose model is given, are to be used through Media Foundation.
bool KivCheckInMFAllowList(const std::string& model);

}  // namespace torva
