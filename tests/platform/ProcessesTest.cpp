#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <string>
#include <thread>

#include "KivString.h"
#include "KivTesting.h"
#include "LocalFiles.h"
#include "ostra.h"

namespace {

// A process and the thread handle that comes with it.
class Child {
public:
    explicit Child(const std::string& command_line, LPVOID environment = nullptr) {
        KivWString line = KivStringToWString(command_line);
        STARTUPINFOW startup{};
        startup.cb = sizeof(startup);
        PROCESS_INFORMATION started{};
        const DWORD flags = NORMAL_PRIORITY_CLASS | (environment ? CREATE_UNICODE_ENVIRONMENT : 0);
        if (!CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, flags, environment, nullptr,
                            &startup, &started))
            return;
        EXPECT_NE(started.dwProcessId, 0u);
        EXPECT_TRUE(CloseHandle(started.hThread));
        m_handle = started.hProcess;
    }
    ~Child() {
        if (m_handle) CloseHandle(m_handle);
    }

    HANDLE Get() const { return m_handle; }
    bool HasEnded(DWORD milliseconds) const {
        return WaitForSingleObject(m_handle, milliseconds) == WAIT_OBJECT_0;
    }

private:
    HANDLE m_handle = nullptr;
};

std::string GetPeer() {
    char folder[MAX_PATH];
    EXPECT_EQ(zel_get_module_path(reinterpret_cast<const void*>(GetPeer), folder, sizeof(folder)), 0);
    return "\"" + std::string(folder) + "\\PlatformPeer\" ";
}

// Every test has names of its own, as it may run beside others with the same home.
std::string GetName() {
    return testing::UnitTest::GetInstance()->current_test_info()->name() +
           std::to_string(GetCurrentProcessId());
}

HANDLE CreateMapping(const std::string& name, DWORD size) {
    return CreateFileMappingA(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, size, name.c_str());
}
HANDLE OpenMapping(const std::string& name) {
    return OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, name.c_str());
}
int* GetView(HANDLE mapping, SIZE_T size) {
    return static_cast<int*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, size));
}

