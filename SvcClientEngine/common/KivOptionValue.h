#pragma once

namespace torva {

// Options and parameters come as pointers to values of their own type.
template <class T>
const T& As(const void* value) {
    return *static_cast<const T*>(value);
}

}  // namespace torva
