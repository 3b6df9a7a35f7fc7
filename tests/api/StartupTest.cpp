/*
 * Checks how the client library starts and ends, and which camera framework it settles on.
 * TorvaKivInit and TorvaKivUninit count their calls across threads, a failed start must leave
 * nothing behind, and COM belongs to the thread that began it. FailingAllocation makes memory run
 * out, and KivTesting::FailNext makes a system call fail; both are set just before the call that
 * is to meet them. A test ends as many starts as succeeded, since CountsItsCalls expects to begin
 * with none.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "EngineHost.h"
#include "FailingAllocation.h"
#include "KivCapFramework.h"
#include "KivClientSettings.h"
#include "KivTesting.h"
#include "objbase.h"

namespace kivtest {
namespace {

constexpr uint32_t kBothFrameworks = 1;

KivVideoCapFrameworkInfo GetInfo() {
    KivVideoCapFrameworkInfo info;
    // Bytes that the call doesn't write stay '#', which lets the last test see how far it wrote.
    std::memset(&info, '#', sizeof(info));
    TorvaKivVideoCapFramework(&info);
    return info;
}

class StartupTest : public testing::Test {
protected:
    KivTestScope m_scope;
};

// The first calls of the process, which is why this test comes first.
TEST_F(StartupTest, NeedsMemoryOnlyToBegin) {
    KivTesting::KeepLog(-1);
    {
        // With 0 the very first allocation fails. The block ends its effect before the start that
        // has to succeed.
        const FailingAllocation allocation(0);
        EXPECT_EQ(TorvaKivInit(0), ZEL_E_OUTOFMEMORY);
    }
    ASSERT_EQ(TorvaKivInit(0), ZEL_S_OK);
    // Ending has to work without a single allocation.
    const FailingAllocation allocation(0);
    EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
}

TEST_F(StartupTest, CountsItsCalls) {
    KivTesting::KeepLog(2);
    EXPECT_EQ(TorvaKivUninit(), ZEL_E_FAIL);
    for (int round = 0; round < 2; ++round) {
        // Needed in each round, as it holds for the next load only. Without Media Foundation the
        // framework becomes 1.
        KivTesting::FailNext("Mfplat.dll", ERROR_MOD_NOT_FOUND);
        EXPECT_EQ(TorvaKivInit(0), ZEL_S_OK);
        EXPECT_EQ(TorvaKivInit(0), ZEL_S_OK);
        EXPECT_EQ(GetInfo().init_framework, 1u) << "Media Foundation didn't start";
        // Two starts stand against this first end, so the framework stays. The second end brings
        // the count to 0 and clears it, and a third has nothing left to end.
        EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
        EXPECT_EQ(GetInfo().init_framework, 1u);
        EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
        EXPECT_EQ(GetInfo().init_framework, 0u);
        EXPECT_EQ(TorvaKivUninit(), ZEL_E_FAIL);
    }
    const std::string log = KivTesting::TakeLog();
    EXPECT_NE(log.find("TorvaKivInit(). inc ref"), std::string::npos);
    EXPECT_NE(log.find("0 KIV TorvaKivUninit(), no TorvaKivInit be called before!"), std::string::npos);
}

TEST_F(StartupTest, AFailedStartCanBeRepeated) {
    KivTesting::FailNext("CoInitialize", 0x80010106);
    EXPECT_EQ(TorvaKivInit(0), ZEL_E_FAIL);
    EXPECT_EQ(TorvaKivUninit(), ZEL_E_FAIL) << "nothing was started";

    int successes = 0;
    // Each attempt may allocate once more than the one before, so the start fails at one place
    // after another until it gets through. If it first succeeds with 5 allocations, successes ends
    // at 6; more than 1 therefore means that at least one attempt ran out of memory.
    for (KivResult result = ZEL_E_OUTOFMEMORY; result != ZEL_S_OK; ++successes) {
        const FailingAllocation allocation(successes);
        result = TorvaKivInit(0);
        ASSERT_TRUE(result == ZEL_E_OUTOFMEMORY || result == ZEL_S_OK) << successes;
    }
    EXPECT_GT(successes, 1);
    EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
    EXPECT_EQ(TorvaKivUninit(), ZEL_E_FAIL) << "the failed ones started nothing";
    std::thread([] { EXPECT_EQ(TorvaKivInitThreadContext(), ZEL_S_OK); }).join();
    // A thread that still had COM would get 1 here, not ZEL_S_OK.
    EXPECT_EQ(TorvaKivInitThreadContext(), ZEL_S_OK) << "the failed start ended COM on its thread";
    EXPECT_EQ(TorvaKivUninitThreadContext(), ZEL_S_OK);

    EXPECT_EQ(TorvaKivInit(0), ZEL_S_OK);
    // Released at the end of the test only, so the engine outlives the last TorvaKivUninit.
    KivPtr<IKivEngine> engine;
    EXPECT_EQ(TorvaKivCreateEngine(engine.Out()), ZEL_S_OK);
    EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
}

TEST_F(StartupTest, AThreadHasComOnceItAsks) {
    // A new thread surely has no COM yet, whatever other tests did on theirs.
    std::thread([] {
        EXPECT_EQ(TorvaKivInitThreadContext(), 0u);
        EXPECT_EQ(TorvaKivInitThreadContext(), 1u);
        KivTesting::FailNext("CoInitialize", 0x80010106);
        EXPECT_EQ(TorvaKivInitThreadContext(), ZEL_E_FAIL);
        // Two calls succeeded, the one that answered 1 among them, so two have to be undone. The
        // failed one doesn't count.
        EXPECT_EQ(TorvaKivUninitThreadContext(), 0u);
        EXPECT_EQ(TorvaKivUninitThreadContext(), 0u);
    }).join();
}

// The last user's thread has COM from somebody else.
TEST_F(StartupTest, ComEndsWhereItWasBegun) {
    std::thread([] { EXPECT_EQ(TorvaKivInit(0), ZEL_S_OK); }).join();
    std::thread([] {
        EXPECT_EQ(TorvaKivInitThreadContext(), 0u);
        EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
        // The answer 1 tells that this thread's COM is still there, though the library's last user
        // ended on it.
        EXPECT_EQ(TorvaKivInitThreadContext(), 1u);
    }).join();
}

TEST_F(StartupTest, TheMachineDecidesAboutTheCameraFramework) {
    // The facts are, in order: Media Foundation is there, the machine is on the list, the system's
    // version, and it is a virtual machine. Being on the list leads to 2 whatever was wanted or
    // set before. Where both are wanted but the system is old, the earlier choice stays: 0 gives 0
    // and 2 gives 2, while version 13 gives 3.
    const struct {
        const char* what;
        KivMachineFacts facts;
        bool both_wanted;
        uint32_t before;
        uint32_t chosen;
        bool host_may[4];  // set 0 to 3
    } cases[] = {
        {"no Media Foundation", {false, false, 13, false}, true, 2, 1, {true, true, false, false}},
        {"no Media Foundation, on the list", {false, true, 13, false}, true, 0, 1, {true, true, false, false}},
        {"on the list", {true, true, 13, false}, true, 0, 2, {true, true, true, true}},
        {"on the list, old system", {true, true, 12, false}, false, 1, 2, {true, true, true, false}},
        {"both", {true, false, 13, false}, true, 0, 3, {true, true, true, true}},
        {"both, newer system", {true, false, 20, false}, true, 1, 3, {true, true, true, true}},
        {"both, old system", {true, false, 12, false}, true, 0, 0, {true, true, true, false}},
        {"both, old system, host's choice", {true, false, 12, false}, true, 2, 2, {true, true, true, false}},
        {"both, virtual machine", {true, false, 13, true}, true, 1, 1, {true, true, true, false}},
        {"not both", {true, false, 13, false}, false, 0, 0, {true, true, true, true}},
        {"not both, host's choice", {true, false, 13, false}, false, 2, 2, {true, true, true, true}},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(KivChooseCapFramework(one.facts, one.both_wanted, one.before), one.chosen) << one.what;
        for (uint32_t framework = 0; framework < 4; ++framework) {
            EXPECT_EQ(KivIsCapFrameworkPossible(one.facts, framework), one.host_may[framework])
                << one.what << ", " << framework;
        }
        // A number beyond the known four isn't refused on any machine.
        EXPECT_TRUE(KivIsCapFrameworkPossible(one.facts, 9)) << one.what;
    }
}

TEST_F(StartupTest, AHostChoosesWhatTheMachineCan) {
    KivTesting::FailNext("Mfplat.dll", ERROR_MOD_NOT_FOUND);
    ASSERT_EQ(TorvaKivInit(kBothFrameworks), ZEL_S_OK);
    EXPECT_FALSE(TorvaKivSupportMP4VBG());
    // A refused choice has to leave the earlier one as it was.
    for (const uint32_t impossible : {2, 3}) {
        EXPECT_EQ(TorvaKivSetVideoFramework(impossible), ZEL_E_PLATFORM);
        EXPECT_EQ(GetInfo().init_framework, 1u);
    }
    EXPECT_EQ(TorvaKivSetVideoFramework(0), ZEL_S_OK);
    EXPECT_EQ(GetInfo().init_framework, 0u);

    // DirectShow died the last time.
    KivTesting::SetSystemValue("zel_get_process_name", "Host");
    const auto set_flag = [](uint32_t value) {
        // The value's four raw bytes. The length is given because they contain zeros, at which a
        // plain string would end.
        KivTesting::SetRegistryValue(HKEY_CURRENT_USER, "Software\\Vemora\\ZEL\\host", "zel_dshow_protection",
                                     REG_DWORD, {reinterpret_cast<const char*>(&value), sizeof(value)});
    };
    set_flag(1);
    // With the flag at 1 the call succeeds but sets 2 in place of 1. With the flag at 2 the host
    // gets the 1 it asked for.
    EXPECT_EQ(TorvaKivSetVideoFramework(1), ZEL_S_OK);
    EXPECT_EQ(GetInfo().init_framework, 2u);
    set_flag(2);
    EXPECT_EQ(TorvaKivSetVideoFramework(1), ZEL_S_OK);
    EXPECT_EQ(GetInfo().init_framework, 1u);
    EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);

    // The failure set at the top was used up by the first start, so Media Foundation loads here.
    ASSERT_EQ(TorvaKivInit(0), ZEL_S_OK);
    EXPECT_TRUE(TorvaKivSupportMP4VBG()) << "which starts this time";
    EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
}

TEST_F(StartupTest, TheFrameworkRecordLeavesTheRestOfItsTextAlone) {
    const KivVideoCapFrameworkInfo info = GetInfo();
    // Not even a terminating zero may follow the word: the whole array is compared, and behind
    // "unknown" there must still be the '#' from GetInfo.
    EXPECT_EQ(std::string(info.amd_version, sizeof(info.amd_version)), "unknown########");
    EXPECT_EQ(info.intel_version, 0);
    EXPECT_EQ(info.intel_runtime + info.amd_runtime, 0);
    EXPECT_EQ(info.selected_framework, 0u);
}

}  // namespace
}  // namespace kivtest
