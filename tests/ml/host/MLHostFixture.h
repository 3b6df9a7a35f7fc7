#pragma once

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "Channels.h"
#include "FindHosts.h"
#include "HostScript.h"
#include "KivMLClient.h"
#include "KivTesting.h"
#include "TraceControl.h"
#include "ostra.h"

namespace kivtest {

using Clock = std::chrono::steady_clock;

// What a busy machine may add to any time.
constexpr int64_t kBusy = 5000;

inline int64_t MillisecondsSince(Clock::time_point begin) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begin).count();
}

template <class Condition>
bool WaitUntil(Condition condition, int64_t milliseconds = 60'000) {
    for (const auto begin = Clock::now(); MillisecondsSince(begin) < milliseconds; SleepMs(5)) {
        if (condition()) return true;
    }
    return condition();
}

// How long a call takes, whatever a busy machine adds.
template <class Call>
int64_t FindShortestTime(Call call) {
    int64_t shortest = INT64_MAX;
    for (int i = 0; i < 3; ++i) {
        const auto begin = Clock::now();
        call();
        shortest = std::min(shortest, MillisecondsSince(begin));
    }
    return shortest;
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
    MLHost() {
        KoSetTraceMask(2);
        KoSetTraceWriter([this](int32_t level, const char* tag, std::string_view text) {
            // The engine gives its host a second to end, but nobody asks it to: here it hears of that.
            if (text.find("KivMLHostAgent::stop, mid=") != text.npos && !isDeaf()) killHost();
            if (text == "last words") SleepMs(1);  // the host has died before they are all read
            const std::lock_guard lock(m_log_lock);
            m_log.append(std::to_string(level)).append(" ").append(tag).append(" ").append(text).append("\n");
        });
    }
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

    std::string log() {
        const std::lock_guard lock(m_log_lock);
        return m_log;
    }
    bool waitForLog(const std::string& text) {
        const bool found = WaitUntil([&] { return log().find(text) != std::string::npos; });
        if (!found) ADD_FAILURE() << text << " isn't in the log:\n" << log();
        return found;
    }
    void forgetLog() {
        const std::lock_guard lock(m_log_lock);
        m_log.clear();
    }
    size_t countInLog(const std::string& text) {
        const std::string all = log();
        size_t count = 0;
        for (size_t at = all.find(text); at != std::string::npos; at = all.find(text, at + 1)) ++count;
        return count;
    }

    static void killHost() {
        for (const pid_t host : FindHosts(GetCurrentProcessId())) kill(host, SIGKILL);
    }

private:
    static bool isDeaf() {
        const char* const order = std::getenv(kStartOrder);
        return order && std::string_view(order) == "deaf";
    }

    std::mutex m_log_lock;
    std::string m_log;           // guarded by m_log_lock
    const KivTestScope m_scope;  // ends the writing of logs
};

}  // namespace kivtest
