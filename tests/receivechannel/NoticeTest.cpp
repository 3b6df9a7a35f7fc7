#include <gtest/gtest.h>

#include "H264Units.h"
#include "ReceiveHost.h"

namespace kivtest {
namespace {

// Keeps what requests for key frames say.
class RequestRecorder final : public ListenRecorder {
public:
    KivResult OnRequestKeyFrame(uint32_t, uint32_t ssrc, uint8_t ssrc_changed, uint8_t*) override {
        requests.push_back({ssrc, ssrc_changed});
        return ZEL_S_OK;
    }
    std::vector<std::pair<uint32_t, uint32_t>> requests;
};

class NoticeTest : public testing::Test {
protected:
    NoticeTest() {
        KivTesting::SetTime(33000 * 1000);
        m_channel = MakeListenChannel(0);
        m_channel->SetNotifySink(&m_heard);
        m_channel->Start();
    }
    ~NoticeTest() override { m_channel.Reset(); }
    // Of one picture, the first start code left out.
    void Feed(const Bytes& units, uint32_t ssrc = 1) {
        ++m_number;
        KivEncodedUnit unit{};
        unit.rtp_time_stamp = m_number * 3000u;
        unit.codec = KIV_RTP_H264;
        unit.data = units.data() + 4;
        unit.length = static_cast<uint32_t>(units.size() - 4);
        unit.ssrc = ssrc;
        unit.end_of_frame = 1;
        EXPECT_EQ(m_channel->OnRecvMediaData(&unit, &m_number), ZEL_S_OK);
    }

    KivTestScope m_scope;
    RequestRecorder m_heard;
    KivPtr<CKivVideoListenChannel> m_channel;
    uint16_t m_number = 0;
};

// The host draws the camera picture over the share until it hears that it is gone.
TEST_F(NoticeTest, TheEndOfAnOverlayOutlivesARestart) {
    Bytes picture = kPositionUnit;
    picture.insert(picture.end(), kSpsWithColours.begin(), kSpsWithColours.end());
    picture.insert(picture.end(), kPicture.begin(), kPicture.end());
    Feed(picture);
    KivTesting::AdvanceTime(600000);
    ASSERT_EQ(m_heard.Count("position 1920 100"), 1);
    m_channel->Stop();
    m_channel->Start();
    KivTesting::AdvanceTime(1000000);
    EXPECT_EQ(m_heard.Count("position -1 0"), 1);
}

// Several pictures may fail between two ticks.
TEST_F(NoticeTest, ARequestTellsOfANewSsrc) {
    const uint8_t on = 1;
    m_channel->SetOption(ListenChannelOption_RequestIDR, &on);
    const Bytes lost_beginning{0, 0, 0, 1, 0x41, 0x9A, 0x02};
    for (const uint32_t ssrc : {9, 9}) Feed(lost_beginning, ssrc);
    KivTesting::AdvanceTime(60000);
    ASSERT_EQ(m_heard.requests.size(), 1u);
    EXPECT_EQ(m_heard.requests[0], std::pair(9u, 1u));
}

TEST_F(NoticeTest, TextsAreAskedForWithoutATextReader) {
    const KivPtr<IKivVideoSample> sample = MakeSample(*MakeAllocator(), Picture(64, 32), 5);
    EXPECT_EQ(m_channel->RunOcr(nullptr, 7), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_channel->RunOcr(sample.Get(), 7), ZEL_S_OK);
    EXPECT_EQ(m_heard.Count("ocr 0 7"), 1);
}

}  // namespace
}  // namespace kivtest
