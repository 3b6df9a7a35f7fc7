#pragma once

#include <cstdint>

namespace kivtest {

// To a counted object: a pool has one for each sample that is out, too.
template <class Object>
uint32_t CountReferences(Object& object) {
    object.AddRef();
    return object.Release();
}

}  // namespace kivtest
