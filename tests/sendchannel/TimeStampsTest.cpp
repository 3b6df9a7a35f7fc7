#include <gtest/gtest.h>

#include <vector>

#include "CSendTimeStamps.h"

using namespace torva;

namespace {

constexpr uint32_t kPeriod = 33;  // ms

class TimeStampsTest : public testing::Test {
protected:
    // Pictures of a source that begins at that time. Answers how many come too close to be coded.
    int Send(uint32_t begin, int count) {
        int crowded = 0;
        for (int i = 0; i < count; ++i) {
            const uint32_t next = m_stamps.Correct(begin + i * kPeriod, 1);
            EXPECT_GT(next, m_last);
            crowded += next - m_last < kPeriod / 2;
            m_last = next;
        }
        return crowded;
    }

    CSendTimeStamps m_stamps;
    uint32_t m_last = 0;
};

}  // namespace

TEST_F(TimeStampsTest, AClipThatIsRepeatedGoesOnAtItsPace) {
    Send(1000, 15);
    EXPECT_EQ(Send(1000, 15), 15) << "a clock that stumbled is waited for";
    for (int i = 0; i < 10; ++i) EXPECT_LE(Send(1000, 15), 1) << i;
}

TEST_F(TimeStampsTest, ANewSourceHasAClockOfItsOwn) {
    for (const uint32_t begin : {5000, 4700, 5100, 4400}) {
        m_stamps.BeginSource();
        EXPECT_LE(Send(begin, 30), 1) << begin;
    }
}
