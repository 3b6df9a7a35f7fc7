/*
 * Tests the life of the Intel runtime and its sessions, and the mark that remembers a driver start
 * which ended the process. The runtime is loaded by KivIntelMediaInit and let go by
 * KivIntelMediaUninit, but open sessions, lost drivers and hanging calls keep its library loaded
 * beyond that. Faults are armed with FailNext before the call they are to hit. What would end the
 * process runs in a child, and the parent judges by its exit code or signal, and by the mark left
 * behind.
 */
#include <gtest/gtest.h>

#include <csignal>
#include <functional>
#include <optional>
#include <thread>

#include "CKivDriverThread.h"
#include "CKivHwProtectionGuard.h"
#include "CKivIntelHWBase.h"
#include "CKivProtection.h"
#include "KivHardware.h"
#include "KivHardwareRuntimes.h"
#include "KivProcessState.h"
#include "KivTesting.h"
#include "LoadedLibrary.h"

namespace kivtest {
namespace {

using namespace torva;

constexpr const char* kIntel = "libmfxhw64.dll";

// With the Intel runtime found. By this name these tests run first: others leave a runtime that hangs.
class RuntimeDeathTest : public testing::Test {
protected:
    // The threadsafe style starts the program anew for each death test and runs it up to the
    // deadly statement, so this constructor runs in the child as well. The version is emptied
    // because a known one isn't asked for again. The runtime must be installed before the init
    // that looks for it.
    RuntimeDeathTest() {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        KivGetProcessState().intel_version.Set("");
        KivTesting::KeepLog(2);
        KivTesting::InstallRuntime(kIntel);
        EXPECT_EQ(KivIntelMediaInit(), 1);
    }
    // Some tests have already called this themselves, so it has to bear a second call. The members
    // are still alive here, so the runtime goes before m_scope does.
    ~RuntimeDeathTest() override { KivIntelMediaUninit(); }

    static size_t CountLines(const std::string& log, const std::string& text) {
        size_t count = 0;
        // Counts places rather than lines: a line that holds the text twice counts twice.
        for (size_t at = log.find(text); at != log.npos; at = log.find(text, at + 1)) ++count;
        return count;
    }

