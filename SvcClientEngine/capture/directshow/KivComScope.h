#pragma once

#include "objbase.h"

namespace torva {

// A thread that works with the system's objects.
class KivComScope {
public:
    KivComScope() : m_begun(SUCCEEDED(CoInitialize(nullptr))) {}
    KivComScope(const KivComScope&) = delete;
    KivComScope& operator=(const KivComScope&) = delete;
    ~KivComScope() {
        if (m_begun) CoUninitialize();
    }

private:
    const bool m_begun;
};

}  // namespace torva
