#pragma once

#include "ostra.h"

namespace torva {

// One of the system's own libraries, for as long as this lives. Not every system has it.
class CSystemLibrary {
public:
    explicit CSystemLibrary(const char* file) : m_module(zel_load_library_s(file, kSystemFolder, true)) {}
    CSystemLibrary(const CSystemLibrary&) = delete;
    CSystemLibrary& operator=(const CSystemLibrary&) = delete;
    ~CSystemLibrary() {
        if (m_module) zel_free_library_s(m_module);
    }

    HMODULE Get() const { return m_module; }
    // False, and a null function, where there is none of that name.
    template <class Function>
    bool Find(Function*& function, const char* name) const {
        function = m_module ? reinterpret_cast<Function*>(GetProcAddress(m_module, name)) : nullptr;
        return function != nullptr;
    }

private:
    static constexpr uint32_t kSystemFolder = 2;

    const HMODULE m_module;
};

}  // namespace torva
