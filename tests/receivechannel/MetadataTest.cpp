#include <gtest/gtest.h>

#include "FedStream.h"
#include "ImmersiveVideoEncDec.h"
#include "LoopCall.h"
#include "MetadataPayload.h"

namespace kivtest {
namespace {

// What travels beside the pictures, from the sender's sample to the receiver's.
class MetadataTest : public testing::TestWithParam<std::tuple<uint32_t, bool>> {
protected:
    MetadataTest() {
        KivTesting::SetTime(33000 * 1000);
        KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    }
    KivTestScope m_scope;
};

TEST_P(MetadataTest, ReachesThePictureThatItWasSentWith) {
    const auto [thread_mode, av1] = GetParam();
    LoopCall call(KIV_SOURCE_VIDEO, 320, 180, thread_mode);
    const uint32_t on = 1;
    call.sender.channel->SetParams(KIV_SET_IMMERSIVE_ENABLE_SEI, &on, nullptr, 0);
    int32_t place[7]{1920, 1080, 100, 50, 320, 180, 0};
    ASSERT_EQ(call.sender.channel->SetParams(KIV_SET_IMMERSIVE_OVERLAP_POS, nullptr, place, sizeof(place)),
              ZEL_S_OK);
    call.Start(1000000, av1);

    constexpr int kMaskWidth = 160, kMaskHeight = 90;
    const auto mask_of = [&](uint32_t time) {  // a bar that moves
        std::vector<uint8_t> mask(kMaskWidth * kMaskHeight);
        const int left = static_cast<int>(time / 33 % 100);
        for (int i = 0; i < kMaskWidth * kMaskHeight; ++i) {
            const int x = i % kMaskWidth;
            mask[i] = x >= left && x < left + 40 ? 255 : 0;
        }
        return mask;
    };
    uint64_t changed_at = 0;
    for (int i = 0; i < 60; ++i) {
        if (i == 30) {
            call.EnableAV1(!av1);
            changed_at = call.now;
        }
        const auto time = static_cast<uint32_t>(call.now);
        KivPtr<IKivVideoSample> sample = MakeSample(*call.pool, MakePicture(320, 180, i), time);
        const std::vector<uint8_t> mask = mask_of(time);
        sample->SaveMask(mask.data(), kMaskWidth, kMaskHeight);
        const KivRect people[]{{50 + i / 20 * 30, 50, 40, 60}, {200, 45, 45, 65}};
        sample->SetRectListA(people, 2, 1);
        call.Step(std::move(sample));
    }
    ASSERT_GT(call.shown->pictures.size(), 40u);
    EXPECT_EQ(call.sender.rtp.codecs[1], uint32_t{av1 ? KIV_RTP_H264 : KIV_RTP_AV1});
    for (const PictureRecorder::Shown& shown : call.shown->pictures) {
        EXPECT_EQ(shown.position.x, 100);
        EXPECT_EQ(shown.position.reference_width, 1920);
        ASSERT_EQ(shown.regions.size(), 3u);  // a frame around all, then each
        EXPECT_NEAR(shown.regions[2].x, 200, 4);
        EXPECT_NEAR(shown.regions[2].height, 65, 4);
        ASSERT_EQ(shown.mask.size(), size_t{kMaskWidth * kMaskHeight});
        // The stamp's two low bits are the rotation's.
        const uint32_t time = (shown.format.timestamp + 3) / 33 * 33;
        if (time != changed_at) {
            EXPECT_EQ(shown.mask, mask_of(time)) << time;
        }
    }
    KivListenStatistics statistics;
    uint32_t mode = 0;
    ASSERT_EQ(call.receiver->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &statistics, sizeof(statistics)),
              ZEL_S_OK);
    EXPECT_EQ(statistics.remote_client_type, 4u);
    EXPECT_EQ(statistics.remote_os_type, 10u);
    EXPECT_EQ(statistics.remote_down_sampler, 3u);
    // The host hears the place twice a second, and that it is gone once.
    EXPECT_NEAR(call.heard.Count("position 1920 100"), 4, 1);

    // Another camera takes over, which tells nothing of the kind at first.
    LoopCall other(KIV_SOURCE_VIDEO, 160, 90);
    other.receiver = call.receiver;
    other.csi = 2;
    other.now = call.now;
    other.Start(1000000, av1);
    other.Step();
    call.shown->pictures.clear();
    other.Steps(5);
    ASSERT_GT(call.shown->pictures.size(), 2u);
    for (const PictureRecorder::Shown& shown : call.shown->pictures) {
        EXPECT_EQ(shown.picture.width, 160);
        EXPECT_TRUE(shown.regions.empty());
        EXPECT_TRUE(shown.mask.empty());
    }
    for (int i = 0; i < 35; ++i) {
        KivPtr<IKivVideoSample> sample =
            MakeSample(*other.pool, MakePicture(160, 90, i), static_cast<uint32_t>(other.now));
        const KivRect people[]{{25, 25, 20, 30}, {100, 22, 22, 32}};
        sample->SetRectListA(people, 2, 1);
        other.Step(std::move(sample));
    }
    ASSERT_EQ(call.shown->pictures.back().regions.size(), 3u);
    EXPECT_NEAR(call.shown->pictures.back().regions[2].x, 100, 4);

    call.receiver->Stop();
    KivTesting::AdvanceTime(100000);
    EXPECT_EQ(call.heard.Count("position -1 0"), 1);

