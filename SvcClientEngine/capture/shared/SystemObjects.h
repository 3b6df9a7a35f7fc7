#pragma once

#include <string>

#include "KivSystemObject.h"

namespace torva {

std::string KivGuidText(const GUID& guid);

}  // namespace torva
