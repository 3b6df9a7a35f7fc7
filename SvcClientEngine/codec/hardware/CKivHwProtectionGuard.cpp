#include "CKivHwProtectionGuard.h"

#include <string>

#include "CKivProtection.h"

namespace torva {

namespace {

constexpr uint32_t kWaitMs = 5000;

CRequestTurn& GetTurn() {
    static CRequestTurn& turn = *new CRequestTurn;
    return turn;
}

}  // namespace

CKivHwProtectionGuard::CKivHwProtectionGuard(const char* reader)
    : m_turn(GetTurn(), kWaitMs),
      m_allowed(m_turn && !CKivProtection::GetValue(CKivProtection::kHardware,
                                                    std::string(reader) + "::GetValue value=")) {
    if (m_allowed) CKivProtection::SetValue(CKivProtection::kHardware, 1);
}

CKivHwProtectionGuard::~CKivHwProtectionGuard() {
    if (m_allowed) CKivProtection::SetValue(CKivProtection::kHardware, 0);
}

}  // namespace torva
