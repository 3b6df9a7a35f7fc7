#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "SendHost.h"

namespace kivtest {
namespace {

class RoadTest : public testing::Test {
protected:
    // Everything that was delivered has been coded or dropped.
    void Settle(IKivVideoSample* last) {
        for (int i = 0; i < 2000 && Holders(last) > 1; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(Holders(last), 1u);
    }
    static uint32_t Holders(IKivVideoSample* sample) {
        sample->AddRef();
        return sample->Release();
    }

    KivTestScope m_scope;
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    RtpStack m_rtp;
    NotifyRecorder m_notices;
};

TEST_F(RoadTest, EveryPictureIsDroppedOrShownInOrder) {
    KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    channel->SetNotifySink(&m_notices);
    channel->SetRTPChannel(&m_rtp);
    SetUplink(*channel, 4000000);
    ASSERT_EQ(SetViewers(*channel, {{7, 1280, 720, 2500000}}), ZEL_S_OK);
    ASSERT_EQ(channel->StartSend(), ZEL_S_OK);

    const int count = PictureCount(100);
    const Picture scene = MakePicture(1920, 1080, 0);
    KivPtr<IKivVideoSample> sample;
    for (int i = 0; i < count; ++i) {
        Picture picture = scene;
        DrawNumber(picture, i);
        // The source's clock falls back by a minute half-way.
        const uint32_t time_stamp = 100000 + i * 33 - (i < count / 2 ? 0 : 60000);
        sample = MakeSample(*m_pool, picture, time_stamp);
        ASSERT_EQ(channel->DeliverImage(sample.Get()), ZEL_S_OK);
        if (i % 10 > 2) Settle(sample.Get());  // else faster than they can be coded
    }
    Settle(sample.Get());
    channel->StopSend();

    const std::vector<RtpStack::Received>& pictures = m_rtp.received[7];
    ASSERT_GT(pictures.size(), count / 2u);
    Judge judge;
    uint32_t last_number = 0;
    uint32_t last_time = 0;
    for (const RtpStack::Received& picture : pictures) {
        EXPECT_EQ(picture.codec, KIV_RTP_H264);
        EXPECT_GT(picture.time_stamp, last_time);
        last_time = picture.time_stamp;
        const std::optional<Picture> shown = judge.Decode(picture.bytes);
        ASSERT_TRUE(shown);
        EXPECT_EQ(shown->width, 1280);
        const uint32_t number = ReadNumber(*shown);
        EXPECT_TRUE(&picture == &pictures[0] || number > last_number) << number;
        last_number = number;
    }
    EXPECT_EQ(last_number, count - 1u);
    sample.Reset();
    channel.Reset();
    EXPECT_EQ(m_rtp.references, 0);
    EXPECT_EQ(m_pool.Detach()->Release(), 0u);  // every sample is back
}

}  // namespace
}  // namespace kivtest