    // As a member of the base it outlives the members and the body of any test built on this
    // class.
    const KivTestScope m_scope;
};

TEST_F(RuntimeDeathTest, ASessionOutlivesTheEngineAndItsRuntimesFile) {
    std::optional<CKivIntelHWBase> session(std::in_place);
    ASSERT_EQ(session->InitSession(), MFX_ERR_NONE);
    EXPECT_EQ(session->InitSession(), MFX_ERR_UNKNOWN) << "it has one";
    // The engine lets go of the runtime, but the open session has its own hold on the library,
    // which is what the rest of the test relies on.
    KivIntelMediaUninit();
    KivTesting::RemoveRuntimes();
    EXPECT_EQ(CKivIntelHWBase().InitSession(), MFX_ERR_UNKNOWN) << "new ones can't be had";

    mfxVideoParam param{};
    // Errors are negative, so this says that the runtime refused the null arguments. MFX_ERR_NONE
    // would be no proof of a call, since a call that isn't made returns it too.
    EXPECT_LT(session->EncoderQuery(nullptr, nullptr), MFX_ERR_NONE);
    EXPECT_LT(session->DecoderInit(&param), MFX_ERR_NONE);
    EXPECT_FALSE(session->TakeFailure()) << "the runtime answered";
    EXPECT_TRUE(IsLibraryLoaded(kIntel));
    // The last holder is gone, so now the library is unloaded, and with its file removed the next
    // init finds nothing.
    session.reset();
    EXPECT_FALSE(IsLibraryLoaded(kIntel));
    EXPECT_EQ(KivIntelMediaInit(), 0);
    KivTesting::InstallRuntime(kIntel);
    EXPECT_EQ(KivIntelMediaInit(), 1);
}

// What hangs in the runtime can't be closed, nor lose the ground under its feet.
TEST_F(RuntimeDeathTest, ALostDriverIsLeftAlone) {
    // Runs in the child only, where std::exit ends it; what follows EXPECT_EXIT runs in the
    // parent.
    const auto lose = [] {
        for (const mfxStatus status : {MFX_ERR_GPU_HANG, MFX_ERR_DEVICE_FAILED, MFX_ERR_DEVICE_LOST}) {
            CKivIntelHWBase session;
            EXPECT_EQ(session.InitSession(), MFX_ERR_NONE);
            session.SetFatalStatus(status);
            for (const char* call : {"MFXVideoENCODE_Close", "MFXClose"}) {
                // Either call would abort the process if it reached the runtime, so an exit with
                // code 0 proves that neither was made, though both wrappers report MFX_ERR_NONE.
                KivTesting::FailNext(call, KivTesting::kRuntimeAborts);
            }
            EXPECT_EQ(session.EncoderClose(), MFX_ERR_NONE);
            EXPECT_EQ(session.UninitSession(), MFX_ERR_NONE);
            EXPECT_FALSE(session.HasSession());
        }
        KivIntelMediaUninit();
        // No session is left and the engine has let go, yet the library must stay: a lost driver
        // may still be running code in it.
        EXPECT_TRUE(IsLibraryLoaded(kIntel));
        // Failed expectations in the child aren't seen by the parent, so they are passed on as
        // exit code 1.
        std::exit(HasFailure());
    };
    EXPECT_EXIT(lose(), testing::ExitedWithCode(0), "");

    CKivIntelHWBase session;
    ASSERT_EQ(session.InitSession(), MFX_ERR_NONE);
    // Not each fatal status means a lost driver. After this one MFXClose is still called, and the
    // status it returns gets through to the caller.
    session.SetFatalStatus(MFX_ERR_MEMORY_ALLOC);
    KivTesting::FailNext("MFXClose", static_cast<uint32_t>(MFX_ERR_ABORTED));
    EXPECT_EQ(session.UninitSession(), MFX_ERR_ABORTED) << "this one still answers";
}

// Who is left behind in a call holds up neither the caller nor the end of the process.
TEST_F(RuntimeDeathTest, ACallThatHangsIsLeftBehind) {
    // The session belongs to the work object and not to the test, so it can stay with a thread
    // that never comes back.
    struct Session final : KivDriverWork {
        void Open() { session.InitSession(); }
        void Throw() { throw std::bad_alloc(); }
        CKivIntelHWBase session;
    };
    const auto end = [] {
        {
            CKivDriverThread thread(std::make_unique<Session>());
            // An exception thrown in the work comes out of Run at the caller, and the thread can
            // be used afterwards.
            EXPECT_THROW(thread.Run(&Session::Throw), std::bad_alloc);
            KivTesting::FailNext("MFXInit", KivTesting::kRuntimeHangs);
            // The limit runs out while MFXInit hangs, and false says that the work didn't finish.
            EXPECT_FALSE(thread.Run(&Session::Open, 50));
            // No limit is given here, so waiting for the stuck thread would hang the test; Run has
            // to refuse at once.
            EXPECT_FALSE(thread.Run(&Session::Open)) << "nobody waits again";
        }
        KivIntelMediaUninit();
        // The stuck thread is still inside the library, so unloading it would pull the code away
        // from under it.
        EXPECT_TRUE(IsLibraryLoaded(kIntel));
        std::exit(HasFailure());
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST_F(RuntimeDeathTest, TheFirstSessionTellsTheVersion) {
    // The minor number is compared as a number: 9 is below 16, though as text "1.9" would sort
    // after "1.16". Support for sharing starts at 16.
    const struct {
        const char* version;
        uint16_t minor;
        bool for_share;
    } cases[]{{"1.35", 35, true}, {"1.16", 16, true}, {"1.15", 15, false}, {"1.9", 9, false}};
    auto& text = KivGetProcessState().intel_version;
    for (const auto& one : cases) {
        SCOPED_TRACE(one.version);
        text.Set("");
        KivTesting::SetSystemValue("MFXQueryVersion", one.version);
        EXPECT_EQ(CKivIntelHWBase::IsEncodeSupportForShare(), one.for_share);
        EXPECT_EQ(text.Get(), one.version);
        EXPECT_EQ(CKivIntelHWBase::GetMinorVersion(), one.minor);
    }
    KivTesting::SetSystemValue("MFXQueryVersion", "1.20");
    KivTesting::TakeLog();
    // The text still holds 1.9 from the last case, so the runtime isn't asked and its 1.20 goes
    // unnoticed.
    EXPECT_FALSE(CKivIntelHWBase::IsEncodeSupportForShare());
    EXPECT_EQ(KivTesting::TakeLog(), "2 KIV CKivIntelHWBase::IsEncodeSupportForShare() version=1.9\n");

    // A failed query must leave the text empty. If it stored anything, the next call would take
    // that for the version and not ask again, and so miss the 1.20 that allows sharing.
    for (const uint32_t fault : {static_cast<uint32_t>(MFX_ERR_INVALID_HANDLE), +KivTesting::kRuntimeThrows}) {
        text.Set("");
        KivTesting::FailNext("MFXQueryVersion", fault);
        EXPECT_FALSE(CKivIntelHWBase::IsEncodeSupportForShare());
        EXPECT_EQ(text.Get(), "");
        EXPECT_TRUE(CKivIntelHWBase::IsEncodeSupportForShare()) << "the next session asks again";
    }
    text.Set("");
    // With neither a known version nor a runtime to ask, the answer is no.
    KivIntelMediaUninit();
    EXPECT_FALSE(CKivIntelHWBase::IsEncodeSupportForShare());
}

TEST_F(RuntimeDeathTest, EveryCallTellsWhetherItWasMade) {
    // The name is the one the wrapper writes to the log, the entry the runtime function on which
    // the fault is armed.
    const struct {
        const char* name;
        const char* entry;
        std::function<mfxStatus(CKivIntelHWBase&)> call;
    } cases[]{
        {"CoreSyncOperation", "MFXVideoCORE_SyncOperation",
         [](auto& session) { return session.CoreSyncOperation(nullptr, 0); }},
        {"EncoderQuery", "MFXVideoENCODE_Query",
         [](auto& session) { return session.EncoderQuery(nullptr, nullptr); }},
        {"EncoderQueryIOSurf", "MFXVideoENCODE_QueryIOSurf",
         [](auto& session) { return session.EncoderQueryIOSurf(nullptr, nullptr); }},
        {"EncoderInit", "MFXVideoENCODE_Init", [](auto& session) { return session.EncoderInit(nullptr); }},
        {"EncoderReset", "MFXVideoENCODE_Reset", [](auto& session) { return session.EncoderReset(nullptr); }},
        {"EncoderClose", "MFXVideoENCODE_Close", [](auto& session) { return session.EncoderClose(); }},
        {"EncoderEncodeFrameAsync", "MFXVideoENCODE_EncodeFrameAsync",
         [](auto& session) { return session.EncoderEncodeFrameAsync(nullptr, nullptr, nullptr, nullptr); }},
        {"DecoderDecodeHeader", "MFXVideoDECODE_DecodeHeader",
         [](auto& session) { return session.DecoderDecodeHeader(nullptr, nullptr); }},
        {"DecoderQuery", "MFXVideoDECODE_Query",
         [](auto& session) { return session.DecoderQuery(nullptr, nullptr); }},
        {"DecoderQueryIOSurf", "MFXVideoDECODE_QueryIOSurf",
         [](auto& session) { return session.DecoderQueryIOSurf(nullptr, nullptr); }},
        {"DecoderInit", "MFXVideoDECODE_Init", [](auto& session) { return session.DecoderInit(nullptr); }},
        {"DecoderClose", "MFXVideoDECODE_Close", [](auto& session) { return session.DecoderClose(); }},
        {"DecoderDecodeFrameAsync", "MFXVideoDECODE_DecodeFrameAsync",
         [](auto& session) { return session.DecoderDecodeFrameAsync(nullptr, nullptr, nullptr, nullptr); }},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        CKivIntelHWBase session;
        // The status alone doesn't tell a success from a call that was never made; callers have to
        // ask TakeFailure as well.
        EXPECT_EQ(one.call(session), MFX_ERR_NONE);
        EXPECT_TRUE(session.TakeFailure()) << "there is no session";
        ASSERT_EQ(session.InitSession(), MFX_ERR_NONE);

        // An error that the runtime returns is an answer: it is passed on as it is and isn't a
        // failure in the sense of TakeFailure.
        KivTesting::FailNext(one.entry, static_cast<uint32_t>(MFX_ERR_NOT_ENOUGH_BUFFER));
        EXPECT_EQ(one.call(session), MFX_ERR_NOT_ENOUGH_BUFFER);
        EXPECT_FALSE(session.TakeFailure());

        // Empties the log, so that the comparison below sees the line of this one call only.
        KivTesting::TakeLog();
        KivTesting::FailNext(one.entry, KivTesting::kRuntimeThrows);
        EXPECT_EQ(one.call(session), MFX_ERR_NONE);
        EXPECT_EQ(KivTesting::TakeLog(), "0 KIV CKivIntelHWBase::" + std::string(one.name) + " EXCEPTION!!!\n");
        EXPECT_TRUE(session.TakeFailure());
        // Asking takes the failure away, so one failure is reported once.
        EXPECT_FALSE(session.TakeFailure());
    }
}

TEST_F(RuntimeDeathTest, ASessionThatDoesNotOpenIsNone) {
    CKivIntelHWBase session;
    // A status from MFXInit is passed on, while an exception turns into MFX_ERR_UNKNOWN. Neither
    // leaves a session behind, so the same object can try again.
    for (const auto& [fault, status] :
         {std::pair{static_cast<uint32_t>(MFX_ERR_UNSUPPORTED), MFX_ERR_UNSUPPORTED},
          {+KivTesting::kRuntimeThrows, MFX_ERR_UNKNOWN}}) {
        KivTesting::FailNext("MFXInit", fault);
        EXPECT_EQ(session.InitSession(), status);
        EXPECT_FALSE(session.HasSession());
    }
    ASSERT_EQ(session.InitSession(), MFX_ERR_NONE);
    KivTesting::FailNext("MFXClose", KivTesting::kRuntimeThrows);
    // The session counts as closed even though the runtime threw, and closing it again does
    // nothing.
    EXPECT_EQ(session.UninitSession(), MFX_ERR_NONE);
    EXPECT_EQ(session.UninitSession(), MFX_ERR_NONE);
    // One line from the MFXInit that threw and one from MFXClose; the plain error status wrote
    // none.
    EXPECT_EQ(CountLines(KivTesting::TakeLog(), "EXCEPTION!!!"), 2u);
    KivIntelMediaUninit();
    // Shows that neither the failed openings nor the failed close kept a hold on the library.
    EXPECT_FALSE(IsLibraryLoaded(kIntel));
}

// The mark of a driver that is being started.
class DriverStartDeathTest : public RuntimeDeathTest {
protected:
    // True for any value but zero, so also for the 2 that a guard doesn't take for the mark.
    static bool IsMarked() { return CKivProtection::GetValue(CKivProtection::kHardware, ""); }

    // A process that comes to its end while the driver starts; the next run knows.
    static void DieInside(uint32_t fault, int signal) {
        // The child sets the mark and dies with it. The parent can read it afterwards because it
        // is kept outside the process.
        EXPECT_EXIT(StartDriver(fault), testing::KilledBySignal(signal), "");
        EXPECT_TRUE(IsMarked());
        // The mark is shared by the vendors: a start that died under the Intel guard keeps the AMF
        // one out too.
        for (const char* vendor : {"CKivIntelHwProtection", "CKivAmfHwProtection"}) {
            KivTesting::TakeLog();
            EXPECT_FALSE(CKivHwProtectionGuard(vendor).IsAllowed());
            EXPECT_EQ(CountLines(KivTesting::TakeLog(), std::string(vendor) + "::GetValue value=1\n"), 1u);
        }
        // The refused guards have been destroyed by now, and a guard that was refused must not
        // clear the mark.
        EXPECT_TRUE(IsMarked()) << "for good";
    }

private:
    static void StartDriver(uint32_t fault) {
        KivTesting::FailNext("MFXVideoENCODE_Init", fault);
        if (fault == KivTesting::kRuntimeHangs) {
            // A hanging call never returns, so another thread has to end the process. It waits for
            // the mark, as a kill before that would leave nothing to remember. SIGKILL can't be
            // caught, so no destructor gets to clear the mark.
            std::thread([] {
                while (!IsMarked()) std::this_thread::yield();
                raise(SIGKILL);
            }).detach();
        }
        // The guard comes before the session, so that the mark is set before the driver is
        // touched.
        const CKivHwProtectionGuard guard("CKivIntelHwProtection");
        CKivIntelHWBase session;
        session.InitSession();
        session.EncoderInit(nullptr);
    }
};

TEST_F(DriverStartDeathTest, OneThatCrashesTheProcessIsRemembered) {
    DieInside(KivTesting::kRuntimeAborts, SIGABRT);
}

TEST_F(DriverStartDeathTest, OneThatHangsTheProcessIsRemembered) {
    DieInside(KivTesting::kRuntimeHangs, SIGKILL);
}

TEST_F(DriverStartDeathTest, OneFollowsTheOther) {
    std::optional<CKivHwProtectionGuard> first(std::in_place, "CKivIntelHwProtection");
    EXPECT_TRUE(first->IsAllowed());
    EXPECT_TRUE(IsMarked());
    // The second guard may be made while the first is alive or after it has gone. In both cases it
    // must be allowed: a mark held by a living guard isn't one left by a crash.
    std::thread second([] {
        const CKivHwProtectionGuard guard("CKivAmfHwProtection");
        EXPECT_TRUE(guard.IsAllowed());
        EXPECT_TRUE(IsMarked());
    });
    // Has to come before the join, or the second thread would be waiting for a guard that this one
    // still holds.
    first.reset();
    second.join();
    EXPECT_FALSE(IsMarked());

    try {
        const CKivHwProtectionGuard guard("CKivIntelHwProtection");
        throw std::bad_alloc();
    } catch (const std::bad_alloc&) {
        // Unwinding destroys the guard before the handler runs, so an exception isn't remembered
        // as a crash.
        EXPECT_FALSE(IsMarked());
    }
    CKivProtection::SetValue(CKivProtection::kHardware, 2);
    EXPECT_TRUE(CKivHwProtectionGuard("CKivIntelHwProtection").IsAllowed()) << "only 1 is the mark";
}

TEST_F(DriverStartDeathTest, NobodyWaitsForeverForOneThatHangs) {
    // The clock is moved by hand, so the wait needs no real time.
    KivTesting::SetTime(1'000'000);
    std::optional<CKivHwProtectionGuard> hanging(std::in_place, "CKivIntelHwProtection");
    std::atomic<bool> refused{false};
    std::thread second([&] { refused = !CKivHwProtectionGuard("CKivIntelHwProtection").IsAllowed(); });
    KivTesting::AdvanceTime(4'900'000);
    // After 4'900'000 the second guard must still be waiting. The loop then goes on in small steps
    // until it gives up, because that thread may have begun its wait late and one fixed step could
    // fall short.
    EXPECT_FALSE(refused);
    while (!refused) KivTesting::AdvanceTime(100'000);
    second.join();
    EXPECT_TRUE(IsMarked()) << "by the one that hangs";
    // Only the guard that set the mark clears it; the one that gave up left it in place.
    hanging.reset();
    EXPECT_FALSE(IsMarked());
}

}  // namespace
}  // namespace kivtest
