#pragma once

#include <cstddef>
#include <deque>
#include <memory>

#include "windows.h"

// What one thread is told by the operating system's messages. It waits for them by one of the system's events,
// so what the mock time does about those holds here too.
class CMessageQueue {
public:
    // The calling thread's; it closes when the thread ends.
    static const std::shared_ptr<CMessageQueue>& GetOwn();

    CMessageQueue() = default;
    CMessageQueue(const CMessageQueue&) = delete;
    CMessageQueue& operator=(const CMessageQueue&) = delete;
    ~CMessageQueue() { CloseHandle(m_wake); }

    DWORD GetThreadId() const { return m_thread; }
    bool IsOwn() const { return m_thread == GetCurrentThreadId(); }

    bool Post(const MSG& message);      // false: the queue is full or closed
    void PostLate(const MSG& message);  // comes when no other is left; until then a second one adds nothing
    LRESULT Send(const MSG& message);   // for other threads: gives the answer, 0 if the thread ends without one

    // For the thread itself. Both run what was sent to it.
    bool Take(MSG& message, HWND window, UINT first, UINT last, bool remove);  // false: there is none that fits
    void Wait();

private:
    struct Sent;

    void Close();
    void Wake();
    void RunSent();

    const DWORD m_thread = GetCurrentThreadId();
    const HANDLE m_wake = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    // Guarded by the lock of all queues.
    std::deque<Sent*> m_sent;
    std::deque<MSG> m_posted;
    std::deque<MSG> m_late;
    bool m_closed = false;
};
