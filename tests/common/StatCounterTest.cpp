#include "CStatCounter.h"

#include <gtest/gtest.h>

#include "KivTesting.h"

using namespace torva;

TEST(StatCounter, RatesPerInterval) {
    KivTestScope scope;
    KivTesting::SetTime(5000000);
    CStatCounter counter;
    counter.SetInterval(1000);
    counter.SetScale(8000);
    counter.Add(1000);  // not started
    counter.Start();
    EXPECT_FALSE(counter.Update());
    counter.Add(100);
    counter.Add(25);
    KivTesting::AdvanceTime(1000000);
    EXPECT_FALSE(counter.Update());
    KivTesting::AdvanceTime(250000);
    ASSERT_TRUE(counter.Update());
    EXPECT_EQ(counter.GetCurrentRate(), 800.0f);
    counter.Add(375);
    KivTesting::AdvanceTime(1250000);
    ASSERT_TRUE(counter.Update());
    EXPECT_EQ(counter.GetCurrentRate(), 2400.0f);
    EXPECT_EQ(counter.GetAverageRate(), 1600.0f);
    EXPECT_EQ(counter.GetTotal(), 500u);
    counter.Stop();
    KivTesting::AdvanceTime(5000000);
    EXPECT_FALSE(counter.Update());
    counter.Reset();
    EXPECT_EQ(counter.GetCurrentRate(), 0.0f);
    EXPECT_EQ(counter.GetTotal(), 0u);
}
