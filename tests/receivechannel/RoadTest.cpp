#include <gtest/gtest.h>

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
    KivPtr<CKivVideoListenChannel> receiver = MakeListenChannel(GetParam());
    KivPtr<PictureRecorder> shown(new PictureRecorder);
    ASSERT_EQ(receiver->AppendVideoDeliverer(shown.Get()), ZEL_S_OK);
    ASSERT_EQ(receiver->Start(), ZEL_S_OK);

    KivPtr<CKivVideoSourceChannel> sender = MakeSourceChannel();
    uint16_t sequence_number = 0;
    m_rtp.on_unit = [&](const KivEncodedUnit& unit) {
        const KivEncodedUnit received = AsReceived(unit);
        EXPECT_EQ(receiver->OnRecvMediaData(&received, &++sequence_number), ZEL_S_OK);
    };
    sender->SetRTPChannel(&m_rtp);
    const uint32_t on = 1;
    ASSERT_EQ(sender->SetParams(KIV_ROTATION_IN_TIMESTAMP, &on, nullptr, 0), ZEL_S_OK);
    SetUplink(*sender, 4000000);
    ASSERT_EQ(SetViewers(*sender, {{7, 640, 360, 1000000}}), ZEL_S_OK);
    ASSERT_EQ(sender->StartSend(), ZEL_S_OK);
    const int count = PictureCount(60);
    for (int i = 0; i < count; ++i) {
        const uint32_t quarter_turns = i / 10 % 4;
        const KivPtr<IKivVideoSample> sample =
            MakeSample(*m_pool, MakePicture(640, 360, i), (1000 + i * 33) / 4 * 4 + quarter_turns);
        sender->DeliverImage(sample.Get());
        for (int wait = 0; wait < 2000 && HoldersOf(sample.Get()) > 1; ++wait) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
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
}

INSTANTIATE_TEST_SUITE_P(ThreadModes, RoadTest, testing::Values(0, 1));

}  // namespace
}  // namespace kivtest
