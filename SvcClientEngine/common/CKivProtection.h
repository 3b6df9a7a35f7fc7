#pragma once

#include <cstdint>
#include <string_view>

namespace torva {

// Remembers, per program and across runs, that a driver is being tried: a flag that is still set at the next
// start tells that the last run died there.
class CKivProtection {
public:
    static constexpr const char* kDShow = "zel_dshow_protection";
    static constexpr const char* kHardware = "zel_hw_protection";  // graphics adapters' encoders

    static bool GetValue() {
        return GetValue(kDShow, "CKivProtection::GetValue key=zel_dshow_protection value=");
    }
    static bool GetValue(const char* name, std::string_view log_text);  // before the value
    static void SetValue(const char* name, uint32_t value);
};

// Clears a flag when a probe is left, whichever way.
class CKivProtectionGuard {
public:
    explicit CKivProtectionGuard(const char* name) : m_name(name) {}
    CKivProtectionGuard(const CKivProtectionGuard&) = delete;
    CKivProtectionGuard& operator=(const CKivProtectionGuard&) = delete;
    ~CKivProtectionGuard() { CKivProtection::SetValue(m_name, 0); }

private:
    const char* const m_name;
};

}  // namespace torva
