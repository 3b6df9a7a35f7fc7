#include "CKivHWDriver.h"

#include "CKivHwProtectionGuard.h"
#include "KivLog.h"

namespace torva {

void CKivHWDriver::Start() {
    const CKivHwProtectionGuard guard(m_traits.protection);
    if (!guard.IsAllowed()) KivLogThis(0, m_traits.name, "::Init crash or hang before!!!");
    m_answer.result = guard.IsAllowed() ? Open(record) : ZEL_E_FAIL;
}

void CKivHWDriver::Update() {
    m_answer.result = Apply(settings);
}

void CKivHWDriver::Encode() {
    m_answer.needs_key = !Submit(input) && input.key;
    m_answer.coded = Collect();
}

}  // namespace torva
