#include <gtest/gtest.h>

#include "AV1Judge.h"
#include "SendHost.h"

namespace kivtest {
namespace {

class SurfaceShapes : public testing::Test {
protected:
    // What a viewer with a large window gets to see of these pictures.
    std::vector<Picture> Show(KivSourceInfo surface, bool av1, const std::vector<Picture>& delivered) {
        SendCall call(static_cast<KivVideoSourceType>(surface.nType));
        const uint32_t on = 1;
        call.channel->SetParams(KIV_ENABLE_1080P, &on, nullptr, 0);
        if (av1) call.channel->SetParams(KIV_VIDEO_ENABLE_AV1, &on, nullptr, 0);
        EXPECT_EQ(call.channel->SetParams(KIV_SOURCE_INFO, nullptr, &surface, sizeof(surface)), ZEL_S_OK);
        KivSubscribedStreams viewers = Subscribe({{1, 3840, 2160, 6000000, 30, av1}});
        viewers.stStream[0].uProfileLevelID = 66 << 16 | 51;
        EXPECT_EQ(call.channel->SetParams(KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &viewers, sizeof(viewers)),
                  ZEL_S_OK);
        EXPECT_EQ(call.channel->StartSend(), ZEL_S_OK);
        for (const Picture& picture : delivered) {
            call.Deliver(picture, m_now);
            m_now += 300;
            KivTesting::AdvanceTime(300000);
        }
        std::vector<Picture> shown;
        Judge h264;
        AV1Judge decoder;
        for (const RtpStack::Received& received : call.rtp.received[1]) {
            EXPECT_EQ(received.codec, av1 ? KIV_RTP_AV1 : KIV_RTP_H264);
            std::optional<Picture> picture = av1 ? decoder.Decode(received.bytes) : h264.Decode(received.bytes);
            if (picture) shown.push_back(std::move(*picture));
        }
        return shown;
    }

private:
    const KivTestScope m_scope;
    uint64_t m_now = [] {
        KivTesting::SetTime(50000000);
        return 50000;
    }();
};

TEST_F(SurfaceShapes, AreKept) {
    const KivSourceInfo surfaces[]{
        {KIV_SOURCE_SHARE, 1920, 1200, 30},         {KIV_SOURCE_SHARE, 2560, 1080, 30},
        {KIV_SOURCE_SHARE, 2880, 1800, 30},         {KIV_SOURCE_SHARE_HIGH_FPS, 1920, 800, 30},
        {KIV_SOURCE_SHARE_HIGH_FPS, 1281, 600, 30},
    };
    for (const KivSourceInfo& surface : surfaces) {
        const Picture picture = MakePicture(surface.nWidth, surface.nHeight, 0);
        for (const bool av1 : {false, true}) {
            SCOPED_TRACE(testing::Message() << surface.nWidth << "x" << surface.nHeight << " " << av1);
            const std::vector<Picture> shown = Show(surface, av1, {picture});
            ASSERT_EQ(shown.size(), 1u);
            EXPECT_EQ(shown[0].width, surface.nWidth & ~1);
            EXPECT_EQ(shown[0].height, surface.nHeight);
        }
    }
}

// While somebody pulls at it, pictures come before the host tells of their size.
TEST_F(SurfaceShapes, AWindowThatGrowsIsSeen) {
    const std::vector<Picture> pictures{MakePicture(640, 360, 0), MakePicture(640, 380, 0)};
    for (const auto type : {KIV_SOURCE_SHARE, KIV_SOURCE_SHARE_HIGH_FPS}) {
        for (const bool av1 : {false, true})
            EXPECT_EQ(Show({type, 640, 360, 30}, av1, pictures).size(), 2u) << type << " " << av1;
    }
}

}  // namespace
}  // namespace kivtest
