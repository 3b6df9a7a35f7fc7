#pragma once

#include <atomic>
#include <functional>
#include <thread>

#include "windows.h"

// Ties a process's life to this object's, and tells of its end.
class ProcessHandleMonitor {
public:
    // Called once, on a thread of the system's. The monitor may be destroyed in there.
    explicit ProcessHandleMonitor(std::function<void()> on_exit) : m_on_exit(std::move(on_exit)) {}
    ProcessHandleMonitor(const ProcessHandleMonitor&) = delete;
    ProcessHandleMonitor& operator=(const ProcessHandleMonitor&) = delete;
    // Ends the process if it still runs.
    ~ProcessHandleMonitor();

    // The process may have ended already: then the call comes before this returns, or right after.
    void watch(HANDLE process);
    // On return the call doesn't run, and won't come any more; in that call itself it doesn't wait.
    void unwatch();

private:
    static void CALLBACK OnExit(void* monitor, BYTE);
    void createJob(HANDLE process);

    const std::function<void()> m_on_exit;
    std::atomic<std::thread::id> m_calling{};
    HANDLE m_job = nullptr;
    HANDLE m_wait = nullptr;
};