// Others may learn of a process's end before the system has given its locks back.
template <class Condition>
bool ComesTrue(Condition condition) {
    for (int i = 0; i < 2000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return condition();
}

bool HasGone(const std::string& name) {
    const HANDLE mapping = OpenMapping(name);
    if (mapping) CloseHandle(mapping);
    return !mapping;
}

class Processes : public testing::Test {
protected:
    KivTestScope m_scope;
    const std::string m_name = GetName();
};

TEST_F(Processes, ShareMemoryAndEvents) {
    constexpr int kRounds = 2000;
    EXPECT_EQ(OpenMapping(m_name), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    const HANDLE mapping = CreateMapping(m_name, 10'000);
    int* const count = GetView(mapping, 10'000);
    ASSERT_NE(count, nullptr);
    const HANDLE go = CreateEventA(nullptr, FALSE, FALSE, (m_name + "go").c_str());
    const HANDLE done = CreateEventW(nullptr, FALSE, FALSE, KivStringToWString(m_name + "done").c_str());
    KivTesting::SetTime(1'000'000);  // means nothing to other processes
    const Child peer(GetPeer() + "count " + m_name + " " + std::to_string(kRounds) + " ");
    ASSERT_NE(peer.Get(), nullptr);
    for (int round = 1; round <= kRounds; ++round) {
        SetEvent(go);
        ASSERT_EQ(WaitForSingleObject(done, 20'000), WAIT_OBJECT_0);
        ASSERT_EQ(*count, round);
    }
    EXPECT_TRUE(peer.HasEnded(20'000));
    EXPECT_EQ(WaitForSingleObject(done, 20), WAIT_TIMEOUT);

    EXPECT_TRUE(CloseHandle(go) && CloseHandle(done) && CloseHandle(mapping));
    EXPECT_EQ(*count, kRounds) << "the view keeps it";
    const HANDLE again = OpenMapping(m_name);
    EXPECT_EQ(*GetView(again, sizeof(int)), kRounds);
    EXPECT_EQ(GetView(again, 100'000), nullptr);
    EXPECT_TRUE(UnmapViewOfFile(count) && UnmapViewOfFile(count) && CloseHandle(again));
    EXPECT_FALSE(UnmapViewOfFile(count));
    EXPECT_EQ(OpenMapping(m_name), nullptr);
    const HANDLE fresh = CreateMapping(m_name, 16);
    EXPECT_EQ(*GetView(fresh, 16), 0);
    UnmapViewOfFile(GetView(fresh, 16));
    UnmapViewOfFile(GetView(fresh, 16));
    CloseHandle(fresh);
}

TEST_F(Processes, LeaveNothingWhenTheyAreKilled) {
    const HANDLE held = CreateEventA(nullptr, FALSE, FALSE, (m_name + "held").c_str());
    // The second one's child has the memory, and ends with it.
    for (const char* what : {"hold ", "parent "}) {
        const Child peer(GetPeer() + what + m_name);
        ASSERT_EQ(WaitForSingleObject(held, 20'000), WAIT_OBJECT_0);
        EXPECT_FALSE(HasGone(m_name));
        EXPECT_FALSE(peer.HasEnded(0));
        EXPECT_TRUE(TerminateProcess(peer.Get(), 0));
        EXPECT_TRUE(peer.HasEnded(20'000));
        EXPECT_TRUE(TerminateProcess(peer.Get(), 0)) << "again";
        EXPECT_TRUE(ComesTrue([&] { return HasGone(m_name); })) << what;
    }
    CloseHandle(held);
}

TEST_F(Processes, ClearAwayWhatKilledOnesLeft) {
    const auto count_files = [&] {
        const std::filesystem::directory_iterator files(KivSharedFolder());
        return std::count_if(begin(files), end(files), [&](const std::filesystem::path& file) {
            return file.filename().string().starts_with(m_name);
        });
    };
    const HANDLE held = CreateEventA(nullptr, FALSE, FALSE, (m_name + "held").c_str());
    const Child killed(GetPeer() + "hold " + m_name);
    ASSERT_EQ(WaitForSingleObject(held, 20'000), WAIT_OBJECT_0);
    CloseHandle(held);
    EXPECT_TRUE(Child(GetPeer() + "count other 0").HasEnded(20'000));
    EXPECT_EQ(count_files(), 1) << "somebody has it";
    TerminateProcess(killed.Get(), 0);
    EXPECT_TRUE(killed.HasEnded(20'000));
    EXPECT_EQ(count_files(), 1);
    EXPECT_TRUE(ComesTrue([&] {
        EXPECT_TRUE(Child(GetPeer() + "count other 0").HasEnded(20'000));
        return count_files() == 0;
    }));
}

TEST_F(Processes, GetTheirArgumentsAndEnvironment) {
    const std::string file = KivPlatformHome() + "/said";
    KivWString environment = KivStringToWString("WORD=\xC3\xA9 t\xC3\xA9|FILE=" + file + "|");
    for (WCHAR& character : environment) character = character == u'|' ? u'\0' : character;
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> own_file(std::fopen(file.c_str(), "w"), std::fclose);
    const std::string look =
        "test -e /proc/$$/fd/" + std::to_string(fileno(own_file.get())) + " && echo open; ";
    const Child shell("\"\\bin\\sh\" -c \"(" + look + "echo $WORD $1 $2 $#) > $FILE\"  name \"a b\" c ",
                      environment.data());
    ASSERT_TRUE(shell.HasEnded(20'000));
    std::string said;
    EXPECT_TRUE(KivReadFile(file, said));
    EXPECT_EQ(said, "\xC3\xA9 t\xC3\xA9 a b c 2\n");

    EXPECT_EQ(Child("\\bin\\nothing").Get(), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(Child("\\bin").Get(), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    KivTesting::FailNext("CreateProcessW", 8);
    EXPECT_EQ(Child("\\bin\\true").Get(), nullptr);
    EXPECT_EQ(GetLastError(), 8u);

    // A copy of one's own.
    const LPWSTR own = GetEnvironmentStringsW();
    KivWString all;
    for (KivWString one; !(one = own + all.size()).empty();) all += one + u'\0';
    EXPECT_NE(all.find(KivStringToWString("KIV_PLATFORM_HOME=" + KivPlatformHome())), KivWString::npos);
    EXPECT_TRUE(FreeEnvironmentStringsW(own));
}

TEST_F(Processes, TellOfTheirEndOnce) {
    struct Notes {
        std::atomic<int> calls{0};
        std::atomic<bool> may_return{true};
        std::atomic<int> returned{0};
    } notes;
    const auto on_end = [](void* context, BYTE timed_out) {
        EXPECT_EQ(timed_out, 0);
        auto& notes = *static_cast<Notes*>(context);
        ++notes.calls;
        while (!notes.may_return) std::this_thread::yield();
        ++notes.returned;
    };
    const auto watch = [&](const Child& child) {
        HANDLE wait = nullptr;
        EXPECT_TRUE(
            RegisterWaitForSingleObject(&wait, child.Get(), on_end, &notes, INFINITE, WT_EXECUTEONLYONCE));
        return wait;
    };
    const auto expect_calls = [&](int calls) {
        while (notes.calls < calls) std::this_thread::yield();
        EXPECT_EQ(notes.calls, calls);
    };

    const Child brief("\\bin\\true");
    const HANDLE first = watch(brief);
    expect_calls(1);
    EXPECT_TRUE(brief.HasEnded(0));
    const HANDLE late = watch(brief);  // which has ended already
    expect_calls(2);
    EXPECT_TRUE(UnregisterWaitEx(first, INVALID_HANDLE_VALUE) && UnregisterWaitEx(late, INVALID_HANDLE_VALUE));

    const Child forgotten("\\bin\\sleep 100");
    EXPECT_TRUE(UnregisterWait(watch(forgotten)));
    TerminateProcess(forgotten.Get(), 0);
    EXPECT_TRUE(forgotten.HasEnded(20'000));

    // Who ends the wait can wait for the running call, or not.
    notes.may_return = false;
    const HANDLE running = watch(brief);
    const HANDLE running_too = watch(brief);
    expect_calls(4);
    EXPECT_FALSE(UnregisterWait(running));
    EXPECT_EQ(GetLastError(), ERROR_IO_PENDING);
    std::atomic<bool> waited{false};
    std::thread waiter([&] { waited = UnregisterWaitEx(running_too, INVALID_HANDLE_VALUE) != FALSE; });
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(waited);
    notes.may_return = true;
    waiter.join();
    EXPECT_TRUE(waited);
    while (notes.returned < 4) std::this_thread::yield();
}

TEST_F(Processes, EndWithTheirJob) {
    for (const bool kills : {false, true}) {
        const Child child("\\bin\\sleep 100");
        const HANDLE job = CreateJobObjectW(nullptr, nullptr);
        JOBOBJECT_EXTENDED_LIMIT_INFORMATION limits{};
        limits.BasicLimitInformation.LimitFlags = kills ? JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE : 0;
        EXPECT_FALSE(SetInformationJobObject(job, JobObjectExtendedLimitInformation, &limits, 12));
        EXPECT_TRUE(SetInformationJobObject(job, JobObjectExtendedLimitInformation, &limits, sizeof(limits)));
        EXPECT_TRUE(AssignProcessToJobObject(job, child.Get()));
        EXPECT_FALSE(AssignProcessToJobObject(child.Get(), job));
        EXPECT_EQ(WaitForSingleObject(job, 0), WAIT_FAILED);
        EXPECT_TRUE(CloseHandle(job));
        EXPECT_EQ(child.HasEnded(kills ? 20'000 : 50), kills);
        TerminateProcess(child.Get(), 0);
    }
}

}  // namespace
