#include "CChildProcess.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <csignal>
#include <future>
#include <system_error>
#include <thread>
#include <utility>

namespace {

std::vector<char*> GetPointers(const CChildProcess::Texts& texts) {
    std::vector<char*> pointers;
    for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

}  // namespace

std::shared_ptr<CChildProcess> CChildProcess::Start(const Texts& arguments, const Texts& environment) {
    const auto child = std::make_shared<CChildProcess>();
    std::promise<int> started;
    std::future<int> result = started.get_future();
    // The system ends a child with the thread that made it, so each has one that stays until then.
    try {
        std::thread([child, &arguments, &environment, started = std::move(started)]() mutable {
            const int error = child->Run(arguments, environment);
            started.set_value(error);
            if (error == 0) child->WaitForEnd();
        }).detach();
    } catch (const std::system_error&) {
        SetLastError(ERROR_ACCESS_DENIED);
        return nullptr;
    }
    const int error = result.get();
    if (error == 0) return child;
    SetLastError(error == ENOENT ? ERROR_FILE_NOT_FOUND : ERROR_ACCESS_DENIED);
    return nullptr;
}

// Gives an error of this system, 0 if the program runs.
int CChildProcess::Run(const Texts& arguments, const Texts& environment) {
    const std::vector<char*> argument_list = GetPointers(arguments);
    const std::vector<char*> environment_list = GetPointers(environment);
    const pid_t parent = getpid();
    int report[2];  // closes by itself when the program starts
    if (pipe2(report, O_CLOEXEC) != 0) return errno;
    m_id = fork();
    if (m_id == 0) {  // other threads may have held any lock, so nothing here may need one
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (getppid() != parent) _exit(0);
        close_range(STDERR_FILENO + 1, UINT_MAX, CLOSE_RANGE_CLOEXEC);
        execve(argument_list[0], argument_list.data(), environment_list.data());
        const int error = errno;
        _exit(write(report[1], &error, sizeof(error)) == sizeof(error) ? 0 : 1);
    }
    int error = m_id < 0 ? errno : 0;
    close(report[1]);
    while (m_id > 0 && read(report[0], &error, sizeof(error)) < 0 && errno == EINTR) {
    }
    close(report[0]);
    if (m_id > 0 && error != 0) waitpid(m_id, nullptr, 0);
    m_runs = error == 0;
    return error;
}

void CChildProcess::WaitForEnd() {
    siginfo_t end;
    while (waitid(P_PID, m_id, &end, WEXITED | WNOWAIT) != 0 && errno == EINTR) {
    }
    std::vector<std::function<void()>> calls;
    {
        std::lock_guard lock(m_lock);
        m_runs = false;  // before the number may be another one's
        calls.swap(m_calls);
    }
    waitpid(m_id, nullptr, 0);
    m_ended.Set(true);
    for (const auto& call : calls) call();
}

void CChildProcess::Kill() {
    std::lock_guard lock(m_lock);
    if (m_runs) kill(m_id, SIGKILL);
}

bool CChildProcess::CallAtEnd(std::function<void()> call) {
    std::lock_guard lock(m_lock);
    if (m_runs) {
        m_calls.push_back(std::move(call));
        return true;
    }
    try {
        std::thread(std::move(call)).detach();
    } catch (const std::system_error&) {
        return false;
    }
    return true;
}