    // Cut-outs end with the place, though nobody heard the sender end them.
    const uint32_t off = 0;
    call.sender.channel->SetParams(KIV_SET_IMMERSIVE_ENABLE_SEI, &off, nullptr, 0);
    call.Steps(5);
    call.shown->pictures.clear();
    call.receiver->Start();
    call.Steps(30);
    ASSERT_GT(call.shown->pictures.size(), 10u);
    for (const PictureRecorder::Shown& shown : call.shown->pictures) EXPECT_TRUE(shown.mask.empty());
}

INSTANTIATE_TEST_SUITE_P(ThreadModesAndCodecs, MetadataTest,
                         testing::Combine(testing::Values(0, 1), testing::Bool()));

// A cut-out alone, and what newer senders may tell, leave the place and its cut-out as they are.
TEST(Metadata, OnlyPlacesMoveTheCameraPicture) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    const FedStream stream(160, 90, 6);
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    ListenRecorder heard;
    channel->SetNotifySink(&heard);
    const KivPtr<PictureRecorder> shown(new PictureRecorder);
    channel->AppendVideoDeliverer(shown.Get());
    ASSERT_EQ(channel->Start(), ZEL_S_OK);
    immersive::ImmersiveVideoEncDec codec;
    const CodecImmersivePosition position{0, 100, 50, 320, 180, 1920, 1080};
    const CodecImmersiveMask mask{};
    struct Step {
        uint32_t kind;
        int32_t share_width;
        uint32_t ismask;
    };
    constexpr uint32_t kUnknown = 20;
    const Step kSteps[]{{immersive::IMMERSIVE_POSITION_AND_MASK, 1920, 1},
                        {immersive::IMMERSIVE_MASK, 1920, 1},
                        {kUnknown, 1920, 1},
                        {immersive::IMMERSIVE_POSITION, 1920, 0},
                        {immersive::IMMERSIVE_END, 0, 0},
                        {immersive::IMMERSIVE_MASK, 0, 0}};
    uint32_t time = 100;
    for (uint16_t i = 0; const Step& step : kSteps) {
        std::span<const uint8_t> record;
        ASSERT_EQ(codec.Encode({step.kind, &position, &mask}, record), PAYLOAD_OK);
        stream.FeedMetadata(*channel, SEI_RECT_INFO, record, time, 100);
        stream.Feed(*channel, i, time, i);
        ASSERT_EQ(shown->Count(), ++i);
        EXPECT_EQ(shown->pictures.back().position.reference_width, step.share_width) << step.kind;
        EXPECT_EQ(shown->pictures.back().position.ismask, step.ismask) << step.kind;
        time += 33;
    }
    KivTesting::AdvanceTime(600000);
    EXPECT_EQ(heard.Count("position -1 0"), 1) << "the sender has ended it";
}

// Senders tell who is in the picture when that changes, and once that nobody is left.
TEST(Metadata, PeopleStayUntilTheyAreGone) {
    const KivTestScope scope;
    const FedStream stream(160, 90, 6);
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    const KivPtr<PictureRecorder> shown(new PictureRecorder);
    channel->AppendVideoDeliverer(shown.Get());
    ASSERT_EQ(channel->Start(), ZEL_S_OK);
    const CodecRect people[]{{40, 20, 60, 60}, {50, 30, 20, 30}};  // all together, then each
    uint32_t sequence = 0;
    for (uint16_t i = 0; i < 6; ++i) {
        const uint32_t time = 100 + i * 33;
        if (i == 1 || i == 4) {
            const CodecROIRecord told{.count = i == 1 ? 2u : 0u,
                                      .rects = people,
                                      .tag = 0,
                                      .width = 160,
                                      .height = 90,
                                      .people_focus = 1};
            Bytes payload;
            PackRoiMetadataPayload(told, sequence, payload);
            stream.FeedMetadata(*channel, SEI_META_INFO, std::span(payload).subspan(kMetadataIdentifierSize),
                                time, 100);
        }
        stream.Feed(*channel, i, time, i);
        ASSERT_EQ(shown->Count(), i + 1u);
        EXPECT_EQ(shown->pictures.back().regions.size(), i >= 1 && i < 4 ? 2u : 0u) << i;
    }
}

TEST(Metadata, PlaceWithoutARealSizeIsNowhere) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    LoopCall call;
    const uint32_t on = 1;
    call.sender.channel->SetParams(KIV_SET_IMMERSIVE_ENABLE_SEI, &on, nullptr, 0);
    int32_t place[7]{1920, 1080, 100, 50, -320, 180, 0};
    call.sender.channel->SetParams(KIV_SET_IMMERSIVE_OVERLAP_POS, nullptr, place, sizeof(place));
    call.Start();
    const std::vector<uint8_t> mask(160 * 90, 255);
    for (int i = 0; i < 10; ++i) {
        KivPtr<IKivVideoSample> sample =
            MakeSample(*call.pool, MakePicture(640, 360, i), static_cast<uint32_t>(call.now));
        sample->SaveMask(mask.data(), 160, 90);
        call.Step(std::move(sample));
    }
    ASSERT_GT(call.shown->pictures.size(), 5u);
    for (const PictureRecorder::Shown& shown : call.shown->pictures) {
        EXPECT_EQ(shown.position.x, 0);
        EXPECT_EQ(shown.position.width, 0);
    }
}

}  // namespace
}  // namespace kivtest
