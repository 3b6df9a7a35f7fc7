#include <gtest/gtest.h>

#include <vector>

#include "CFrameRateFilter.h"
#include "CFrameRateMonitor.h"
#include "KivTesting.h"

using namespace torva;

namespace {

constexpr uint32_t kStart = 100000;

// Which of so many frames, one every `interval` ms, are dropped.
std::vector<uint32_t> Dropped(CFrameRateFilter& filter, uint32_t frames, uint32_t interval) {
    std::vector<uint32_t> dropped;
    for (uint32_t frame = 0; frame < frames; ++frame) {
        if (!filter.CheckFrame(kStart + frame * interval)) dropped.push_back(frame);
    }
    return dropped;
}

float Feed(CFrameRateMonitor& monitor, uint32_t& time, uint32_t frames, uint32_t interval, bool* changed) {
    float rate = 0;
    while (frames-- > 0) rate = monitor.CalcFps(time += interval, changed);
    return rate;
}

}  // namespace

TEST(FrameRateFilter, KeepsTheTargetRate) {
    CFrameRateFilter filter;
    EXPECT_EQ(Dropped(filter, 12, 10), (std::vector<uint32_t>{1, 2, 4, 5, 6, 8, 9, 10}));
    filter.Reset(30);
    EXPECT_TRUE(Dropped(filter, 61, 40).empty());
    filter.Reset(30);
    EXPECT_EQ(Dropped(filter, 60, 33), std::vector<uint32_t>{51});
    EXPECT_TRUE(filter.CheckFrame(kStart - 1));  // an earlier time opens a new window
    EXPECT_FALSE(filter.CheckFrame(kStart));
    EXPECT_TRUE(filter.CheckFrame(kStart + 33));
    // Short clips, over and over.
    for (const uint32_t frames : {2, 10}) {
        filter.Reset(30);
        for (int round = 0; round < 3; ++round) EXPECT_TRUE(Dropped(filter, frames, 40).empty()) << round;
    }
}

TEST(FrameRateFilter, OpensANewWindowAfter61) {
    CFrameRateFilter filter;
    filter.Reset(10);
    for (uint32_t frame = 0; frame < 62; ++frame) ASSERT_TRUE(filter.CheckFrame(kStart + frame * 100));
    EXPECT_TRUE(filter.CheckFrame(kStart + 6101));
    EXPECT_FALSE(filter.CheckFrame(kStart + 6102));
}

TEST(FrameRateFilter, LogsANewTargetOnce) {
    const KivTestScope scope;
    KivTesting::KeepLog(2);
    CFrameRateFilter filter;
    filter.Reset(0.05f);
    EXPECT_NE(KivTesting::TakeLog().find("CFrameRateFilter::Reset Target fps is 1"), std::string::npos);
    filter.Reset(1);
    EXPECT_EQ(KivTesting::TakeLog(), "");
}

TEST(FrameRateMonitor, FollowsTheStream) {
    const KivTestScope scope;
    KivTesting::KeepLog(0);
    CFrameRateMonitor monitor;
    uint32_t time = kStart;
    bool changed = false;
    monitor.CalcFps(time, &changed);
    EXPECT_EQ(Feed(monitor, time, 50, 40, &changed), 24.0f);  // a small change waits for a second
    EXPECT_FALSE(changed);
    EXPECT_EQ(Feed(monitor, time, 50, 40, &changed), 25.0f);
    EXPECT_TRUE(changed);

    changed = false;
    EXPECT_EQ(Feed(monitor, time, 49, 10, &changed), 25.0f);
    EXPECT_EQ(Feed(monitor, time, 1, 10, &changed), 30.0f);  // a large one counts at once, up to 30
    EXPECT_TRUE(changed);

    changed = false;
    EXPECT_EQ(Feed(monitor, time, 120, 1500, &changed), 30.0f);
    EXPECT_EQ(Feed(monitor, time, 50, 0, &changed), 30.0f);
    EXPECT_FALSE(changed);
    EXPECT_EQ(Feed(monitor, time, 50, 999, &changed), 50 / 49.95f);
}
