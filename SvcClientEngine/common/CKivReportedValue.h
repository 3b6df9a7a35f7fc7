#pragma once

#include <functional>
#include <optional>

namespace torva {

// A value of which somebody is told only the changes. Not locked.
template <class T, class Same = std::equal_to<T>>
class CKivReportedValue {
public:
    // True if this isn't what was told last; from now on it is.
    bool ChangesTo(const T& value) {
        if (m_last && Same()(*m_last, value)) return false;
        m_last = value;
        return true;
    }
    // The next value counts as a change, whatever it is.
    void Forget() { m_last.reset(); }
    const std::optional<T>& Last() const { return m_last; }

private:
    std::optional<T> m_last;
};

}  // namespace torva
