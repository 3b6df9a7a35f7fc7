#pragma once

#include <cstddef>
#include <utility>

// Owns one reference to a counted object. Interfaces pass raw pointers; everything behind them keeps a KivPtr.
template <class T>
class KivPtr {
public:
    KivPtr() = default;
    KivPtr(std::nullptr_t) {}
    explicit KivPtr(T* object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    KivPtr(const KivPtr& other) : KivPtr(other.m_object) {}
    KivPtr(KivPtr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    template <class U>
    KivPtr(const KivPtr<U>& other) : KivPtr(static_cast<T*>(other.Get())) {}
    template <class U>
    KivPtr(KivPtr<U>&& other) noexcept : m_object(other.Detach()) {}
    ~KivPtr() { Reset(); }

    KivPtr& operator=(KivPtr other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }

    void Reset() {
        if (T* object = std::exchange(m_object, nullptr)) object->Release();
    }
    T* Get() const { return m_object; }
    // Hands the reference to the caller.
    [[nodiscard]] T* Detach() { return std::exchange(m_object, nullptr); }
    // For functions that fill an out-pointer with a reference of the caller's own.
    [[nodiscard]] T** Out() {
        Reset();
        return &m_object;
    }

    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    template <class U>
    bool operator==(const KivPtr<U>& other) const {
        return m_object == other.Get();
    }
    bool operator==(const T* object) const { return m_object == object; }

private:
    template <class U>
    friend KivPtr<U> KivAdopt(U* object);

    T* m_object = nullptr;
};

template <class T>
KivPtr(T*) -> KivPtr<T>;

// Takes over a reference that the caller already holds.
template <class T>
KivPtr<T> KivAdopt(T* object) {
    KivPtr<T> pointer;
    pointer.m_object = object;
    return pointer;
}
