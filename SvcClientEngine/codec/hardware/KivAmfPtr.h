#pragma once

#include <utility>

namespace torva {

// Owns one reference to an object of the AMD runtime.
template <class T>
class KivAmfPtr {
public:
    KivAmfPtr() = default;
    KivAmfPtr(const KivAmfPtr&) = delete;
    KivAmfPtr& operator=(const KivAmfPtr&) = delete;
    ~KivAmfPtr() { Reset(); }

    void Reset() {
        if (T* object = std::exchange(m_object, nullptr)) object->Release();
    }
    T* Get() const { return m_object; }
    // For functions that fill an out-pointer with a reference.
    [[nodiscard]] T** Out() {
        Reset();
        return &m_object;
    }

    // Hands the reference to the caller.
    [[nodiscard]] T* Detach() { return std::exchange(m_object, nullptr); }

    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

private:
    T* m_object = nullptr;
};

}  // namespace torva
