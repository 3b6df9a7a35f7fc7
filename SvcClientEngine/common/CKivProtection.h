#pragma once

#include <cstdint>
#include <string>

namespace torva {

// Remembers, per program and across runs, that camera drivers are being probed: a flag that is still set at the
// next start tells that the last run died there.
class CKivProtection {
public:
    static constexpr const char* kDShow = "zel_dshow_protection";

    static bool GetValue();
    static void SetValue(const char* name, uint32_t value);
};

// Clears a flag when a probe is left, whichever way.
class CKivProtectionGuard {
public:
    explicit CKivProtectionGuard(const char* name) : m_name(name) {}
    CKivProtectionGuard(const CKivProtectionGuard&) = delete;
    CKivProtectionGuard& operator=(const CKivProtectionGuard&) = delete;
    ~CKivProtectionGuard() { CKivProtection::SetValue(m_name.c_str(), 0); }

private:
    std::string m_name;
};

}  // namespace torva
