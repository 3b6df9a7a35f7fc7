#pragma once

#include "combaseapi.h"
#include "objbase.h"

namespace torva {

// Begins COM for a thread that works with the system's objects, and ends it if that thread is the one to
// destroy this; no other thread's may be ended.
class KivComScope {
public:
    // The engine's own threads dispatch no messages, so they are for COINIT_MULTITHREADED.
    explicit KivComScope(DWORD mode) : m_result(CoInitializeEx(nullptr, mode)) {}
    KivComScope(const KivComScope&) = delete;
    KivComScope& operator=(const KivComScope&) = delete;
    ~KivComScope() {
        if (SUCCEEDED(m_result) && m_thread == GetCurrentThreadId()) CoUninitialize();
    }

    HRESULT GetResult() const { return m_result; }

private:
    const HRESULT m_result;
    const DWORD m_thread = GetCurrentThreadId();
};

}  // namespace torva
