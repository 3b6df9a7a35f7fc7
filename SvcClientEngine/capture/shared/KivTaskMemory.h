#pragma once

#include <memory>

#include "objbase.h"

namespace torva {

struct KivFreeTaskMemory {
    void operator()(void* memory) const { CoTaskMemFree(memory); }
};

// Memory that the system allocated for its caller.
template <class T>
using KivTaskMemory = std::unique_ptr<T, KivFreeTaskMemory>;

}  // namespace torva
