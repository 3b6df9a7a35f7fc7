#pragma once

#include <cstdint>
#include <functional>

#include "KivCatchNoMemory.h"
#include "windows.h"

namespace torva {

// Begins a thread for calls in which a driver may hang; it has COM. What the call uses must live as long as the
// driver likes. Gives the thread's handle, which is the caller's to close; null: there is no thread.
HANDLE KivBeginDriverThread(std::function<void()> call);

// For those who leave something behind that comes back to this code, as such a thread when its call returns:
// the library is never unloaded.
void KivStayLoaded();

// Waits for such a thread, or an event of its. False: it is left behind.
bool KivAwaitDriver(HANDLE object, uint32_t limit_ms);

// Makes such a call and waits for it, up to the limit. Without a thread, or memory for one, it is made on this
// one.
template <class Call>
void KivCallDriver(const Call& call, uint32_t limit_ms) {
    const HANDLE thread = KivCatchNoMemory(HANDLE{}, [&] { return KivBeginDriverThread(call); });
    if (!thread) return call();
    KivAwaitDriver(thread, limit_ms);
    CloseHandle(thread);
}

}  // namespace torva
