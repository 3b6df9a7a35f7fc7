#include <unistd.h>

#include <condition_variable>
#include <cstring>
#include <mutex>
#include <string_view>
#include <utility>

#include "CChildProcess.h"
#include "KivFaults.h"
#include "LocalFiles.h"

namespace {

BOOL Fail(DWORD error) {
    SetLastError(error);
    return FALSE;
}

// Parts in quotes keep their blanks.
CChildProcess::Texts SplitCommandLine(const std::string& line) {
    CChildProcess::Texts arguments;
    bool quoted = false;
    bool inside = false;
    for (const char character : line) {
        if (character == ' ' && !quoted) {
            inside = false;
            continue;
        }
        if (!std::exchange(inside, true)) arguments.emplace_back();
        if (character == '"') {
            quoted = !quoted;
        } else {
            arguments.back() += character;
        }
    }
    return arguments;
}

CChildProcess::Texts ReadEnvironment(const WCHAR* strings) {
    CChildProcess::Texts texts;
    for (std::u16string_view text; !(text = strings).empty(); strings += text.size() + 1) {
        texts.push_back(KivNarrow(text));
    }
    return texts;
}

class CRegisteredWait final : public SystemObject {
public:
    CRegisteredWait(WAITORTIMERCALLBACK callback, void* context) : m_callback(callback), m_context(context) {}

    void Call() {
        std::unique_lock lock(m_lock);
        if (m_cancelled) return;
        m_runs = true;
        lock.unlock();
        m_callback(m_context, FALSE);
        lock.lock();
        m_runs = false;
        m_changed.notify_all();
    }
    // False: it still runs.
    bool Cancel(bool wait) {
        std::unique_lock lock(m_lock);
        m_cancelled = true;
        if (wait) m_changed.wait(lock, [&] { return !m_runs; });
        return !m_runs;
    }

private:
    const WAITORTIMERCALLBACK m_callback;
    void* const m_context;
    std::mutex m_lock;  // guards the rest
    std::condition_variable m_changed;
    bool m_cancelled = false;
    bool m_runs = false;
};

class CJob final : public SystemObject {
public:
    ~CJob() override {
        if (!m_kills) return;
        for (const auto& process : m_processes) process->Kill();
    }
    void SetKills(bool kills) {
        std::lock_guard lock(m_lock);
        m_kills = kills;
    }
    void Add(std::shared_ptr<CChildProcess> process) {
        std::lock_guard lock(m_lock);
        m_processes.push_back(std::move(process));
    }

private:
    std::mutex m_lock;  // guards the rest
    bool m_kills = false;
    std::vector<std::shared_ptr<CChildProcess>> m_processes;
};

}  // namespace

LPWSTR GetEnvironmentStringsW() {
    std::u16string strings;
    for (char** text = environ; *text; ++text) strings.append(KivWiden(*text)).append(1, 0);
    LPWSTR copy = new WCHAR[strings.size() + 1];
    std::memcpy(copy, strings.c_str(), (strings.size() + 1) * sizeof(WCHAR));
    return copy;
}
BOOL FreeEnvironmentStringsW(LPWSTR strings) {
    delete[] strings;
    return TRUE;
}

BOOL CreateProcessW(LPCWSTR program, LPWSTR command_line, LPSECURITY_ATTRIBUTES, LPSECURITY_ATTRIBUTES,
                    BOOL inherit, DWORD flags, LPVOID environment, LPCWSTR folder, STARTUPINFOW*,
                    PROCESS_INFORMATION* out) {
    if (const uint32_t fault = KivTakeFault("CreateProcessW")) return Fail(fault);
    const bool is_unicode = (flags & CREATE_UNICODE_ENVIRONMENT) != 0;
    if (program || !command_line || inherit || folder || (environment && !is_unicode) || !out)
        return Fail(ERROR_NOT_SUPPORTED);
    CChildProcess::Texts arguments = SplitCommandLine(KivNarrow(command_line));
    if (arguments.empty()) return Fail(ERROR_INVALID_PARAMETER);
    arguments[0] = KivLocalPath(arguments[0]);
    const LPWSTR own = environment ? nullptr : GetEnvironmentStringsW();
    const auto process =
        CChildProcess::Start(arguments, ReadEnvironment(own ? own : static_cast<const WCHAR*>(environment)));
    FreeEnvironmentStringsW(own);
    if (!process) return FALSE;
    const auto id = static_cast<DWORD>(process->GetId());
    *out = {KivMakeHandle(process), KivMakeHandle(process), id, id};  // its first thread ends with it
    return TRUE;
}

BOOL TerminateProcess(HANDLE handle, UINT) {
    const auto process = KivFindObject<CChildProcess>(handle);
    if (process) process->Kill();
    return process != nullptr;
}

BOOL RegisterWaitForSingleObject(HANDLE* out, HANDLE object, WAITORTIMERCALLBACK callback, void* context,
                                 ULONG milliseconds, ULONG flags) {
    if (const uint32_t fault = KivTakeFault("RegisterWaitForSingleObject")) return Fail(fault);
    const auto process = KivFindObject<CChildProcess>(object);
    if (!process) return FALSE;
    if (!out || !callback || milliseconds != INFINITE || flags != WT_EXECUTEONLYONCE)
        return Fail(ERROR_NOT_SUPPORTED);
    const auto wait = std::make_shared<CRegisteredWait>(callback, context);
    *out = KivMakeHandle(wait);  // the callback may want it
    return process->CallAtEnd([wait] { wait->Call(); }) || Fail(ERROR_ACCESS_DENIED);
}

BOOL UnregisterWait(HANDLE wait) {
    return UnregisterWaitEx(wait, nullptr);
}

BOOL UnregisterWaitEx(HANDLE handle, HANDLE completion) {
    const auto wait = KivFindObject<CRegisteredWait>(handle);
    if (!wait) return FALSE;
    if (completion && completion != INVALID_HANDLE_VALUE) return Fail(ERROR_NOT_SUPPORTED);
    CloseHandle(handle);
    return wait->Cancel(completion != nullptr) ? TRUE : Fail(ERROR_IO_PENDING);
}

HANDLE CreateJobObjectW(LPSECURITY_ATTRIBUTES, LPCWSTR name) {
    const uint32_t fault = name ? ERROR_NOT_SUPPORTED : KivTakeFault("CreateJobObjectW");
    if (fault == 0) return KivMakeHandle(std::make_shared<CJob>());
    SetLastError(fault);
    return nullptr;
}

BOOL SetInformationJobObject(HANDLE handle, JOBOBJECTINFOCLASS kind, LPVOID info, DWORD size) {
    const auto job = KivFindObject<CJob>(handle);
    if (!job) return FALSE;
    if (const uint32_t fault = KivTakeFault("SetInformationJobObject")) return Fail(fault);
    if (kind != JobObjectExtendedLimitInformation || !info ||
        size != sizeof(JOBOBJECT_EXTENDED_LIMIT_INFORMATION))
        return Fail(ERROR_INVALID_PARAMETER);
    const DWORD flags =
        static_cast<JOBOBJECT_EXTENDED_LIMIT_INFORMATION*>(info)->BasicLimitInformation.LimitFlags;
    job->SetKills((flags & JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE) != 0);
    return TRUE;
}

BOOL AssignProcessToJobObject(HANDLE job_handle, HANDLE process_handle) {
    const auto job = KivFindObject<CJob>(job_handle);
    auto process = KivFindObject<CChildProcess>(process_handle);
    if (!job || !process) return FALSE;
    job->Add(std::move(process));
    return TRUE;
}
