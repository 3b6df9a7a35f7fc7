#include "CKivCaptureFrames.h"
#include "CameraHost.h"

namespace kivtest {
namespace {

// The longest and the shortest are those of the last 1800 pictures at most.
TEST(CaptureFramesTest, OldDistancesAreForgotten) {
    torva::CKivCaptureFrames frames("Test");
    const auto read = [&] {
        std::array<int32_t, 4> intervals{};
        EXPECT_EQ(frames.GetOption(torva::KIV_CAPTURE_OPTION_INTERVAL_STATS, &intervals, sizeof(intervals)),
                  ZEL_S_OK);
        return intervals;
    };
    frames.UpdateIntervals({5, 6});  // nothing has come yet
    EXPECT_EQ(read(), (std::array{INT32_MAX, INT32_MIN, INT32_MAX, INT32_MIN}));
    frames.Count();
    frames.UpdateIntervals({900, 10});
    for (int i = 1; i < 1800; ++i) {
        frames.UpdateIntervals({33, 34});
        EXPECT_EQ(read(), (std::array{33, 900, 10, 34}));
        frames.Count();
    }
    frames.UpdateIntervals({33, 34});
    EXPECT_EQ(read(), (std::array{33, 33, 34, 34}));
}

}  // namespace
}  // namespace kivtest
