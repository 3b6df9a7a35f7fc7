#include <algorithm>
#include <condition_variable>
#include <future>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "KivFaults.h"
#include "KoClockwork.h"
#include "windows.h"

// The operating system's events, threads and tick count: here, because they follow the mockable clock.

namespace {

struct Event {
    const bool manual_reset;
    bool signalled;
    uint32_t users = 1;
};

Event* AsEvent(HANDLE handle) {
    if (!handle) SetLastError(ERROR_INVALID_HANDLE);
    return static_cast<Event*>(handle);
}

// A thread's wait. Whoever signals the event that it lacks ends it, so that no signal passes it by.
struct Wait {
    const HANDLE* const objects;
    const DWORD count;
    const bool all;
    DWORD answer = WAIT_TIMEOUT;
    KoSleeper* sleeper = nullptr;

    // Ends the wait if the events allow it, and takes those that it got.
    bool TryEnd() {
        const HANDLE* const end = objects + count;
        const auto is_signalled = [](HANDLE object) { return AsEvent(object)->signalled; };
        const HANDLE* const first = std::find_if(objects, end, is_signalled);
        if (all ? !std::all_of(objects, end, is_signalled) : first == end) return false;
        std::for_each(first, all ? end : first + 1,
                      [](HANDLE object) { AsEvent(object)->signalled = AsEvent(object)->manual_reset; });
        answer = WAIT_OBJECT_0 + static_cast<DWORD>(first - objects);
        return true;
    }
};

std::mutex g_lock;  // guards all events and waits
// In the order of their beginning. Never destroyed: threads may still wait while the process ends.
std::vector<Wait*>& g_waits = *new std::vector<Wait*>;

// The first object of its thread and so the last to go: who is told of the end finds no window of it any more.
class Life {
public:
    explicit Life(Event* ended) : m_ended(ended) { KoClockwork::Get().AddCall(m_call); }
    ~Life() {
        SetEvent(m_ended);
        KoClockwork::Get().RemoveCall(m_call);
        CloseHandle(m_ended);
    }

private:
    Event* const m_ended;
    KoClockwork::Call m_call{nullptr, std::this_thread::get_id()};
};

}  // namespace

HANDLE CreateEventW(LPSECURITY_ATTRIBUTES, BOOL manual_reset, BOOL signalled, LPCWSTR name) {
    if (name) {
        SetLastError(ERROR_NOT_SUPPORTED);
        return nullptr;
    }
    return new Event{manual_reset != FALSE, signalled != FALSE};
}

BOOL SetEvent(HANDLE object) {
    Event* event = AsEvent(object);
    if (!event) return FALSE;
    std::lock_guard lock(g_lock);
    event->signalled = true;
    for (Wait* wait : g_waits) {
        if (wait->answer == WAIT_TIMEOUT && wait->TryEnd()) wait->sleeper->Wake();
    }
    return TRUE;
}

BOOL ResetEvent(HANDLE object) {
    Event* event = AsEvent(object);
    if (!event) return FALSE;
    std::lock_guard lock(g_lock);
    event->signalled = false;
    return TRUE;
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
    std::unique_lock lock(g_lock);
    Wait wait{objects, count, all != FALSE};
    if (wait.TryEnd()) return wait.answer;
    std::condition_variable changed;
    KoSleeper sleeper(changed, milliseconds == INFINITE ? UINT64_MAX : uint64_t{milliseconds} * 1000);
    wait.sleeper = &sleeper;
    g_waits.push_back(&wait);
    while (wait.answer == WAIT_TIMEOUT && sleeper.Sleep(lock)) {
    }
    std::erase(g_waits, &wait);
    return wait.answer;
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
    std::promise<void> counted;
    std::future<void> is_counted = counted.get_future();
    try {
        std::thread([=, counted = std::move(counted)]() mutable {
            static thread_local Life life(ended);
            counted.set_value();
            start(argument);
        }).detach();
    } catch (const std::system_error&) {
        delete ended;
        return 0;
    }
    is_counted.wait();  // from now on the mock time waits for the thread
    return reinterpret_cast<uintptr_t>(ended);
}

DWORD GetTickCount() {
    return static_cast<DWORD>(timer_fact<tick_policy>::now() / 1000);
}
