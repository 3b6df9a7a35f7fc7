#include <gtest/gtest.h>

#include "H264Units.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// How well the pictures between two times show what was sent.
struct Sight {
    int intact = 0;
    int sent = 0;
    uint64_t longest_gap = 0;  // ms between intact ones
    uint64_t last_damaged = 0;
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
        if (GetLumaPsnr(sent, picture.picture) < 28) {
            sight.last_damaged = time;
            continue;
        }
        ++sight.intact;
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
    LoopCall call(KIV_SOURCE_VIDEO, 160, 90);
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
    EXPECT_GT(during.intact, during.sent * 0.85);
    EXPECT_LT(during.longest_gap, 1500u);
    const Sight after = Look(call, end + 500, call.now - 100);
    EXPECT_EQ(after.last_damaged, 0u);
    EXPECT_GT(after.intact, after.sent * 0.9);
}

// A shared screen that changes once, over a line that damages both the picture and the key frame for it.
TEST_F(LossTest, ASecondLossIsNotForgottenWhenNothingFollows) {
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel();
    ListenRecorder heard;
    channel->SetNotifySink(&heard);
    channel->Start();
    for (const uint16_t number : {1, 2}) {
        const uint8_t damaged[]{0x65, 0x88, 0x84};
        KivEncodedUnit unit{};
        unit.rtp_time_stamp = number * 18000u;
        unit.codec = KIV_RTP_H264;
        unit.data = damaged;
        unit.length = sizeof(damaged);
        unit.end_of_frame = 1;
        channel->OnRecvMediaData(&unit, &number);
        KivTesting::AdvanceTime(200'000);
        EXPECT_EQ(heard.Count("key"), 1);
    }
    KivTesting::AdvanceTime(1'000'000);
    EXPECT_EQ(heard.Count("key"), 2);
}

// The line breaks for a second, in which the sender begins anew. Then the next picture may have just the number
// that the decoder expects.
TEST_F(LossTest, HealsWhateverNumberThePicturesGoOnWith) {
    LoopCall call(KIV_SOURCE_VIDEO, 160, 90);
    call.Start(300000);
    const auto send = [&](size_t pictures) {
        const size_t end = call.sender.rtp.received[1].size() + pictures;
        while (call.sender.rtp.received[1].size() < end) call.Step();
    };
    const auto begin_anew = [&](size_t pictures) {
        call.sender.channel->ForceKeyFrame(true, kAllResolutions, 0, KIV_KEY_FRAME_OTHER_LAYER);
        send(pictures);
    };
    constexpr size_t kNext = 12;  // number of the first picture that arrives again
    for (size_t expected = 1; expected <= 24; ++expected) {
        begin_anew(expected);
        call.loss = 1;
        send(4);
        begin_anew(kNext);
        call.loss = 0;
        const uint64_t back = call.now;
        call.Steps(30);
        const Sight after = Look(call, back + 500, call.now - 100);
        EXPECT_EQ(after.last_damaged, 0u) << expected;
        EXPECT_GT(after.intact, after.sent * 0.9) << expected;
    }
}

TEST_F(LossTest, CatchesUpAfterALineStoodStill) {
    for (const bool smooth : {false, true}) {
        LoopCall call(KIV_SOURCE_VIDEO, 160, 90);
        call.receiver->EnableSmoothPlay(smooth);
        call.now = KivNowMs() + 1;
        call.now += 33 - call.now % 33;
        KivTesting::SetTime(call.now * 1000);
        call.Start(300000);
        call.Steps(30);
        std::vector<uint64_t> moves;
        for (const int seconds : {1, 3}) {
            call.stands_still = true;
            call.Steps(seconds * 30);
            call.stands_still = false;
            moves.push_back(call.now);
            call.Steps(80);
        }
        call.Steps(50);
        for (const uint64_t moved : moves) {
            const Sight after = Look(call, moved + 2000, moved + 80 * 33);
            EXPECT_EQ(after.last_damaged, 0u) << smooth << " " << moved;
            EXPECT_GT(after.intact, after.sent * 0.9) << smooth << " " << moved;
        }
    }
}

// The line stands still for three seconds. Smooth play loses no more by that than plain play, where the buffer
// drops 36 on the decode thread, and the delay that it brought goes away.
TEST_F(LossTest, SmoothPlayComesBackToItsOldDelay) {
    Bytes key_frame = kSpsWithColours;
    key_frame.insert(key_frame.end(), kPicture.begin(), kPicture.end());
    constexpr size_t kSlice = 8;  // bytes of it at the end
    const auto play = [&](uint32_t thread_mode) {
        const uint64_t start = KivNowMs();
        const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(thread_mode);
        const KivPtr<PictureRecorder> shown(new PictureRecorder);
        shown->keeps = false;
        std::vector<int> delays;
        shown->on_picture = [&](IKivVideoSample* picture) {
            KivVideoFormat format;
            picture->GetVideoFormat(&format);
            delays.push_back(static_cast<int>(KivNowMs() - start - format.timestamp));
        };
        channel->AppendVideoDeliverer(shown.Get());
        channel->EnableSmoothPlay(true);
        channel->Start();
        uint16_t arrived = 0;
        for (uint16_t sent = 1; sent <= 900; ++sent) {
            while (arrived < sent && (sent < 200 || sent >= 290)) {
                ++arrived;
                KivEncodedUnit unit{};
                unit.rtp_time_stamp = arrived * 33 * 90u;
                unit.codec = KIV_RTP_H264;
                // The parameter sets once, as decoders take memory for each.
                unit.length = static_cast<uint32_t>(arrived == 1 ? key_frame.size() - 4 : kSlice);
                unit.data = key_frame.data() + key_frame.size() - unit.length;
                unit.temporal_id_valid = 1;
                unit.temporal_id = arrived % 2;  // every other one may be dropped
                unit.end_of_frame = 1;
                channel->OnRecvMediaData(&unit, &arrived);
            }
            KivTesting::AdvanceTime(33000);
        }
        return delays;
    };
    for (const uint32_t thread_mode : {0, 1}) {
        const std::vector<int> delays = play(thread_mode);
        ASSERT_EQ(delays.size(), thread_mode == 0 ? 900u : 864u);
        EXPECT_LT(delays[190], 60) << thread_mode;
        EXPECT_LT(delays.back(), 60) << thread_mode;
    }
}

}  // namespace
}  // namespace kivtest
