#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "IPnUnknown.h"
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
        IKoEvent* const event = m_event.release();
        if (AKoThread* const thread = GetThread(0)) {
            KoGetEventQueue(thread)->PostEvent(event);
        } else {
            event->OnDestorySelf();
        }
    }

private:
    // Only its run gives the object back: an event that is refused is destroyed on the thread that posted it.
    // The process is ending then, and both stay where the leak checker finds them.
    struct Event final : IKoEvent {
        explicit Event(IPnUnknown* object) : kept(object) { kept->AddRef(); }
        KivResult OnEventFire() override {
            std::exchange(kept, nullptr)->Release();
            return ZEL_S_OK;
        }
        void OnDestorySelf() override {
            if (kept) {
                before = last.exchange(this);
            } else {
                delete this;
            }
        }

        IPnUnknown* kept;
        Event* before = nullptr;
        static inline std::atomic<Event*> last{nullptr};
    };

    std::unique_ptr<Event> m_event;
};

}  // namespace torva
