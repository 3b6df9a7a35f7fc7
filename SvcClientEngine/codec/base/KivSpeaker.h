#pragma once

#include "KivLog.h"
#include "ZELIdentity.h"

namespace torva {

// Ends a log line with the object that speaks.
struct KivThis {
    const void* object;
};
inline CKoTextFormator& operator<<(CKoTextFormator& line, KivThis speaker) {
    return line << " [this=" << speaker.object << "]";
}

// The same behind the call that the object belongs to: KivLog(2, "Init end,", m_Speaker).
struct KivSpeaker {
    const zel::ZELIdentity& identity;
    const void* object;
};
inline CKoTextFormator& operator<<(CKoTextFormator& line, const KivSpeaker& speaker) {
    return line << speaker.identity.IdentityToString() << KivThis{speaker.object};
}

}  // namespace torva
