#pragma once

#include "CRequestTurn.h"

namespace torva {

// Surrounds each start of a graphics adapter's encoder, on the thread that may hang in it. A value in the
// registry is 1 meanwhile: one that is found at another start tells that this one hangs or took the process
// with it, and no driver's encoder is started any more.
//
// One driver starts at a time. Others wait five seconds at most, and are refused if it is still busy then.
class CKivHwProtectionGuard {
public:
    explicit CKivHwProtectionGuard(const char* reader);  // who asks, for the log
    CKivHwProtectionGuard(const CKivHwProtectionGuard&) = delete;
    CKivHwProtectionGuard& operator=(const CKivHwProtectionGuard&) = delete;
    ~CKivHwProtectionGuard();

    bool IsAllowed() const { return m_allowed; }

private:
    const CRequestTurn::Hold m_turn;
    const bool m_allowed;
};

}  // namespace torva
