#pragma once

#include <mutex>
#include <utility>

namespace torva {

// A record that threads read and write whole. Its lock is a leaf.
template <class T>
class KivGuarded {
public:
    KivGuarded() = default;
    explicit KivGuarded(const T& value) : m_value(value) {}

    T Get() const {
        const std::lock_guard lock(m_mutex);
        return m_value;
    }
    void Set(const T& value) {
        const std::lock_guard lock(m_mutex);
        m_value = value;
    }
    // Runs the function on the value and gives its answer; it calls nobody.
    template <class Function>
    auto Use(Function function) {
        const std::lock_guard lock(m_mutex);
        return function(m_value);
    }

private:
    mutable std::mutex m_mutex;
    T m_value{};
};

}  // namespace torva
