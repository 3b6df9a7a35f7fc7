#pragma once

#include <stdexcept>
#include <string>

#include "KivFaults.h"
#include "objbase.h"

// What a test has ordered for that call: a result, or, under the name "<call> throws", the exception of a
// driver that broke down.
inline HRESULT TakeFault(const char* call) {
    if (KivTakeFault((std::string(call) + " throws").c_str())) throw std::runtime_error(call);
    return static_cast<HRESULT>(KivTakeFault(call));
}
