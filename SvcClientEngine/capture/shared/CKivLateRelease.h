#pragma once

#include <memory>

#include "KivPtr.h"
#include "KoThread.h"

namespace torva {

// Keeps an object and gives it back on the utility library's own thread, for those who may be on one where it
// must not end. Only the keeping takes memory.
class CKivLateRelease {
public:
    explicit CKivLateRelease(IPnUnknown* object) : m_event(std::make_unique<Event>(object)) {}
    CKivLateRelease(const CKivLateRelease&) = delete;
    CKivLateRelease& operator=(const CKivLateRelease&) = delete;
    ~CKivLateRelease() {
        IKoEvent* const event = m_event.release();  // stays as it is when the process ends
        if (AKoThread* const thread = GetThread(0)) KoGetEventQueue(thread)->PostEvent(event);
    }

private:
    struct Event final : IKoEvent {
        explicit Event(IPnUnknown* object) : kept(object) {}
        KivResult OnEventFire() override { return ZEL_S_OK; }

        const KivPtr<IPnUnknown> kept;
    };

    std::unique_ptr<Event> m_event;
};

}  // namespace torva
