#include <gtest/gtest.h>

#include <random>
#include <set>

#include "SendHost.h"

namespace kivtest {
namespace {

class ReceiversTest : public testing::Test {
protected:
    ReceiversTest() { KivTesting::SetTime(m_now * 1000); }

    // Numbered by their time.
    void Send(SendCall& call, int count, int width = 1280, int height = 720) {
        for (int i = 0; i < count; ++i) {
            Picture picture = MakePicture(width, height, static_cast<int>(m_now / 33));
            DrawNumber(picture, m_now / 33 & 0xFFFF);
            call.Deliver(picture, m_now);
            m_now += 33;
            KivTesting::AdvanceTime(33000);
        }
    }

    KivTestScope m_scope;
    uint64_t m_now = 33 * 1000;  // ms
};

// Without loss nobody ever gets a picture that he can't decode, whatever window he changes to.
TEST_F(ReceiversTest, ChangeBetweenStreamsWithoutAsking) {
    const Viewer sizes[] = {{9, 1280, 720, 2500000}, {9, 640, 360, 800000}, {9, 320, 180, 300000}};
    std::vector<Viewer> viewers{
        {1, 1280, 720, 2500000}, {2, 640, 360, 800000}, {3, 320, 180, 300000}, sizes[0]};
    SendCall call;
    ASSERT_EQ(SetViewers(*call.channel, viewers), ZEL_S_OK);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    std::minstd_rand random(5);
    for (int change = 0; change < PictureCount(12); ++change) {
        Send(call, 3 + static_cast<int>(random() >> 8) % 15);
        viewers.back() = sizes[(random() >> 8) % 3];
        ASSERT_EQ(SetViewers(*call.channel, viewers), ZEL_S_OK);
    }
    Send(call, 10);
    call.channel->StopSend();
    for (const uint8_t vid : {1, 2, 3, 9}) {
        Judge judge;
        std::set<int> widths;
        const std::vector<RtpStack::Received>& pictures = call.rtp.received[vid];
        EXPECT_GT(pictures.size(), 60u) << int{vid};
        for (const RtpStack::Received& picture : pictures) {
            const std::optional<Picture> shown = judge.Decode(picture.bytes);
            ASSERT_TRUE(shown) << int{vid} << " at " << picture.time_stamp;
            ASSERT_EQ(ReadNumber(*shown), picture.time_stamp / 33 & 0xFFFF) << int{vid};
            widths.insert(shown->width);
        }
        EXPECT_EQ(widths.size(), vid == 9 ? 3u : 1u);
    }
}

}  // namespace
}  // namespace kivtest
