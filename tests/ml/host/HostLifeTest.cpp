#include <dlfcn.h>
#include <pthread.h>

#include <cerrno>
#include <climits>
#include <mutex>

#include "CHostProcess.h"
#include "ChildProgram.h"
#include "GetZmlHostPath.h"
#include "IKivMLEngineSink.h"
#include "MLHostFixture.h"

namespace {

std::atomic<int> threads_left{INT_MAX};  // that the system still has

}  // namespace

// Every library's threads come here.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept {
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    if (threads_left != INT_MAX && threads_left-- <= 0) return EAGAIN;
    return create(thread, attributes, run, argument);
}

namespace kivtest {
namespace {

using MLHostLife = MLHost;

TEST_F(MLHostLife, NextHostHearsWhatTheLastOneWasTold) {
    const std::string own = std::to_string(GetCurrentProcessId());
    EXPECT_FALSE(client().setModelType(3, 0)) << "nobody to tell yet";
    ASSERT_TRUE(startAndWait());
    EXPECT_TRUE(startAndWait()) << "again";
    EXPECT_TRUE(client().setPath("C:\\vrk", ipc::Command::kVrkFolder));
    EXPECT_TRUE(client().setPath(std::string(255, 'm'), ipc::Command::kFenwaModel));
    EXPECT_FALSE(client().setPath(std::string(256, 'n'), ipc::Command::kFenwaModel));
    EXPECT_FALSE(client().setPath("", ipc::Command::kFenwaModel));
    EXPECT_TRUE(client().setAutoSkipVBG(true));
    client().enableVrk(true);
    EXPECT_TRUE(client().setModelType(6, 1)) << "not for the runtime in use: ignored";
    EXPECT_TRUE(client().setModelType(8, 3));
    client().enableVrk(false);
    ASSERT_TRUE(waitForLog("command 3 8 3"));
    const std::string vrk = "0 zmlhost command 2 0 C:\\vrk\n";
    const std::string model = "0 zmlhost command 2 1 " + std::string(255, 'm') + "\n";
    const std::string first = "0 zmlhost arguments PID=" + own + " MID=1 \n0 zmlhost command 0 " + own + "\n" +
                              vrk + model + "0 zmlhost command 4 1\n0 zmlhost command 3 8 3\n";
    const auto said_by_hosts = [&] {
        std::string said;
        std::istringstream lines(log());
        for (std::string line; std::getline(lines, line);)
            if (line.find(" zmlhost ") == 1) said += line + "\n";
        return said;
    };
    EXPECT_EQ(said_by_hosts(), first);

    killHost();
    ASSERT_TRUE(waitForLog("command 3 9 3"));
    EXPECT_EQ(said_by_hosts(), first + "0 zmlhost arguments PID=" + own +
                                   " MID=2 DEV=CPU \n0 zmlhost command 0 " + own + "\n" + model + vrk +
                                   "0 zmlhost command 3 9 3\n");
    uint32_t mode = 0;
    EXPECT_TRUE(client().getModeType(&mode) && mode == 9);
    client().setModelType(6, 1);
    EXPECT_TRUE(waitForLog("command 3 7 1"));
    client().setModelType(10, 2);
    EXPECT_TRUE(waitForLog("command 3 9 2"));
    order("mode 4");
    EXPECT_TRUE(WaitUntil([&] { return client().getModeType(&mode) && mode == 4; })) << "as the host says";
}

TEST_F(MLHostLife, HostsSpeakThroughTheLog) {
    ASSERT_TRUE(startAndWait());
    EXPECT_TRUE(waitForLog("onInitConfirm, ver=2.5.0.17, pid="));
    order("detail");
    order("half a line");
    order("ping");
    EXPECT_TRUE(waitForLog("0 zmlhost command 5\n"));
    EXPECT_EQ(countInLog("zmlhost detail"), 0u);
    order("log 1012");
    EXPECT_TRUE(waitForLog("0 zmlhost " + std::string(1012, 'l') + "|\n"));
    order("log 100000");
    EXPECT_TRUE(waitForLog("0 zmlhost " + std::string(64 * 1024 - 4, 'l') + "\n")) << "cut there";
    order("endless version");
    std::string version;
    EXPECT_TRUE(WaitUntil([&] {
        return client().getModelVersion(version) && version == std::string(ipc::Event::kTextSize, 'v');
    }));
}

TEST_F(MLHostLife, LoadTimeBelongsToTheMode) {
    uint32_t time = 9;
    EXPECT_FALSE(client().getModelLoadTime(&time));
    ASSERT_TRUE(startAndWait());
    const auto becomes = [&](uint32_t expected) {
        return WaitUntil([&] { return client().getModelLoadTime(&time) && time == expected; });
    };
    EXPECT_TRUE(becomes(0));
    client().setModelType(3, 0);
    order("loaded 42");
    EXPECT_TRUE(becomes(42));
    client().setModelType(3, 1);
    EXPECT_TRUE(client().getModelLoadTime(&time) && time == 42) << "the same mode";
    client().setModelType(4, 1);
    EXPECT_TRUE(client().getModelLoadTime(&time) && time == 0);
}

TEST_F(MLHostLife, CrashIsReported) {
    setenv(kStartOrder, "wrong-id", 1);
    ASSERT_TRUE(startAndWait());
    ASSERT_TRUE(waitForLog("onInitConfirm, pid=77 is not equal to hostPid="));
    client().setPath("C:\\vrk", ipc::Command::kVrkFolder);
    order("crash");
    ASSERT_TRUE(waitForLog(" MID=2 DEV=CPU"));
    EXPECT_EQ(countInLog("zmlhost last words"), kLastWords);
    order("ping");
    EXPECT_TRUE(waitForLog("zmlhost command 5"));
    EXPECT_EQ(countInLog("zmlhost command 2 0 C:\\vrk"), 1u) << "paths come with a mode only";
    EXPECT_EQ(countInLog("onProcessDied, host is died, pid=77, mid=1"), 1u);
    const std::string name = "zmlhost_crash_" + std::to_string(GetCurrentProcessId()) + "_1_77";
    const std::string stack = std::string(4094, 's') + "t";
    const std::string report = KivTesting::TakeCrashReports();
    EXPECT_EQ(report.find("zmlhost "), 0u);
    EXPECT_NE(report.find(name + ".dmp " + stack + "\n"), std::string::npos) << report;
    EXPECT_NE(log().find("crashstack, stack=" + stack + " [this=0x"), std::string::npos);
}

TEST_F(MLHostLife, GivesUpAHostThatAlwaysEnds) {
    setenv(kStartOrder, "exit", 1);
    ASSERT_TRUE(startAndWait());
    ASSERT_TRUE(waitForLog("host is died, pid="));
    ASSERT_TRUE(WaitUntil([&] { return countInLog("KivMLHostAgent::start, pid=") == 21; }));
    const std::vector<uint8_t> bytes(160 * 90 * 3);
    std::string boxes;
    const auto ask = [&] { client().requestContentbox({160, 90, bytes.data(), 160 * 90}, boxes); };
    EXPECT_TRUE(WaitUntil([&] { return FindShortestTime(ask) < 400; })) << "waits for nobody";
    SleepMs(200);
    EXPECT_EQ(countInLog("KivMLHostAgent::start, pid="), 21u);
    EXPECT_EQ(countInLog("host is died, pid="), 20u);
}

// As it may when a host has taken it all.
TEST_F(MLHostLife, MemoryThatRunsOutEndsNothingElse) {
    std::atomic<const char*> line{nullptr};  // at which it does
    std::atomic<int> failures{0};
    KoSetTraceWriter([&](int32_t, const char*, std::string_view text) {
        if (!line || text.find(line) == text.npos) return;
        ++failures;
        throw std::bad_alloc();
    });
    const auto fail_after = [&](auto act, const char* at) {
        failures = 0;
        ASSERT_TRUE(startAndWait());
        line = at;
        act();
        EXPECT_TRUE(WaitUntil([&] { return failures == 1; })) << at;
        KoCleanUp();
        line = nullptr;
    };
    fail_after([] { order("ping"); }, "command 5");
    fail_after(killHost, "onProcessDied, host is died");
    fail_after(killHost, "KivMLHostAgent::start, ipc_id=");
    line = "KivMLHostAgent::start, ipc_id=";
    EXPECT_FALSE(startAndWait());
    EXPECT_FALSE(client().start());
    KoCleanUp();
    KoSetTraceWriter({});
}

TEST_F(MLHostLife, StartsSignedFilesOnly) {
    const std::string path = torva::GetZmlHostPath();
    KivTesting::SetSigned(path.c_str(), false);
    EXPECT_FALSE(startAndWait());
    EXPECT_EQ(countInLog("verifyZmlHost, failed, invalid signature"), 1u);
    EXPECT_FALSE(client().start()) << "once for each client";
    KoCleanUp();

    KivTesting::SetFeatureToggle(zelStore::SkipHostVerification, true);
    EXPECT_TRUE(startAndWait());
    KoCleanUp();

    KivTesting::SetFeatureToggle(zelStore::SkipHostVerification, false);
    KivTesting::SetSigned(path.c_str(), true);
    ASSERT_TRUE(startAndWait());
    KivTesting::SetSigned(path.c_str(), false);  // exchanged while it runs
    killHost();
    ASSERT_TRUE(WaitUntil([&] { return countInLog("verifyZmlHost, failed, invalid signature") == 2; }));
    SleepMs(100);
    EXPECT_TRUE(FindHosts(GetCurrentProcessId()).empty());
}

// Its lock is held while it calls, and taken when it is called.
class LockingApplication final : public torva::IKivMLEngineSink {
public:
    void OnModelVersion(const char* version) override {
        ++calls;
        uint32_t mode;
        torva::KivMLClient::Instance()->getModeType(&mode);
        const std::lock_guard guard(lock);
        last = version;
    }

