#include <gtest/gtest.h>

#include "KivTesting.h"
#include "KoGauge.h"
#include "KoTime.h"

namespace {

class Clock : public testing::Test {
    KivTestScope m_scope;
};

template <class P>
void ExpectWholeUnitsOfTruncatedReadings() {
    timer_fact<P>::MockNow(10'000'000);
    timer_fact<P> clock;
    EXPECT_EQ(clock.elapsed_mills(), 0);
    EXPECT_TRUE(clock.overtime_mills(0));
    timer_fact<P>::MockNow(12'500'000);
    EXPECT_EQ(clock.elapsed(), 2'500'000);
    EXPECT_EQ(clock.elapsed_mills(), 2500);
    EXPECT_EQ(clock.elapsed_sec(), 2);
    EXPECT_FALSE(clock.overtime_sec(3));

    clock.reset(10'999'999);
    timer_fact<P>::MockNow(11'000'001);
    EXPECT_EQ(clock.elapsed(), 2);
    EXPECT_EQ(clock.elapsed_sec(), 1);

    timer_fact<P>::MockNow(5'000'000);  // set back: no time has passed
    EXPECT_EQ(clock.elapsed(), 0);
    EXPECT_EQ(clock.elapsed_mills(), 0);
    EXPECT_EQ(clock.elapsed_sec(), 0);

    timer_fact<P>::MockNow(timer_fact<P>::kMockTimeDisabled);
    const uint64_t now = P::now();
    EXPECT_GE(timer_fact<P>::now(), now);
    EXPECT_LT(timer_fact<P>::now(), now + 60'000'000);
}

TEST_F(Clock, CountsWholeUnitsOfTruncatedReadings) {
    ExpectWholeUnitsOfTruncatedReadings<low_tick_policy>();
    ExpectWholeUnitsOfTruncatedReadings<tick_policy>();
    ExpectWholeUnitsOfTruncatedReadings<timer_policy>();
}

TEST_F(Clock, TimeOfDayFollowsTheMockTime) {
    KivTesting::SetTime(7'000'123);
    EXPECT_EQ(CKoTimeValue::GetTimeOfDay(), CKoTimeValue(7, 123));
}

TEST_F(Clock, RateCounterReportsAtTheEndOfEachPeriod) {
    KivTesting::SetTime(1'000'000);
    time_util::RateCounter counter(5000);
    std::string reports;
    const auto report = [&](float rate, uint32_t total) {
        reports += std::to_string(rate) + "/" + std::to_string(total) + " ";
    };
    for (int i = 0; i < 101; ++i) {
        counter.IncOne(report);
        KivTesting::AdvanceTime(100'000);
    }
    EXPECT_EQ(reports, "10.200000/51 10.000000/101 ");
    EXPECT_EQ(counter.GetIncrement(), 0u);
    EXPECT_EQ(counter.GetDuration(), 100u);
}

TEST_F(Clock, DutyCycleGaugeSharesTimeAmongStates) {
    KivTesting::SetTime(1'000'000);
    time_util::DutyCycleGauge gauge;
    EXPECT_FALSE(gauge.Peek());
    for (const uint32_t state : {1, 2, 2, 1, 2}) {
        gauge.SetState(state);
        KivTesting::AdvanceTime(state * 1'000'000);
    }
    EXPECT_EQ(gauge.GetState(), 2u);
    EXPECT_EQ(gauge.GetStateInfo(1)->milliseconds, 2000u);
    EXPECT_EQ(gauge.GetStateInfo(1)->count, 2u);
    EXPECT_EQ(gauge.GetStateInfo(2)->milliseconds, 6000u);
    EXPECT_EQ(gauge.GetStateInfo(2)->count, 2u);
    EXPECT_FALSE(gauge.GetStateInfo(3));
}

}  // namespace
