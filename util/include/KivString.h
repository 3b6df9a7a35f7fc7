#pragma once

#include <string>

#include "windows.h"

// Wide texts are UTF-16 on every system.
using KivWString = std::basic_string<WCHAR>;
#define KIV_W(text) u##text
