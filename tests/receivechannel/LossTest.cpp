#include <gtest/gtest.h>

#include "LoopCall.h"

namespace kivtest {
namespace {

// How well the pictures between two times show what was sent.
struct Sight {
    int sound = 0;
    int sent = 0;
    uint64_t longest_gap = 0;  // ms between sound ones
    uint64_t last_unsound = 0;
};

Sight Look(LoopCall& call, uint64_t from, uint64_t to) {
    Sight sight;
    sight.sent = static_cast<int>(std::ranges::count_if(call.sender.rtp.received[1], [=](const auto& picture) {
        return picture.time_stamp >= from && picture.time_stamp < to;
    }));
    uint64_t last = from;
    for (const PictureRecorder::Shown& picture : call.shown->pictures) {
        const uint64_t time = picture.format.timestamp;
        if (time < from || time >= to) continue;
        // The stamp's two low bits are the rotation's.
        const int number = static_cast<int>((time + 3) / 33);
        Picture sent = MakePicture(picture.picture.width, picture.picture.height, number);
        DrawNumber(sent, number & 0xFFFF);
        double error = 0;
        for (int i = 0; i < sent.width * sent.height; ++i) {
            const double difference = sent.data[i] - picture.picture.data[i];
            error += difference * difference;
        }
        if (error / (sent.width * sent.height) > 100) {  // below 28 dB
            sight.last_unsound = time;
            continue;
        }
        ++sight.sound;
        sight.longest_gap = std::max(sight.longest_gap, time - last);
        last = time;
    }
    return sight;
}

class LossTest : public testing::Test {
protected:
    LossTest() { KivTesting::SetTime(33000 * 1000); }
    KivTestScope m_scope;
};

TEST_F(LossTest, HealsWhileUnitsAreLost) {
    LoopCall call;
    call.Start(300000);
    call.Steps(30);
    const uint64_t begin = call.now;
    call.loss = 0.05;
    call.Steps(PictureCount(545));  // 18 seconds
    call.loss = 0;
    const uint64_t end = call.now;
    call.Steps(60);
    ASSERT_GT(call.lost, 0u);
    const Sight during = Look(call, begin, end);
    EXPECT_GT(during.sound, during.sent * 0.85);
    EXPECT_LT(during.longest_gap, 1500u);
    const Sight after = Look(call, end + 500, call.now - 100);
    EXPECT_EQ(after.last_unsound, 0u);
    EXPECT_GT(after.sound, after.sent * 0.9);
}

TEST_F(LossTest, CatchesUpAfterALineStoodStill) {
    for (const bool smooth : {false, true}) {
        for (const int seconds : {1, 3}) {
            LoopCall call;
            call.receiver->EnableSmoothPlay(smooth);
            call.now = KivNowMs() + 1;
            call.now += 33 - call.now % 33;
            KivTesting::SetTime(call.now * 1000);
            call.Start();
            call.Steps(60);
            call.stands_still = true;
            call.Steps(seconds * 30);
            call.stands_still = false;
            const uint64_t moves = call.now;
            call.Steps(150);
            // Smooth play comes back to its old delay slowly.
            const Sight after = Look(call, moves + 2000, call.now - 1500);
            EXPECT_EQ(after.last_unsound, 0u) << smooth << seconds;
            EXPECT_GT(after.sound, after.sent * 0.8) << smooth << seconds;
        }
    }
}

}  // namespace
}  // namespace kivtest
