#include <gtest/gtest.h>

#include <cmath>

#include "CBackground.h"
#include "EffectBudgets.h"
#include "KivProcessState.h"
#include "KivTesting.h"
#include "ModelChoice.h"
#include "ModelFolders.h"

using namespace torva;

namespace {

TEST(EffectBudgets, FollowTheMostDemandingEffect) {
    constexpr uint32_t kFull = 0;  // 24, or 30 where the machine is strong
    const struct {
        PortraitEffects effects;
        EffectBudgets budgets;
    } cases[] = {
        {{}, {30, kFull, 6}},
        {{.background = true}, {kFull, kFull, 6}},
        {{.background = true, .gestures = true, .be_right_back = true}, {kFull, kFull, 6}},
        {{.background = true, .be_right_back = true}, {kFull, kFull, 1}},
        {{.background = true, .relighting = true}, {kFull, kFull, 1}},
        {{.touch_up = true}, {kFull, kFull, 6}},
        {{.gestures = true, .touch_up = true}, {kFull, kFull, 6}},
        {{.relighting = true}, {30, 1, 1}},
        {{.gestures = true}, {6, 6, 6}},
        {{.be_right_back = true}, {1, 1, 1}},
        {{.gestures = true, .be_right_back = true}, {6, 6, 6}},
        {{.gestures = true, .relighting = true}, {30, 6, 6}},
        {{.be_right_back = true, .relighting = true}, {30, 1, 1}},
    };
    for (const auto& one : cases) {
        for (const bool high : {false, true}) {
            EffectBudgets wanted = one.budgets;
            for (uint32_t* rate : {&wanted.required, &wanted.infer})
                if (*rate == kFull) *rate = high ? 30 : 24;
            const EffectBudgets is = GetEffectBudgets(one.effects, high);
            EXPECT_EQ(is, wanted) << &one - cases << ": " << is.required << " " << is.infer << " " << is.skip;
        }
    }
}

TEST(BlurLevel, IsAFifthOfTheSigma) {
    const std::pair<float, uint32_t> cases[] = {{52, 10}, {52.5f, 3}, {60, 3},    {2, 3},     {2.5f, 1},
                                                {15, 3},  {-10, 3},   {22.5f, 5}, {1e30f, 3}, {NAN, 3}};
    for (const auto& [sigma, level] : cases) EXPECT_EQ(GetBlurLevel(sigma), level) << sigma;
}

TEST(ModelChoice, LargeModelNeedsAStrongProcessor) {
    KivTestScope scope;
    const struct {
        const char* cores;
        const char* brand;
        bool fast;
    } cases[] = {
        {"4", "Intel(R) Core(TM) i7-8650U CPU @ 1.90GHz", true},
        {"4", "Intel(R) Core(TM) i7-7700HQ CPU @ 2.80GHz", false},
        {"4", "Intel(R) Core(TM) i7-1065G7 CPU @ 1.30GHz", true},
        {"4", "Intel(R) Core(TM) i9-7900X CPU @ 3.30GHz", true},
        {"4", "Intel(R) Core(TM) i5-10210U CPU @ 1.60GHz", false},
        {"4", "Intel(R) Core(TM) m3-8100Y CPU @ 1.10GHz", false},
        {"4", "Intel(R) Core(TM) M-5Y71 CPU @ 1.20GHz", false},
        {"2", "Intel(R) Core(TM) i7-8650U CPU @ 1.90GHz", false},
        {"4", "Intel(R) Xeon(R) CPU E3-1220 v5 @ 3.00GHz", true},
        {"6", "AMD Ryzen 5 3600 6-Core Processor", false},
        {"7", "AMD Ryzen 7 3700X 8-Core Processor", false},
        {"8", "AMD Ryzen 7 3700X 8-Core Processor", true},
        {"12", "AMD Ryzen 9 3900X 12-Core Processor", true},
        {"6", "", false},
    };
    for (const auto& one : cases) {
        KivTesting::SetSystemValue("get_cpu_core", one.cores);
        KivTesting::SetSystemValue("get_cpu_brand", one.brand);
        EXPECT_EQ(IsFastProcessor(AskProcessor()), one.fast) << one.cores << " " << one.brand;
    }
}

TEST(ModelChoice, RuntimeNeedsAnAmdProcessorOrANewIntelDriver) {
    KivTestScope scope;
    const struct {
        const char* brand;
        const char* adapters;
        bool enabled, valid;
    } cases[] = {
        {"AMD Ryzen 5", "", true, true},  // whatever the graphics are
        {"", "31.0.101.2116 Intel Iris", false, false},
        {"Intel", "", false, false},
        {"Intel", "31.0.101.2116 INTEL Iris", true, true},
        {"Intel", "1.0.101.2115 Intel Iris", true, true},
        {"Intel", "31.0.101.2114 Intel Iris", false, true},
        {"Intel", "31.0.100.9999 Intel Iris", false, true},
        {"Intel", "31.0.102.1 Intel Iris", true, true},
        {"Intel", "31.0.101 Intel Iris", false, true},
        {"Intel", "31.0..2116 Intel Iris", false, true},
        {"Intel", "31.0.101.99999999999 Intel Iris", false, true},
        {"Intel", "31.0.101.2116 Other", false, true},
        {"Intel", "31.0.200.1 Other\n31.0.101.2000 Intel\n31.0.101.3000 Intel", true, true},
    };
    for (const auto& one : cases) {
        KivTesting::SetSystemValue("get_cpu_brand", one.brand);
        KivTesting::SetSystemValue("getGpuInfo", one.adapters);
        const RuntimeChoice choice = ChooseRuntime(true);
        EXPECT_EQ(choice.enabled, one.enabled) << one.brand << " " << one.adapters;
        EXPECT_EQ(choice.valid, one.valid) << one.brand << " " << one.adapters;
        EXPECT_FALSE(ChooseRuntime(false).enabled);
    }
    // An adapter without a name may be the right one.
    const std::vector<std::string> versions{"1.0.101.9", "", "2.0.101.2115", "3.0.101.5000"};
    EXPECT_EQ(FindQualifiedIntelDriver({"Intel", "Intel"}, versions, "20.0.101.2115"), &versions[2]);
    EXPECT_EQ(FindQualifiedIntelDriver({"a", "b", "c", "d"}, versions, "20.0.101.2115"), nullptr);
}

TEST(ModelChoice, ModeTypeFollowsWhatRunsOnTheMachine) {
    KivTestScope scope;
    EXPECT_FALSE(HasNeuralProcessor("intel"));
    KivTesting::SetSystemValue("getNpuInfo", "Intel(R) AI Boost");
    EXPECT_TRUE(HasNeuralProcessor("intel"));
    EXPECT_FALSE(HasNeuralProcessor("other"));

    constexpr ModelWishes kPlain{}, kMissing{.relighting = true, .runtime = true, .neural_processor = true};
    constexpr ModelWishes kLight{.relighting = true, .runtime_exists = true};
    constexpr ModelWishes kRuntime{.runtime = true, .runtime_exists = true};
    constexpr ModelWishes kNeural{.relighting = true, .runtime_exists = true, .neural_processor = true};
    const struct {
        uint32_t set;
        ModelWishes wishes;
        uint32_t mode, framework;
    } cases[] = {{0, kNeural, 0, 0},  {1, kNeural, 1, 0},  {2, kPlain, 6, 4},   {3, kPlain, 7, 5},
                 {2, kMissing, 6, 4}, {2, kLight, 8, 6},   {3, kLight, 9, 7},   {6, kRuntime, 8, 6},
                 {7, kRuntime, 9, 7}, {2, kNeural, 10, 8}, {3, kNeural, 9, 7},  {8, kPlain, 6, 4},
                 {9, kPlain, 7, 5},   {8, kNeural, 10, 8}, {10, kPlain, 10, 8}, {11, kRuntime, 11, 0}};
    for (const auto& one : cases) {
        const uint32_t mode = ChooseModel(one.set, one.wishes);
        EXPECT_EQ(mode, one.mode) << one.set;
        EXPECT_EQ(GetFrameworkType(mode), one.framework) << mode;
        EXPECT_EQ(RunsOnRuntime(mode), mode >= 8 && mode <= 10);
    }
    EXPECT_EQ(GetFrameworkType(2), 4u);
    EXPECT_EQ(GetFrameworkType(3), 5u);
}

TEST(ModelFolders, LieBesideTheProgramUnlessSet) {
    const std::string models = GetEffectsModelFolder(), runtime = GetRuntimeFolder();
    EXPECT_TRUE(models.ends_with("\\fenwa")) << models;
    EXPECT_TRUE(runtime.ends_with("\\x64")) << runtime;
    KivGetProcessState().fenwa_folder.Set("C:\\models");
    KivGetProcessState().vrk_folder.Set("C:\\runtime");
    EXPECT_EQ(GetEffectsModelFolder(), "C:\\models");
    EXPECT_EQ(GetRuntimeFolder(), "C:\\runtime");
    KivGetProcessState().fenwa_folder.Set({});
    KivGetProcessState().vrk_folder.Set({});
}

}  // namespace
