#include "KivMediaUtil.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "IKivVideoDeliverer.h"
#include "KivTesting.h"

using namespace torva;

TEST(MediaUtil, TimesOnTheFrameGrid) {
    const auto align = [](uint32_t time, float rate) {
        uint32_t aligned = 77;
        EXPECT_EQ(KivAlignTimeToFrameRate(time, rate, &aligned), ZEL_S_OK);
        return aligned;
    };
    EXPECT_EQ(align(0, 30), 0u);
    EXPECT_EQ(align(49, 30), 33u);
    EXPECT_EQ(align(50, 30), 66u);
    EXPECT_EQ(align(290, 100), 290u);
    // After a week of up-time the pictures still have times of their own.
    for (uint32_t picture = 0; picture < 300; ++picture) {
        const uint32_t time = 600000000 + picture * 100 / 3;
        EXPECT_NEAR(align(time, 30), time, 1);
    }
    uint32_t aligned = 77;
    EXPECT_EQ(KivAlignTimeToFrameRate(1, 0, &aligned), ZEL_E_INVALIDARG);
    EXPECT_EQ(aligned, 77u);
}

TEST(MediaUtil, Texts) {
    EXPECT_EQ(KivGuidToString(IKivVideoDeliverer::kIid), "{131d8d30-10d6-459f-a956-9bf682932b08}");
    WCHAR wide[8];
    char text[8];
    EXPECT_EQ(KivUtf8ToWide(nullptr, 0, "\xC3\xA4z", 3), 2);
    EXPECT_EQ(KivUtf8ToWide(wide, 8, "\xC3\xA4z", 3), 2);
    EXPECT_EQ(KivWideToUtf8(text, 0, wide, 2), 3);
    EXPECT_EQ(KivWideToUtf8(text, 8, wide, 2), 3);
    EXPECT_EQ(std::string(text, 3), "\xC3\xA4z");
    EXPECT_EQ(KivUtf8ToWide(wide, 8, nullptr, 3), 0);
}

TEST(MediaUtil, CodecTraceLevel) {
    const KivTestScope scope;
    EXPECT_EQ(KivGetTraceLevelFromConfig(0), 4u);
    for (const auto& [value, mask] :
         {std::pair{"-1", 0u}, {"0", 1u}, {"1", 2u}, {"2", 4u}, {"3", 8u}, {"4", 16u}, {"5", 4u}}) {
        KivTesting::SetSystemValue("zel_trace_level", value);
        EXPECT_EQ(KivGetTraceLevelFromConfig(0), mask) << value;
    }
}

TEST(MediaUtil, PostedCallsRunOnAnotherThread) {
    std::promise<std::thread::id> ran;
    KivPostInvokeEvent([&] { ran.set_value(std::this_thread::get_id()); });
    EXPECT_NE(ran.get_future().get(), std::this_thread::get_id());
}
