#include "ProcessHandleMonitor.h"

#include <utility>

ProcessHandleMonitor::~ProcessHandleMonitor() {
    unwatch();
    if (m_job) CloseHandle(m_job);
}

void ProcessHandleMonitor::watch(HANDLE process) {
    createJob(process);
    // Last, since a process that ends at once is told of at once.
    RegisterWaitForSingleObject(&m_wait, process, &OnExit, this, INFINITE, WT_EXECUTEONLYONCE);
}

void ProcessHandleMonitor::unwatch() {
    const HANDLE wait = std::exchange(m_wait, nullptr);
    if (!wait) return;
    const bool here = m_calling.load() == std::this_thread::get_id();
    UnregisterWaitEx(wait, here ? nullptr : INVALID_HANDLE_VALUE);
}

// Without a job the process is watched all the same.
void ProcessHandleMonitor::createJob(HANDLE process) {
    m_job = CreateJobObjectW(nullptr, nullptr);
    if (!m_job) return;
    JOBOBJECT_EXTENDED_LIMIT_INFORMATION limits{};
    limits.BasicLimitInformation.LimitFlags = JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE;
    if (SetInformationJobObject(m_job, JobObjectExtendedLimitInformation, &limits, sizeof(limits))) {
        AssignProcessToJobObject(m_job, process);
    } else {
        CloseHandle(std::exchange(m_job, nullptr));
    }
}

void CALLBACK ProcessHandleMonitor::OnExit(void* monitor, BYTE) {
    auto* const self = static_cast<ProcessHandleMonitor*>(monitor);
    self->m_calling = std::this_thread::get_id();
    const auto on_exit = self->m_on_exit;  // a copy, as it may destroy the monitor
    on_exit();
}
