#include "CKivReportedValue.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace torva;

TEST(ReportedValue, TellsOnlyChanges) {
    CKivReportedValue<uint32_t> size;
    EXPECT_FALSE(size.Last());
    EXPECT_TRUE(size.ChangesTo(0));
    EXPECT_FALSE(size.ChangesTo(0));
    EXPECT_TRUE(size.ChangesTo(7));
    EXPECT_EQ(size.Last(), 7u);
    size.Forget();
    EXPECT_TRUE(size.ChangesTo(7));
}

TEST(ReportedValue, MayLeaveSmallChangesOut) {
    struct Near {
        bool operator()(float a, float b) const { return std::abs(a - b) < 0.5f; }
    };
    CKivReportedValue<float, Near> frame_rate;
    EXPECT_TRUE(frame_rate.ChangesTo(15));
    EXPECT_FALSE(frame_rate.ChangesTo(15.4f));
    EXPECT_TRUE(frame_rate.ChangesTo(15.5f));  // counted from what was told
}
