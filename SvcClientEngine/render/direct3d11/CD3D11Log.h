#pragma once

#include <string_view>

#include "KivLog.h"
#include "objbase.h"

namespace torva {

// A result as the drawer's lines have it: -2005270523(0x887a0005).
struct KivShownResult {
    HRESULT value;
};
inline CKoTextFormator& operator<<(CKoTextFormator& line, KivShownResult result) {
    return line << result.value << "(" << KivHex(static_cast<uint32_t>(result.value)) << ")";
}

// The lines of a drawer's parts end with the drawer, as its own do.
class CD3D11Log {
public:
    explicit CD3D11Log(const void* drawer) : m_drawer(drawer) {}

    template <class... Values>
    void Write(int32_t level, const Values&... values) const {
        KivLog(level, values..., " [this=", m_drawer, "]");
    }
    // Whether a call of the system succeeded; if not there is a line about it.
    bool Check(HRESULT result, std::string_view failure) const {
        if (SUCCEEDED(result)) return true;
        Report(1, failure, result);
        return false;
    }
    void Report(int32_t level, std::string_view event, HRESULT result) const {
        Write(level, event, event.ends_with("hr = ") ? "" : " hr = ", KivShownResult{result});
    }

private:
    const void* const m_drawer;
};

}  // namespace torva
