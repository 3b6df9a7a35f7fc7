#pragma once

#include "objbase.h"

namespace torva {

// A thread that works with the system's objects.
class KivComScope {
public:
    KivComScope() : m_thread(SUCCEEDED(CoInitialize(nullptr)) ? GetCurrentThreadId() : 0) {}
    KivComScope(const KivComScope&) = delete;
    KivComScope& operator=(const KivComScope&) = delete;
    ~KivComScope() {
        if (m_thread == GetCurrentThreadId()) CoUninitialize();
    }

private:
    const DWORD m_thread;  // 0: none
};

}  // namespace torva
