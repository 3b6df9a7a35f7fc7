#include "CKivHwProtectionGuard.h"

#include <atomic>
#include <string>

#include "CKivProtection.h"
#include "KivLasting.h"

namespace torva {

namespace {

constexpr uint32_t kWaitMs = 5000;

CRequestTurn& GetTurn() {
    static KivLasting<CRequestTurn> turn;
    return *turn;
}

std::atomic<bool> g_hangs{false};  // somebody has waited in vain: no need for others to do so

}  // namespace

CKivHwProtectionGuard::CKivHwProtectionGuard(const char* reader)
    : m_turn(GetTurn(), g_hangs ? 0 : kWaitMs),
      m_allowed(m_turn && !CKivProtection::GetValue(CKivProtection::kHardware,
                                                    std::string(reader) + "::GetValue value=")) {
    g_hangs = !m_turn;
    if (m_allowed) CKivProtection::SetValue(CKivProtection::kHardware, 1);
}

CKivHwProtectionGuard::~CKivHwProtectionGuard() {
    if (m_allowed) CKivProtection::SetValue(CKivProtection::kHardware, 0);
}

}  // namespace torva
