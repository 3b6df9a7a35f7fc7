#include "CHostProcess.h"

#include "KivString.h"

namespace torva {

std::unique_ptr<CHostProcess> CHostProcess::launch(const std::string& command_line,
                                                   std::function<void()> on_exit) {
    KivWString line = KivStringToWString(command_line);  // the call may write into it
    STARTUPINFOW startup{};
    startup.cb = sizeof(startup);
    PROCESS_INFORMATION launched{};
    const LPWSTR environment = GetEnvironmentStringsW();
    const DWORD flags = NORMAL_PRIORITY_CLASS | (environment ? CREATE_UNICODE_ENVIRONMENT : 0);
    const BOOL started = CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, flags, environment,
                                        nullptr, &startup, &launched);
    const DWORD error = GetLastError();
    if (environment) FreeEnvironmentStringsW(environment);
    if (!started) {
        SetLastError(error);
        return nullptr;
    }
    CloseHandle(launched.hThread);
    return std::unique_ptr<CHostProcess>(new CHostProcess(launched, std::move(on_exit)));
}

CHostProcess::CHostProcess(const PROCESS_INFORMATION& launched, std::function<void()> on_exit)
    : m_process(launched.hProcess), m_id(launched.dwProcessId), m_monitor(std::move(on_exit)) {
    m_monitor.watch(m_process);
}

CHostProcess::~CHostProcess() {
    m_monitor.unwatch();
    CloseHandle(m_process);
}

void CHostProcess::end() {
    constexpr DWORD kGrace = 1000;
    if (WaitForSingleObject(m_process, kGrace) == WAIT_OBJECT_0) return;
    TerminateProcess(m_process, 0);
    // The next engine in this process uses the same names: nobody may hold them any more.
    WaitForSingleObject(m_process, kGrace);
}

}  // namespace torva
