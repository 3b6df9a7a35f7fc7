#include <algorithm>

#include "EffectsSession.h"
#include "KivProcessState.h"

namespace kivtest {
namespace {

class EffectsLibraryTest : public EffectsSession {
protected:
    bool Loads() {
        KivBrbParam brb{};
        brb.enabled = 1;
        const KivTouchupParam touchup{1, 1};
        const KivResult results[]{m_node->SetBrbMode(&brb), m_node->SetRelightingMode(true),
                                  m_node->SetTouchupMode(&touchup)};
        EXPECT_TRUE(std::ranges::all_of(results, [&](KivResult result) { return result == results[0]; }));
        EXPECT_TRUE(results[0] == ZEL_S_OK || results[0] == ZEL_E_MODULE_LOAD);
        return results[0] == ZEL_S_OK;
    }
    // The exit code tells what it found: the SDK is loaded once in a process, so this one is another.
    [[noreturn]] void TryWithoutEachPart() {
        int found = 0;
        for (const char* missing :
             {"FenwaSDK.dll", "GetProcAddress GetFenwaSDKVersion", "GetProcAddress FenwaSDKSetLogFunctionV2",
              "GetProcAddress FenwaSDKSetLogThresholdLevel",
              "GetProcAddress FenwaSDKSetUnrecoverableErrorCallbackFunction",
              "GetProcAddress GetSuggestedFenwaSDKGPUSettings_V2", "GetProcAddress CreateFenwaSDKBRBFeature",
              "GetProcAddress DestroyFenwaSDKBRBFeature", "GetProcAddress GetStandardBRBFeatureConfiguration",
              "GetProcAddress CreateFenwaSDKRelightingFeature",
              "GetProcAddress DestroyFenwaSDKRelightingFeature",
              "GetProcAddress FenwaSDKSetFrameTimingCallbackFunction"}) {
            KivTesting::FailNext(missing, 1, 3);
            found += Loads();
        }
        found += Loads() ? 0 : 100;
        m_node.reset();
        std::exit(found);
    }
};

TEST_F(EffectsLibraryTest, EveryEntryPointIsNeeded) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(TryWithoutEachPart(), testing::ExitedWithCode(0), "");
}

TEST_F(EffectsLibraryTest, ItsWordsReachLogStoreAndHost) {
    static int errors = 0;
    KivTesting::KeepLog(2);
    KivGetProcessState().fenwa_error_callback = [] { ++errors; };
    ASSERT_TRUE(Loads());
    Advance(10);
    EXPECT_NE(KivTesting::TakeLog().find("2 FenwaSDK relighting is ready\n"), std::string::npos);
    FenwaSDKLogCallback(nullptr, 4, "detail");
    FenwaSDKLogCallback(nullptr, 7, "unheard of");
    EXPECT_EQ(KivTesting::TakeLog(), "-1 FenwaSDK unheard of\n");
    EXPECT_EQ(KivTesting::GetConfig("FenwaSDKVersion", 5).ToString(), "v1.3.2.0");
    KivTesting::FailNext("FenwaRelightingFeature::Process", 1);
    m_output->video_type = zel::ZelBGRA32;
    EXPECT_EQ(m_node->ProcessPAR(*m_output, {}), ZEL_E_FAIL);
    EXPECT_EQ(errors, 1);
    KivGetProcessState().fenwa_error_callback = nullptr;
}

TEST_F(EffectsLibraryTest, TimesAreAveraged) {
    KivTesting::KeepLog(2);
    const int32_t parts[]{1, 3, 0, 5};
    const double durations[]{4, 2, 9, 9};
    const auto report = [&](uint64_t flags, int32_t count) {
        FenwaSDKFrameTimingCallback(nullptr, 0, 0, 0, 0, flags, count, parts, durations);
    };
    report(1000, 2);  // ends what came before
    KivTesting::TakeLog();
    for (int i = 0; i < 1000; ++i) report(1000, 2);
    EXPECT_NE(KivTesting::TakeLog().find("average complete frame: 4"), std::string::npos);
    report(1000, 4);
    const std::string log = KivTesting::TakeLog();
    EXPECT_NE(log.find("1 KIV FenwaSDKFrameTimingCallback, invalid interval index: -1\n"), std::string::npos);
    EXPECT_NE(log.find("invalid interval index: 4\n"), std::string::npos);
}

}  // namespace
}  // namespace kivtest
