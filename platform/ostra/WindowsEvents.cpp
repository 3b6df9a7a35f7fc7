#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>

#include "KivFaults.h"
#include "KoTimedWait.h"
#include "windows.h"

// The operating system's events, threads and tick count: here, because they follow the mockable clock.

namespace {

struct Event {
    bool manual_reset;
    bool signalled;
    uint32_t users = 1;
};

// One lock for all events lets a thread wait for several.
std::mutex g_lock;
std::condition_variable g_changed;

Event* AsEvent(HANDLE handle) {
    if (!handle) SetLastError(ERROR_INVALID_HANDLE);
    return static_cast<Event*>(handle);
}

BOOL Signal(HANDLE handle, bool signalled) {
    Event* event = AsEvent(handle);
    if (!event) return FALSE;
    std::lock_guard lock(g_lock);
    event->signalled = signalled;
    if (signalled) g_changed.notify_all();
    return TRUE;
}

}  // namespace

HANDLE CreateEventW(LPSECURITY_ATTRIBUTES, BOOL manual_reset, BOOL signalled, LPCWSTR name) {
    if (name) {
        SetLastError(ERROR_NOT_SUPPORTED);
        return nullptr;
    }
    return new Event{manual_reset != FALSE, signalled != FALSE};
}

BOOL SetEvent(HANDLE event) {
    return Signal(event, true);
}
BOOL ResetEvent(HANDLE event) {
    return Signal(event, false);
}

DWORD WaitForSingleObject(HANDLE object, DWORD milliseconds) {
    return WaitForMultipleObjects(1, &object, FALSE, milliseconds);
}

DWORD WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL all, DWORD milliseconds) {
    if (count == 0 || count > MAXIMUM_WAIT_OBJECTS || !objects) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return WAIT_FAILED;
    }
    if (std::find(objects, objects + count, nullptr) != objects + count) {
        SetLastError(ERROR_INVALID_HANDLE);
        return WAIT_FAILED;
    }
    const auto signalled = [](HANDLE object) { return static_cast<Event*>(object)->signalled; };
    const auto take = [](HANDLE object) {
        Event* event = static_cast<Event*>(object);
        event->signalled = event->manual_reset;
    };
    DWORD first = 0;
    const auto done = [&] {
        first = static_cast<DWORD>(std::find_if(objects, objects + count, signalled) - objects);
        return all ? std::all_of(objects, objects + count, signalled) : first < count;
    };

    std::unique_lock lock(g_lock);
    if (milliseconds == INFINITE) {
        g_changed.wait(lock, done);
    } else if (!KoTimedWait(g_changed, lock, uint64_t{milliseconds} * 1000, done)) {
        return WAIT_TIMEOUT;
    }
    if (!all) {
        take(objects[first]);
    } else {
        std::for_each(objects, objects + count, take);
    }
    return WAIT_OBJECT_0 + (all ? 0 : first);
}

BOOL CloseHandle(HANDLE object) {
    Event* event = AsEvent(object);
    if (!event) return FALSE;
    std::lock_guard lock(g_lock);
    if (--event->users == 0) delete event;
    return TRUE;
}

uintptr_t _beginthreadex(void*, unsigned, unsigned (*start)(void*), void* argument, unsigned, unsigned*) {
    if (KivTakeFault("_beginthreadex")) return 0;
    Event* const ended = new Event{true, false, 2};  // the caller's and the thread's
    try {
        std::thread([=] {
            start(argument);
            SetEvent(ended);
            CloseHandle(ended);
        }).detach();
    } catch (const std::system_error&) {
        delete ended;
        return 0;
    }
    return reinterpret_cast<uintptr_t>(ended);
}

DWORD GetTickCount() {
    return static_cast<DWORD>(timer_fact<tick_policy>::now() / 1000);
}
