#include <gtest/gtest.h>

#include "CSendTimeStamps.h"

namespace torva {
namespace {

class TimeStampsTest : public testing::Test {
protected:
    // Half a second of a source that begins at that time. Tells how many pictures come too close to be coded.
    int Send(uint32_t begin) {
        constexpr uint32_t kPeriod = 33;  // ms
        int crowded = 0;
        for (uint32_t i = 0; i < 15; ++i) {
            const uint32_t next = m_stamps.Correct(begin + i * kPeriod, 1);
            EXPECT_GT(static_cast<int32_t>(next - m_last), 0);
            crowded += next - m_last < kPeriod / 2;
            m_last = next;
        }
        return crowded;
    }

    CSendTimeStamps m_stamps;
    uint32_t m_last = 0;
};

TEST_F(TimeStampsTest, AClipThatIsRepeatedGoesOnAtItsPace) {
    Send(1000);
    EXPECT_EQ(Send(1000), 15) << "a clock that stumbled is waited for";
    for (int i = 0; i < 10; ++i) EXPECT_LE(Send(1000), 1) << i;
}

// Each late picture would otherwise move all that follow.
TEST_F(TimeStampsTest, LatePicturesMoveNoOthers) {
    Send(9000);
    Send(1000);  // the camera was restarted
    const uint32_t first = m_last;
    for (uint32_t i = 1; i <= 900; ++i) {
        m_last = m_stamps.Correct(1000 + (14 + i) * 33 - (i % 10 == 5 ? 40 : 0), 1);
    }
    EXPECT_EQ(m_last - first, 900 * 33u);
}

TEST_F(TimeStampsTest, ANewSourceHasAClockOfItsOwn) {
    for (const uint32_t begin : {5000, 4700, 5100, 4400}) {
        m_stamps.BeginSource();
        EXPECT_LE(Send(begin), 1) << begin;
    }
    m_stamps.BeginSource();
    Send(9000);
    EXPECT_EQ(m_last, 9000 + 14 * 33u) << "in step with the sound again";
}

}  // namespace
}  // namespace torva
