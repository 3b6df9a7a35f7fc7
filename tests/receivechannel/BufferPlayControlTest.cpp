#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "CKivSmoothPlayControl.h"

using torva::CKivSmoothPlayControl;

namespace {

TEST(BufferPlayControl, StartsAnewAfterAGap) {
    struct Frame {
        uint32_t send_time, arrival_time, play_time;
    };
    const Frame frames[] = {
        {1000, 50000, 50000},     {1033, 50033, 50033},
        {1066, 50166, 50166},  // 100 ms late: from here on there are 100 ms to play with
        {1099, 50199, 50199},     {1132, 50132, 50232},
        {4132, 53132, 53232},      // a gap of 3 s
        {7133, 56133, 56133},      // and of more
        {7166, 59166 + 1, 59167},  // 3.001 s late, which changes nothing
        {7199, 56199, 56199},
    };
    for (const uint32_t shift : {0u, 0u - 50100u}) {  // where the clock wraps
        CKivSmoothPlayControl control;
        for (const Frame& frame : frames) {
            EXPECT_EQ(control.CalcPlayTime(frame.send_time, frame.arrival_time + shift),
                      frame.play_time + shift)
                << frame.send_time;
        }
    }
}

// 30 pictures a second over a line that delays each by up to 150 ms and stands still for 2 s once.
TEST(BufferPlayControl, KeepsThePaceOfTheSender) {
    std::mt19937 random(1);
    CKivSmoothPlayControl control;
    double off_pace = 0, off_pace_at_arrival = 0;
    uint32_t last_arrival = 0, last_play = 0;
    const auto compare_pace = [](uint32_t time, uint32_t last) {
        return std::abs(static_cast<int32_t>(time - last) - 100.0 / 3) / 6000;
    };
    for (uint32_t i = 0; i < 6000; ++i) {
        const uint32_t send = i * 100 / 3;
        uint32_t arrival = std::max(last_arrival, send + 1'000'000 + static_cast<uint32_t>(random() % 150));
        if (send > 100'000 && send < 102'000) arrival = std::max(arrival, 1'102'000u);
        const uint32_t play = control.CalcPlayTime(send, arrival);
        ASSERT_GE(play, arrival);
        if (i > 300 && (send < 100'000 || send > 120'000)) {
            EXPECT_LE(play - send, 1'000'000u + 2 * 150) << send;
            off_pace += compare_pace(play, last_play);
            off_pace_at_arrival += compare_pace(arrival, last_arrival);
        }
        last_arrival = arrival;
        last_play = play;
    }
    EXPECT_LT(off_pace, off_pace_at_arrival / 3);
}

}  // namespace