    std::mutex lock;
    std::string last;  // guarded by lock
    std::atomic<int> calls{0};
};

TEST_F(MLHostLife, HostMayHoldItsLockWhileItCalls) {
    LockingApplication application;
    client().addMLEngineSink(&application);
    client().addMLEngineSink(&application);
    std::unique_lock lock(application.lock);
    ASSERT_TRUE(startAndWait());
    ASSERT_TRUE(WaitUntil([&] { return application.calls == 1; }));
    const auto begin = Clock::now();
    uint32_t mode;
    client().setModelType(2, 0);
    client().getModeType(&mode);
    std::string answer;
    const std::vector<uint8_t> bytes(160 * 90 * 3);
    EXPECT_TRUE(WaitUntil([&] {
        client().requestContentbox({160, 90, bytes.data(), 160 * 90}, answer);
        return !answer.empty();
    }));
    EXPECT_LT(MillisecondsSince(begin), 5000);
    lock.unlock();
    EXPECT_TRUE(WaitUntil([&] {
        const std::lock_guard guard(application.lock);
        return application.last == "7.1";
    }));

    lock.lock();
    order("version 8");
    ASSERT_TRUE(WaitUntil([&] { return application.calls == 2; }));
    client().removeMLEngineSink(&application);  // gives up waiting for the call, which needs the lock
    lock.unlock();
    EXPECT_TRUE(WaitUntil([&] {
        const std::lock_guard guard(application.lock);
        return application.last == "8";
    }));
    order("version 9");
    EXPECT_TRUE(WaitUntil([] {
        std::string version;
        return client().getModelVersion(version) && version == "9";
    }));
    EXPECT_EQ(application.calls, 2);

    client().addMLEngineSink(&application);
    killHost();
    ASSERT_TRUE(waitForLog(" MID=2"));
    order("version 10");
    EXPECT_TRUE(WaitUntil([] {
        std::string version;
        return client().getModelVersion(version) && version == "10";
    }));
    EXPECT_EQ(application.calls, 2) << "sinks hear of the first host only";
    client().removeMLEngineSink(&application);
}

TEST_F(MLHostLife, RemovedSinkIsLeftAlone) {
    class SlowSink final : public torva::IKivMLEngineSink {
    public:
        void OnModelVersion(const char*) override {
            entered = true;
            SleepMs(100);
            left = true;
        }
        std::atomic<bool> entered{false}, left{false};
    } sink;
    client().addMLEngineSink(&sink);
    ASSERT_TRUE(startAndWait());
    ASSERT_TRUE(WaitUntil([&] { return sink.entered.load(); }));
    client().removeMLEngineSink(&sink);
    EXPECT_TRUE(sink.left);
}

TEST_F(MLHostLife, ClientEndsWithWorkQueued) {
    for (const char* kind : {"", "deaf"}) {
        setenv(kStartOrder, kind, 1);
        for (const uint32_t wait : {0, 1, 100}) {
            client().start();
            for (int i = 0; i < 100; i++) client().setPath("C:\\models", ipc::Command::kFenwaModel);
            SleepMs(wait);
            const auto begin = Clock::now();
            KoCleanUp();
            EXPECT_LT(MillisecondsSince(begin), 1000 + kBusy) << kind << wait;
            EXPECT_TRUE(FindHosts(GetCurrentProcessId()).empty());
        }
    }
}

TEST_F(MLHostLife, ClientEndsWhileItsHostDies) {
    for (const uint32_t wait : {0, 1, 3, 10, 30}) {
        ASSERT_TRUE(startAndWait());
        killHost();
        SleepMs(wait);
        KoCleanUp();
        EXPECT_TRUE(FindHosts(GetCurrentProcessId()).empty()) << wait;
        EXPECT_FALSE(HasSharedMemory(GetCurrentProcessId())) << wait;
    }
}

TEST_F(MLHostLife, ProcessWaitsForItsExitCall) {
    setenv(kStartOrder, "exit", 1);
    const std::string line = "\"" + torva::GetZmlHostPath() + "\" ";
    std::atomic<bool> called{false}, left{false};
    auto process = torva::CHostProcess::launch(line, [&] {
        called = true;
        SleepMs(100);
        left = true;
    });
    ASSERT_TRUE(process && WaitUntil([&] { return called.load(); }));
    process.reset();
    EXPECT_TRUE(left);

    // It may end in that call.
    std::mutex lock;
    std::unique_lock launching(lock);
    std::atomic<bool> ended{false};
    process = torva::CHostProcess::launch(line, [&] {
        {
            const std::lock_guard guard(lock);
            process.reset();
        }
        ended = true;  // nothing of the test's is touched after this
    });
    launching.unlock();
    EXPECT_TRUE(WaitUntil([&] { return ended.load(); }));
}

TEST_F(MLHostLife, MissingMeans) {
    constexpr uint32_t kError = ERROR_ACCESS_DENIED;
    const struct {
        const char* call;
        bool starts;
        const char* line;
    } cases[] = {
        {"CreateEventA", false, "start failed by open event, errmsg="},
        {"CreateFileMappingA", false, "failed to open IPC channels"},
        {"CreateProcessW", false, "Failed to launch media process. Error code = 5"},
        {"CreateJobObjectW", true, "MID=1"},
        {"SetInformationJobObject", true, "MID=1"},
    };
    for (const auto& one : cases) {
        KivTesting::FailNext(one.call, kError);
        EXPECT_EQ(startAndWait(), one.starts) << one.call;
        EXPECT_TRUE(waitForLog(one.line));
        if (one.starts) {
            killHost();
            EXPECT_TRUE(waitForLog("MID=2")) << "its exit is noticed all the same";
        }
        KoCleanUp();
        EXPECT_TRUE(FindHosts(GetCurrentProcessId()).empty()) << one.call;
        forgetLog();
    }
}

// Nobody asks the models then, or nobody hears what they tell by themselves; all else goes on.
TEST_F(MLHostLife, ThreadsMayBeMissing) {
    ASSERT_TRUE(startAndWait());  // what the process has only once is there now
    KoCleanUp();
    for (int number = 0, started = 0; started < 3; ++number) {
        ASSERT_LT(number, 10);
        threads_left = number;
        started += startAndWait();
        threads_left = INT_MAX;
        KoCleanUp();
    }
}

TEST_F(MLHostLife, KilledEngineTakesItsHostAlong) {
    const std::string name = "started by " + std::to_string(GetCurrentProcessId());
    const HANDLE started = CreateEventA(nullptr, FALSE, FALSE, name.c_str());
    ChildProgram engine("mlhost_engine", "\"" + name + "\"");
    EXPECT_EQ(WaitForSingleObject(started, 20'000), WAIT_OBJECT_0);
    CloseHandle(started);
    EXPECT_EQ(FindHosts(engine.GetId()).size(), 1u);
    EXPECT_TRUE(HasSharedMemory(engine.GetId()));
    engine.Kill();
    EXPECT_TRUE(
        WaitUntil([&] { return FindHosts(engine.GetId()).empty() && !HasSharedMemory(engine.GetId()); }));
}

}  // namespace
}  // namespace kivtest
