#pragma once

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "Channels.h"
#include "HostScript.h"
#include "KivMLClient.h"
#include "KivTesting.h"
#include "ostra.h"

namespace kivtest {

using Clock = std::chrono::steady_clock;

inline int64_t MillisecondsSince(Clock::time_point begin) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begin).count();
}

template <class Condition>
bool WaitUntil(Condition condition, int64_t milliseconds = 20'000) {
    for (const auto begin = Clock::now(); MillisecondsSince(begin) < milliseconds; SleepMs(5)) {
        if (condition()) return true;
    }
    return condition();
}

// The processes that this engine process launched and that still run.
inline std::vector<pid_t> FindHosts(uint32_t engine_process) {
    std::vector<pid_t> hosts;
    const std::string argument = "PID=" + std::to_string(engine_process);
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator("/proc", error)) {
        const std::string name = entry.path().filename();
        pid_t process = 0;
        if (std::from_chars(name.data(), name.data() + name.size(), process).ec != std::errc()) continue;
        std::ifstream file(entry.path() / "cmdline");
        std::string line;
        std::getline(file, line);  // throws nothing if the process ends just now
        if (line.find(argument + '\0') != std::string::npos) hosts.push_back(process);
    }
    return hosts;
}

inline bool HasSharedMemory(uint32_t engine_process) {
    for (uint32_t launch = 1; launch <= 21; launch++) {
        for (const char* channel : {"C", "E", "FR", "FW", "FS", "JW", "JRC", "JC", "LA", "L"}) {
            const std::string name = ipc::GetLinkName(engine_process, launch) + channel + "_shm";
            const HANDLE mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, name.c_str());
            if (!mapping) continue;
            CloseHandle(mapping);
            return true;
        }
    }
    return false;
}

// A client of its own for each test, with the scripted host. Nothing is left of either.
class MLHost : public testing::Test {
protected:
    MLHost() { KivTesting::KeepLog(2); }
    ~MLHost() override {
        KoCleanUp();
        EXPECT_TRUE(FindHosts(GetCurrentProcessId()).empty());
        EXPECT_FALSE(HasSharedMemory(GetCurrentProcessId()));
        unsetenv(kStartOrder);
    }

    static torva::KivMLClient& client() { return *torva::KivMLClient::Instance(); }

    // The host is up, or won't be.
    static bool startAndWait() {
        uint32_t mode;
        std::string version;
        return client().start() && client().getModeType(&mode) && client().getModelVersion(version);
    }
    static bool order(const std::string& what) { return client().setPath(what, kOrderPath); }

    const std::string& log() { return m_log += KivTesting::TakeLog(); }
    bool waitForLog(const std::string& text) {
        const bool found = WaitUntil([&] { return log().find(text) != std::string::npos; });
        if (!found) ADD_FAILURE() << text << " isn't in the log:\n" << m_log;
        return found;
    }
    void forgetLog() {
        log();
        m_log.clear();
    }
    size_t countInLog(const std::string& text) {
        size_t count = 0;
        for (size_t at = log().find(text); at != std::string::npos; at = m_log.find(text, at + 1)) ++count;
        return count;
    }

    static void killHost() {
        for (const pid_t host : FindHosts(GetCurrentProcessId())) kill(host, SIGKILL);
    }

private:
    const KivTestScope m_scope;
    std::string m_log;
};

}  // namespace kivtest
