#pragma once

#include <utility>

#include "CKivModule.h"

namespace torva {

// One user's share of a library that is loaded at run time: held from Acquire to Release, or to the end of this
// object. It belongs to its user and takes no lock.
class CKivModuleUse {
public:
    explicit CKivModuleUse(CKivSharedModule& library) : m_library(library) {}
    CKivModuleUse(const CKivModuleUse&) = delete;
    CKivModuleUse& operator=(const CKivModuleUse&) = delete;
    ~CKivModuleUse() { Release(); }

    int32_t Acquire() {  // 0, or -1 without memory. A missing library shows in its entry points
        if (!m_held) m_held = m_library.Acquire() == 0;
        return m_held ? 0 : -1;
    }
    void Release() {
        if (std::exchange(m_held, false)) m_library.Release();
    }

    // False, and a null function, where the library has none of that name.
    template <class Function>
    bool Find(Function*& function, const char* name) const {
        function = m_held ? reinterpret_cast<Function*>(m_library->GetProcAddress(name)) : nullptr;
        return function != nullptr;
    }

private:
    CKivSharedModule& m_library;
    bool m_held = false;
};

}  // namespace torva
