#pragma once

#include "CDrawLevels.h"
#include "IPnUnknown.h"
#include "KoMutex.h"

namespace torva {

// A renderer's lock. Hosts take it too, between Lock and UnLock, and call the renderer there.
class CDrawingLock {
public:
    CDrawingLock(IPnUnknown& renderer, const CDrawLevels& drawers) : m_renderer(renderer), m_drawers(drawers) {}

    void Lock() { m_mutex.Lock(); }
    void UnLock() { m_mutex.UnLock(); }

    // The renderer's own hold, for a scope. It keeps the renderer: a window's messages may come in there, and
    // the host's last reference go.
    class Hold {
    public:
        explicit Hold(CDrawingLock& lock);
        ~Hold();
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

    private:
        friend class CDrawingLock;

        const KivPtr<IPnUnknown> m_renderer;
        CDrawingLock& m_lock;
        Hold* const m_outer;  // of the same thread
        const void* m_pause = nullptr;
    };

    // For the time of a call to the host's window procedure. Where a drawer makes its device on this thread the
    // window is told of it, and the host may want a lock whose holder waits for the renderer. So what renderers
    // hold around such drawers is given back; what the host holds stays.
    class Pause {
    public:
        Pause();
        ~Pause();
        Pause(const Pause&) = delete;
        Pause& operator=(const Pause&) = delete;
    };

private:
    IPnUnknown& m_renderer;
    const CDrawLevels& m_drawers;
    CKoMutexThreadRecursive m_mutex;
};

}  // namespace torva
