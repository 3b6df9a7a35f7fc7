#pragma once

#include <cstddef>
#include <new>

namespace torva {

// A static object that needs no memory to begin and never ends, as threads may outlive the others.
template <class T>
class KivLasting {
public:
    KivLasting() { new (m_room) T; }
    KivLasting(const KivLasting&) = delete;
    T& operator*() { return *std::launder(reinterpret_cast<T*>(m_room)); }

private:
    alignas(T) std::byte m_room[sizeof(T)];
};

}  // namespace torva
