#pragma once

#include <new>

#include "KivResult.h"

namespace torva {

// Runs a function for a host, to whom a failed allocation is a result and never an exception.
template <class Result, class Function>
Result KivCatchNoMemory(Result no_memory, Function function) {
    try {
        return function();
    } catch (const std::bad_alloc&) {
        return no_memory;
    }
}

// The answer of a factory for objects that this build doesn't have.
template <class Interface>
KivResult KivNotMade(Interface** out, KivResult result) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return result;
}

}  // namespace torva
