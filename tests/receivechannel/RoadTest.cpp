#include <gtest/gtest.h>

#include "KivListenStatistics.h"
#include "ReceiveHost.h"
#include "SendHost.h"

namespace kivtest {
namespace {

// The units of a send channel in, the pictures that FFmpeg decodes from them out.
class RoadTest : public testing::TestWithParam<uint32_t> {
protected:
    KivTestScope m_scope;
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    RtpStack m_rtp;
};

TEST_P(RoadTest, ShowsWhatWasSent) {
    KivTesting::SetTime(1'000'000);  // else pictures are left out where the machine is too slow for them
    KivPtr<CKivVideoListenChannel> receiver = MakeListenChannel(GetParam());
    RtpStack stack;
    receiver->SetRTPChannel(&stack);
    KivPtr<PictureRecorder> shown(new PictureRecorder);
    ASSERT_EQ(receiver->AppendVideoDeliverer(shown.Get()), ZEL_S_OK);
    ASSERT_EQ(receiver->Start(), ZEL_S_OK);

    KivPtr<CKivVideoSourceChannel> sender = MakeSourceChannel();
    uint16_t sequence_number = 0;
    m_rtp.on_unit = [&](const KivEncodedUnit& unit) {
        const KivEncodedUnit received = AsReceived(unit);
        EXPECT_EQ(stack.recv_sink->OnRecvMediaData(&received, &++sequence_number), ZEL_S_OK);
    };
    sender->SetRTPChannel(&m_rtp);
    const uint32_t on = 1, largest_unit = 300;
    ASSERT_EQ(sender->SetParams(KIV_MAX_PAYLOAD_SIZE, &largest_unit, nullptr, 0), ZEL_S_OK);
    ASSERT_EQ(sender->SetParams(KIV_ROTATION_IN_TIMESTAMP, &on, nullptr, 0), ZEL_S_OK);
    SetUplink(*sender, 4000000);
    ASSERT_EQ(SetViewers(*sender, {{7, 320, 180, 500000}}), ZEL_S_OK);
    ASSERT_EQ(sender->StartSend(), ZEL_S_OK);
    const int count = PictureCount(40);
    for (int i = 0; i < count; ++i) {
        const uint32_t quarter_turns = i / 10 % 4;
        const KivPtr<IKivVideoSample> sample =
            MakeSample(*m_pool, MakePicture(320, 180, i), (1000 + i * 33) / 4 * 4 + quarter_turns);
        sender->DeliverImage(sample.Get());
        KivTesting::AdvanceTime(33'000);
    }
    sender->StopSend();

    const std::vector<RtpStack::Received>& sent = m_rtp.received[7];
    ASSERT_GT(sent.size(), count / 2u);
    ASSERT_TRUE(shown->WaitFor(sent.size()));
    Judge judge;
    for (size_t i = 0; i < sent.size(); ++i) {
        const std::optional<Picture> expected = judge.Decode(sent[i].bytes);
        ASSERT_TRUE(expected);
        EXPECT_EQ(shown->pictures[i].picture, *expected) << i;
        EXPECT_EQ(shown->pictures[i].format.timestamp, sent[i].time_stamp);
        EXPECT_EQ(shown->pictures[i].format.rotation, sent[i].time_stamp % 4 * 90);
    }
    EXPECT_EQ(shown->Count(), sent.size());

    // A key frame counts once, however many units it has.
    EXPECT_GT(m_rtp.units, 2 * sent.size());
    KivListenStatistics statistics;
    uint32_t mode = 0;
    receiver->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &statistics, sizeof(statistics));
    const auto key_frames =
        std::ranges::count_if(sent, [](const auto& picture) { return picture.key_picture; });
    EXPECT_EQ(statistics.key_frames, static_cast<uint32_t>(key_frames));

    const auto link = receiver->GetLink();
    receiver.Reset();
    EXPECT_FALSE(link->Lock());
    EXPECT_EQ(stack.recv_sink, nullptr);
    EXPECT_EQ(stack.references, 0);
}

INSTANTIATE_TEST_SUITE_P(ThreadModes, RoadTest, testing::Values(0, 1));

}  // namespace
}  // namespace kivtest
