#include <algorithm>
#include <condition_variable>
#include <future>
#include <memory>
#include <mutex>
#include <span>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "KivFaults.h"
#include "KoClockwork.h"
#include "LocalFiles.h"
#include "SharedObjects.h"

// The operating system's events, threads and tick count: here, because they follow the mockable clock.

namespace {

class CEvent;

std::mutex g_lock;  // guards all events and waits

// A thread's wait. Whoever signals the event that it lacks ends it, so that no signal passes it by.
struct EventWait {
    const std::span<CEvent* const> events;
    const bool all;
    DWORD answer = WAIT_TIMEOUT;
    KoSleeper* sleeper = nullptr;

    bool TryEnd();  // if the events allow it, and takes those that it got
};

// In the order of their beginning. Never destroyed: threads may still wait while the process ends. Waiting
// needs no memory: there is room for more than a process has threads.
std::vector<EventWait*>& g_waits = []() -> std::vector<EventWait*>& {
    auto& waits = *new std::vector<EventWait*>;
    waits.reserve(1000);
    return waits;
}();

DWORD WaitForEvents(std::span<CEvent* const> events, bool all, DWORD milliseconds);

class CEvent final : public SystemObject {
public:
    CEvent(bool manual_reset, bool signalled) : manual_reset(manual_reset), signalled(signalled) {}

    BOOL Set() override {
        std::lock_guard lock(g_lock);
        signalled = true;
        for (EventWait* wait : g_waits) {
            if (wait->answer == WAIT_TIMEOUT && wait->TryEnd()) wait->sleeper->Wake();
        }
        return TRUE;
    }
    BOOL Reset() override {
        std::lock_guard lock(g_lock);
        signalled = false;
        return TRUE;
    }
    DWORD Wait(DWORD milliseconds) override {
        CEvent* const event = this;
        return WaitForEvents({&event, 1}, false, milliseconds);
    }

    const bool manual_reset;
    bool signalled;
};

bool EventWait::TryEnd() {
    const auto is_signalled = [](const CEvent* event) { return event->signalled; };
    const auto first = std::find_if(events.begin(), events.end(), is_signalled);
    if (all ? !std::all_of(events.begin(), events.end(), is_signalled) : first == events.end()) return false;
    std::for_each(first, all ? events.end() : first + 1,
                  [](CEvent* event) { event->signalled = event->manual_reset; });
    answer = WAIT_OBJECT_0 + static_cast<DWORD>(first - events.begin());
    return true;
}

DWORD WaitForEvents(std::span<CEvent* const> events, bool all, DWORD milliseconds) {
    std::unique_lock lock(g_lock);
    EventWait wait{events, all};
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

// The first object of its thread and so the last to go: who is told of the end finds no window of it any more.
class Life {
public:
    explicit Life(std::shared_ptr<CEvent> ended) : m_ended(std::move(ended)) {
        KoClockwork::Get().AddCall(m_call);
    }
    ~Life() {
        m_ended->Set();
        KoClockwork::Get().RemoveCall(m_call);
    }

private:
    const std::shared_ptr<CEvent> m_ended;
    KoClockwork::Call m_call{nullptr, std::this_thread::get_id()};
};

}  // namespace

HANDLE CreateEventW(LPSECURITY_ATTRIBUTES security, BOOL manual_reset, BOOL signalled, LPCWSTR name) {
    if (name) return CreateEventA(security, manual_reset, signalled, KivNarrow(name).c_str());
    return KivMakeHandle(std::make_shared<CEvent>(manual_reset != FALSE, signalled != FALSE));
}

HANDLE CreateEventA(LPSECURITY_ATTRIBUTES security, BOOL manual_reset, BOOL signalled, LPCSTR name) {
    if (!name) return CreateEventW(security, manual_reset, signalled, nullptr);
    return KivMakeHandle(KivOpenNamedEvent(name, manual_reset != FALSE, signalled != FALSE));
}

DWORD WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL all, DWORD milliseconds) {
    if (count == 0 || count > MAXIMUM_WAIT_OBJECTS || !objects) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return WAIT_FAILED;
    }
    CEvent* events[MAXIMUM_WAIT_OBJECTS];
    for (DWORD i = 0; i < count; ++i) {
        events[i] = KivFindObject<CEvent>(objects[i]).get();  // the caller's handles keep them
        if (!events[i]) return WAIT_FAILED;
    }
    return WaitForEvents({events, count}, all != FALSE, milliseconds);
}

uintptr_t _beginthreadex(void*, unsigned, unsigned (*start)(void*), void* argument, unsigned, unsigned*) {
    if (KivTakeFault("_beginthreadex")) return 0;
    HANDLE thread = nullptr;
    try {
        const auto ended = std::make_shared<CEvent>(true, false);
        std::promise<void> counted;
        const std::future<void> is_counted = counted.get_future();
        thread = KivMakeHandle(ended);
        std::thread([=, counted = std::move(counted)]() mutable {
            static thread_local Life life(ended);
            counted.set_value();
            start(argument);
        }).detach();
        is_counted.wait();             // from now on the mock time waits for the thread
    } catch (const std::exception&) {  // there is no thread, or no memory for one
        if (thread) CloseHandle(thread);
        return 0;
    }
    return reinterpret_cast<uintptr_t>(thread);
}

DWORD GetTickCount() {
    return static_cast<DWORD>(timer_fact<tick_policy>::now() / 1000);
}
