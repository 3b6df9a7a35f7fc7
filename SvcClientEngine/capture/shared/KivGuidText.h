#pragma once

#include <string>

#include "objbase.h"

namespace torva {

std::string KivGuidText(const GUID& guid);

}  // namespace torva
