#pragma once

#include <cstddef>
#include <new>

// A static object that never ends, as threads may outlive the others. It needs no memory to begin.
template <class T>
class KivLasting {
public:
    template <class... Arguments>
    explicit KivLasting(const Arguments&... arguments) {
        new (m_room) T(arguments...);
    }
    KivLasting(const KivLasting&) = delete;
    T& operator*() { return *std::launder(reinterpret_cast<T*>(m_room)); }

private:
    alignas(T) std::byte m_room[sizeof(T)];
};
