#include <algorithm>
#include <cmath>

#include "ControllerTest.h"
#include "KivEncodeRule.h"

using namespace torva;

namespace {

class ShareStreamsTest : public ControllerTest {
protected:
    ShareStreamsTest() { controller->SetSourceType(KIV_SOURCE_SHARE); }

    // Either of two toggles asks for it.
    void UseNewControl(zelStore::ZelFeatureToggleID toggle = zelStore::EnableNewEncodeControlForNormalSharing) {
        KivTesting::SetFeatureToggle(toggle, true);
        ASSERT_EQ(controller->InitZelConfig(1, 2, 0), ZEL_S_OK);
    }
    // No limits but these.
    void SubscribeTo(uint32_t max_frame_size, uint32_t max_width = 0, uint32_t max_height = 0) {
        KivVideoEncCapability receiver{};
        receiver.uMaxFS = max_frame_size;
        receiver.uMaxWidth = max_width;
        receiver.uMaxHeight = max_height;
        receiver.uNumVids = 1;
        receiver.aVids[0] = 5;
        ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    }
    void ExpectSize(uint32_t width, uint32_t height) {
        const KivEncodeParam record = Record();
        ASSERT_EQ(record.mode_num, 1);
        EXPECT_EQ(record.encode_width[0], width);
        EXPECT_EQ(record.encode_height[0], height);
        EXPECT_EQ(record.resolution_idx[0], KivPackResolution(width, height));
        EXPECT_EQ(record.vids[0].nNumVids, 1);
        EXPECT_EQ(record.vids[0].aVidArray[0], 5);
    }
};

TEST_F(ShareStreamsTest, SurfacesShrinkInTheirShape) {
    UseNewControl();
    SubscribeTo(0, 1000, 640);
    SetSource(KIV_SOURCE_SHARE, 1001, 500);  // goes out without its last column
    ExpectSize(1000, 500);
    SubscribeTo(8160, 0, 1080);
    SetSource(KIV_SOURCE_SHARE, 2560, 1600);
    ExpectSize(1728, 1080);
    SubscribeTo(3600);
    ExpectSize(1204, 752);
    SubscribeTo(3600, 1000, 640);
    ExpectSize(1000, 624);
    controller->SetLegacyLandscape(true);
    SubscribeTo(3000);
    ExpectSize(1024, 576);
    SubscribeTo(1);
    ExpectSize(160, 90);
}

TEST_F(ShareStreamsTest, FrameRateAndBitrateFollowTheSize) {
    SubscribeTo(0);
    SetSource(KIV_SOURCE_SHARE, 1920, 1080);
    UseNewControl();  // shows at once
    KivEncodeParam record = Record();
    EXPECT_EQ(record.encode_frame_rate[0], 15);  // 122400 macroblocks per second
    EXPECT_EQ(record.max_bitrate[0], 4973832);   // 1.5 x 2097152 x sqrt(15 / 6)
    controller->Enable1080p(true);
    EXPECT_EQ(Record().encode_frame_rate[0], 30);
    SetSource(KIV_SOURCE_SHARE, 1280, 720);
    EXPECT_EQ(Record().max_bitrate[0], 3764964);
    SetSource(KIV_SOURCE_SHARE, 1920, 1080);

    const KivEncodeRule rule_list[] = {{KIV_RULE_SHARE_HIGH_FPS, 0, 4000, 3, 1},
                                       {KIV_RULE_SHARE, 1000, 1080, 6, 8}};
    const KivEncodeRuleList rules{2, rule_list};
    controller->SetEncodeRules(&rules);
    KivVideoEncCapability receiver = Receiver(40, 1000000);
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    record = Record();
    EXPECT_EQ(record.encode_frame_rate[0], 6);
    EXPECT_EQ(record.max_bitrate[0], 1000000);
    EXPECT_EQ(record.bandwidth_to_smoothsend[0], 1000000);
    SetUplink(700000);
    EXPECT_EQ(Record().max_bitrate[0], 700000);
    uint32_t min = 0, max = 0, subscribed = 0;
    controller->GetMinMaxLevelBitrate(&min, &max, &subscribed);
    EXPECT_EQ(max, 1000000);
    controller->SetBitrateScaleFactor(0, 0);
    EXPECT_EQ(Record().max_target_bitrate[0], 630000);
}

TEST_F(ShareStreamsTest, APoorUplinkCostsSizeAndFrameRateIfTheHostWants) {
    struct Step {
        uint32_t uplink;
        uint32_t width;
        float frame_rate;
    };
    for (const bool new_control : {false, true}) {
        if (new_control) UseNewControl();
        controller->SetCaptureSourceResolution(7680 << 16 | 4320);
        KivVideoEncCapability receiver = Receiver(51, 20000000);
        receiver.uMaxMBPS = 0x7FFFFFFF;
        ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
        SetSource(KIV_SOURCE_SHARE, 3840, 2160);
        controller->SetChangeSharingResolutionForUplink(true);
        for (const Step& step :
             {Step{870000, 3840, 3}, {435000, 1920, 5}, {434000, 1264, 5}, {1000000, 3840, 3}}) {
            SetUplink(100000000);
            SetUplink(step.uplink);
            EXPECT_NEAR(Record().encode_width[0], step.width, 16) << step.uplink;
            EXPECT_EQ(Record().encode_frame_rate[0], step.frame_rate) << step.uplink;
        }
        controller->SetChangeSharingResolutionForUplink(false);
    }
}

TEST_F(ShareStreamsTest, AV1KeepsToTheReceiversLevel) {
    UseNewControl(zelStore::Sharing5KOnDesktop);
    controller->UpdateAV1Stat(true);
    KivVideoEncCapability receiver = WithAV1(Receiver(40, 20000000, {5}), 5, 35651584);
    receiver.tier = 1;
    receiver.profile = 1;
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    SetSource(KIV_SOURCE_SHARE, 3840, 2160);
    KivEncodeParam record = Record();
    EXPECT_EQ(record.codec_array[0], KIV_CODEC_AV1);
    EXPECT_EQ(record.uLevel[0], 5);
    EXPECT_EQ(record.uTier[0], 1);
    EXPECT_EQ(record.uProfile[0], 1);
    EXPECT_LE(record.encode_width[0] * record.encode_height[0], 1065024);
    EXPECT_GT(record.encode_width[0] * record.encode_height[0], 1000000);
    SetSource(KIV_SOURCE_SHARE, 6000, 100);
    EXPECT_EQ(Record().encode_width[0], 5504);
    receiver.maxHSize = 3000;
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    EXPECT_EQ(Record().encode_width[0], 3000);
    bool rgb = false;
    controller->GetAV1RGBEncoding(&rgb);
    EXPECT_TRUE(rgb);
    SetUplink(3999999);
    controller->GetAV1RGBEncoding(&rgb);
    EXPECT_FALSE(rgb);
}

// What the level says counts for receivers who state nothing else.
TEST_F(ShareStreamsTest, TheLargestReceiverDecidesAndAllGetTheStream) {
    SetSource(KIV_SOURCE_SHARE, 1920, 1080);
    for (const bool new_control : {false, true}) {
        if (new_control) UseNewControl();
        ASSERT_EQ(Subscribe({Receiver(31, 3000000, {1})}), ZEL_S_OK);
        EXPECT_EQ(Record().encode_width[0], 1280);
        KivVideoEncCapability baseline = Receiver(31, 3000000, {1});
        baseline.uProfileLevelID = 0x42E01F;
        ASSERT_EQ(Subscribe({baseline, Receiver(40, 3000000, {2, 3})}), ZEL_S_OK);
        const KivEncodeParam record = Record();
        EXPECT_EQ(record.encode_width[0], 1920);
        EXPECT_EQ(record.uProfileLevelIdc[0], 0x42E028);  // which both decode
        ASSERT_EQ(record.vids[0].nNumVids, 3);
        EXPECT_EQ(record.vids[0].aVidArray[2], 3);
    }
}

TEST_F(ShareStreamsTest, AV1NeedsEveryReceiver) {
    controller->UpdateAV1Stat(true);
    KivVideoEncCapability large = WithAV1(Receiver(40, 3000000, {1}), 8, 2073600);
    large.profile = 1;
    for (const bool new_control : {false, true}) {
        if (new_control) UseNewControl();
        ASSERT_EQ(Subscribe({large, WithAV1(Receiver(31, 3000000, {2}), 8, 921600)}), ZEL_S_OK);
        EXPECT_EQ(Record().codec_array[0], KIV_CODEC_AV1);
        EXPECT_EQ(Record().uProfile[0], 0);
        ASSERT_EQ(Subscribe({large, Receiver(31, 3000000, {2})}), ZEL_S_OK);
        EXPECT_EQ(Record().codec_array[0], KIV_CODEC_H264);
    }
}

// AV1 receivers count pixels. A screen that they take as it is must not be scaled, or its text gets unsharp.
TEST_F(ShareStreamsTest, AV1KeepsTheSizeOfAScreenThatFits) {
    UseNewControl();
    controller->UpdateAV1Stat(true);
    for (const auto& [width, height] : {std::pair{1920, 1080}, {1366, 768}, {1440, 900}, {640, 360}}) {
        ASSERT_EQ(Subscribe({WithAV1(Receiver(40, 20000000, {5}), 8, width * height)}), ZEL_S_OK);
        SetSource(KIV_SOURCE_SHARE, width, height);
        ExpectSize(width, height);
    }
    ASSERT_EQ(Subscribe({WithAV1(Receiver(40, 20000000, {5}), 8, 1920 * 1080)}), ZEL_S_OK);
    SetSource(KIV_SOURCE_SHARE, 3840, 2160);
    ExpectSize(1920, 1080);
    EXPECT_EQ(Record().encode_frame_rate[0], 15);
    controller->Enable1080p(true);
    EXPECT_EQ(Record().encode_frame_rate[0], 30);
    controller->SetLegacyLandscape(true);
    ExpectSize(1920, 1080);
}

TEST_F(ShareStreamsTest, TheOlderControlKnowsTheCapturer) {
    SubscribeTo(0);
    SetSource(KIV_SOURCE_SHARE, 2560, 1440);
    ExpectSize(2560, 1440);
    controller->SetCaptureSourceResolution(1280 << 16 | 720);  // what it delivers
    ExpectSize(1280, 720);
    SetSource(KIV_SOURCE_SHARE, 2560, 1600);  // another surface, of which it says nothing
    ExpectSize(2560, 1600);
    controller->SetCaptureSourceResolution(2560 << 16 | 1600);
    ExpectSize(2560, 1600);
    SubscribeTo(3600);
    ExpectSize(1204, 752);
    SubscribeTo(0);
    controller->SetDownSampleMaxHeight(800);
    ExpectSize(1280, 800);
    controller->SetConfigMaxResolution(640 << 16 | 640);
    ExpectSize(640, 400);
    KivSourceInfo info{};
    controller->GetSourceInfo(&info);
    EXPECT_EQ(info.nWidth, 640);

    controller->SetConfigMaxResolution(0);
    controller->SetCaptureSourceResolution(641 << 16 | 401);
    ExpectSize(640, 400);
    controller->SetLegacyLandscape(true);
    SubscribeTo(3000);
    ExpectSize(1024, 576);
}

// With AV1 it sends ten pictures a second at most, if the receiver states a rate.
TEST_F(ShareStreamsTest, TheOlderControlSlowsDownOnlyWhileItMust) {
    const KivEncodeRule rule{KIV_RULE_SHARE, 0, 4000, 7, 8};
    const KivEncodeRuleList slow{1, &rule};
    const KivEncodeRule elsewhere{KIV_RULE_SHARE, 4000, 4000, 7, 8};
    const KivEncodeRuleList normal{1, &elsewhere};
    SetSource(KIV_SOURCE_SHARE, 1280, 720);
    controller->SetChangeSharingResolutionForUplink(true);
    for (const bool av1 : {false, true}) {
        controller->UpdateAV1Stat(av1);
        for (const uint32_t max_fps : {0, 30}) {
            KivVideoEncCapability receiver = WithAV1(Receiver(31, 3000000), 8, 921600);
            receiver.uMaxFPS = max_fps;
            ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
            const float usual = av1 && max_fps != 0 ? 10 : 30;
            EXPECT_EQ(Record().encode_frame_rate[0], usual);
            SetUplink(500000);
            EXPECT_EQ(Record().encode_frame_rate[0], 5);
            controller->SetEncodeRules(&slow);
            SetUplink(3000000);
            EXPECT_EQ(Record().encode_frame_rate[0], 7);
            controller->SetEncodeRules(&normal);
            SetUplink(5000000);
            EXPECT_EQ(Record().encode_frame_rate[0], usual);
            if (max_fps == 0) continue;
            SetSource(KIV_SOURCE_SHARE, 1280, 720, 4);
            EXPECT_EQ(Record().encode_frame_rate[0], 4);
            SetSource(KIV_SOURCE_SHARE, 1280, 720);
        }
    }
}

TEST_F(ShareStreamsTest, TheOlderControlCapsAV1Sides) {
    controller->SetCaptureSourceResolution(0xFFFF << 16 | 0xFFFF);
    controller->UpdateAV1Stat(true);
    KivVideoEncCapability receiver = WithAV1(KivVideoEncCapability{}, 14, 8912896);
    receiver.uMaxFPS = 30;
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    SetSource(KIV_SOURCE_SHARE, 9000, 5000);
    const KivEncodeParam record = Record();
    EXPECT_EQ(record.encode_width[0], 8192);
    EXPECT_EQ(record.encode_height[0], 4550);
    EXPECT_EQ(record.encode_frame_rate[0], 10);
    EXPECT_EQ(record.uLevel[0], 12);
    EXPECT_EQ(record.codec_array[0], KIV_CODEC_AV1);
}

// Surfaces of every shape and size, under each generator.
TEST_F(ShareStreamsTest, EverySurfaceGivesAPictureWithinTheLimits) {
    for (const int generator : {0, 1, 2}) {
        if (generator == 1) UseNewControl();
        if (generator == 2) controller->UpdateAV1Stat(true);
        controller->SetCaptureSourceResolution(0xFFFF << 16 | 0xFFFF);
        for (const uint32_t max_frame_size : {1u, 60u, 3600u, 8160u, 36864u}) {
            KivVideoEncCapability receiver =
                WithAV1(WithSize(Receiver(51, 9000000), 4096, 2304), 16, max_frame_size * 256);
            receiver.uMaxFS = max_frame_size;
            ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
            for (uint32_t width = 1; width <= 9000; width += width < 40 ? 1 : 481) {
                for (uint32_t height = 1; height <= 5000; height += height < 40 ? 1 : 271) {
                    SetSource(KIV_SOURCE_SHARE, static_cast<int32_t>(width), static_cast<int32_t>(height));
                    const KivEncodeParam& record = sink.param;
                    const uint32_t w = record.encode_width[0];
                    const uint32_t h = record.encode_height[0];
                    const auto where = [&] {
                        return testing::Message() << "generator " << generator << ": " << width << "x" << height
                                                  << " in " << max_frame_size << " gives " << w << "x" << h;
                    };
                    ASSERT_TRUE(w >= 2 && h >= 2 && w % 2 == 0 && h % 2 == 0) << where();
                    ASSERT_TRUE(w <= std::max(2u, width) && h <= std::max(2u, height)) << where();
                    ASSERT_LE(record.max_bitrate[0], 9000000) << where();
                    ASSERT_TRUE(generator == 2 || (w <= 4096 && h <= 2304)) << where();
                    ASSERT_TRUE(generator != 1 || (w + 15) / 16 * ((h + 15) / 16) <= max_frame_size) << where();
                    ASSERT_TRUE(generator != 2 || w * h <= max_frame_size * 256) << where();
                    const double shape = double(height & ~1u) / (width & ~1u);  // of what is encoded
                    ASSERT_TRUE(w <= 320 || h <= 180 || std::abs(w * shape - h) <= 16) << where();
                }
            }
        }
    }
}

}  // namespace
