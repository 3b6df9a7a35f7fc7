#include "ControllerTest.h"
#include "KivEncodeRule.h"

using namespace torva;

namespace {

class AV1StreamsTest : public ControllerTest {
protected:
    AV1StreamsTest() {
        KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
        controller->Enable1080p(true);
        controller->UpdateAV1Stat(true);
    }
};

TEST_F(AV1StreamsTest, ASingleReceiverGetsOneStream) {
    struct Step {
        uint32_t uplink, width;
        float frame_rate;
        int32_t bitrate;
    };
    ASSERT_EQ(Subscribe({WithAV1(Receiver(40, 20000000, {9}), 8, 2073600)}), ZEL_S_OK);
    for (const Step& step : {
             Step{110000, 320, 24, 110000},
             {150000, 320, 30, 150000},
             {200000, 320, 30, 200000},
             {220000, 480, 24, 220000},
             {220001, 480, 30, 220001},
             {250000, 480, 30, 250000},
             {300001, 640, 30, 300001},
             {550001, 960, 30, 550001},
             {600001, 1152, 30, 600001},
             {1640000, 1280, 30, 1640000},
             {1640001, 1920, 30, 1640001},
             {15000000, 1920, 30, 12000000},
         }) {
        SetUplink(100000000);
        SetUplink(step.uplink);
        const KivEncodeParam record = Record();
        ASSERT_EQ(record.mode_num, 1);
        EXPECT_EQ(record.codec_array[0], KIV_CODEC_AV1);
        EXPECT_EQ(record.encode_width[0], step.width) << step.uplink;
        EXPECT_EQ(record.encode_frame_rate[0], step.frame_rate) << step.uplink;
        EXPECT_EQ(record.max_bitrate[0], step.bitrate);
        EXPECT_EQ(record.uLevel[0], 8);
        EXPECT_EQ(record.nAV1Speed, 5);
        EXPECT_EQ(record.vids[0].aVidArray[0], 9);
    }
}

TEST_F(AV1StreamsTest, ASingleReceiverIsNotGivenMoreThanHeTakes) {
    ASSERT_EQ(Subscribe({WithAV1(WithSize(Receiver(40, 20000000, {9}), 480, 270), 8, 2073600)}), ZEL_S_OK);
    EXPECT_EQ(Record().codec_array[0], KIV_CODEC_AV1);
    EXPECT_EQ(Record().encode_width[0], 480);
    const uint8_t vids[] = {9};
    controller->UpdateLinksStat(0, 1, vids, 150000);
    EXPECT_EQ(Record().max_bitrate[0], 150000);
}

TEST_F(AV1StreamsTest, ReceiversAreNotGivenLessThanWithH264) {
    ASSERT_EQ(Subscribe({WithAV1(Receiver(40, 20000000), 5, 921600)}), ZEL_S_OK);
    EXPECT_EQ(Record().codec_array[0], KIV_CODEC_H264);
    ASSERT_EQ(Subscribe({Receiver(40, 20000000)}), ZEL_S_OK);
    EXPECT_EQ(Record().codec_array[0], KIV_CODEC_H264);
}

TEST_F(AV1StreamsTest, SimulcastNeedsItsToggleAndEveryReceiver) {
    const KivVideoEncCapability small = WithAV1(WithSize(Receiver(31, 3000000, {1}), 320, 180), 8, 2073600);
    const KivVideoEncCapability large = WithAV1(Receiver(40, 20000000, {2}), 8, 2073600);
    ASSERT_EQ(Subscribe({small, large}), ZEL_S_OK);
    const KivEncodeParam h264 = Record();
    EXPECT_EQ(h264.codec_array[0], KIV_CODEC_H264);

    KivTesting::SetFeatureToggle(zelStore::EnableAV1VideoSimul, true);
    ASSERT_EQ(Subscribe({small, large}), ZEL_S_OK);
    KivEncodeParam record = Record();
    ASSERT_EQ(record.mode_num, 2);
    EXPECT_EQ(record.codec_array[0], KIV_CODEC_AV1);
    EXPECT_EQ(record.codec_array[1], KIV_CODEC_AV1);
    EXPECT_EQ(record.encode_width[0], 320);
    EXPECT_EQ(record.max_bitrate[0], 200000);
    EXPECT_EQ(record.vids[0].aVidArray[0], 1);
    EXPECT_EQ(record.encode_width[1], 1920);
    EXPECT_EQ(record.max_bitrate[1], 12000000);
    EXPECT_EQ(record.vids[1].aVidArray[0], 2);

    KivVideoEncCapability slow = large;
    slow.MaxDecodeRate = 1920 * 1080 * 30 - 1;
    ASSERT_EQ(Subscribe({small, slow}), ZEL_S_OK);
    EXPECT_EQ(Record().encode_width[1], 1280);
    EXPECT_EQ(Record().mode_idx[1], 4);

    ASSERT_EQ(Subscribe({small, Receiver(40, 20000000, {2})}), ZEL_S_OK);
    EXPECT_EQ(Record().codec_array[0], KIV_CODEC_H264);
    ASSERT_EQ(Subscribe({WithSize(small, 160, 90), large}), ZEL_S_OK);  // less than AV1 is made for
    EXPECT_EQ(Record().codec_array[0], KIV_CODEC_H264);

    controller->UpdateAV1Stat(false);
    ASSERT_EQ(Subscribe({small, large}), ZEL_S_OK);
    record = Record();
    ASSERT_EQ(record.mode_num, h264.mode_num);
    for (int32_t i = 0; i < record.mode_num; ++i) {
        EXPECT_EQ(record.codec_array[i], KIV_CODEC_H264);
        EXPECT_EQ(record.encode_width[i], h264.encode_width[i]);
        EXPECT_EQ(record.encode_frame_rate[i], h264.encode_frame_rate[i]);
    }
}

TEST_F(AV1StreamsTest, HighFrameRateScreensTurnTheirLargestStream) {
    SetSource(KIV_SOURCE_SHARE_HIGH_FPS, 1920, 1080);
    const KivEncodeRule rule{KIV_RULE_SHARE_HIGH_FPS, 700, 1080, 25, 7};
    const KivEncodeRuleList rules{1, &rule};
    controller->SetEncodeRules(&rules);
    const KivVideoEncCapability small = WithSize(Receiver(31, 3000000, {1}), 640, 360);
    const KivVideoEncCapability large = WithAV1(Receiver(40, 20000000, {2}), 12, 8912896);
    ASSERT_EQ(Subscribe({small, large}), ZEL_S_OK);
    KivEncodeParam record = Record();
    EXPECT_EQ(record.codec_array[0], KIV_CODEC_H264);
    EXPECT_EQ(record.codec_array[1], KIV_CODEC_AV1);
    EXPECT_EQ(record.encode_width[1], 1920);
    EXPECT_EQ(record.uLevel[1], 8);
    EXPECT_EQ(record.nAV1Speed, 7);

    // Two receivers of one class get what both decode.
    KivVideoEncCapability able = large;
    able.profile = 1;
    KivVideoEncCapability slow = WithAV1(large, 5, 8912896);
    slow.MaxDecodeRate = 62207999;  // 1920x1080 at just under 30 frames per second
    ASSERT_EQ(Subscribe({able, slow}), ZEL_S_OK);
    EXPECT_EQ(Record().encode_width[0], 1280);
    EXPECT_EQ(Record().uLevel[0], 5);
    EXPECT_EQ(Record().uProfile[0], 0);

    ASSERT_EQ(Subscribe({WithAV1(small, 12, 8912896)}), ZEL_S_OK);
    EXPECT_EQ(Record().codec_array[0], KIV_CODEC_AV1);
    EXPECT_EQ(Record().encode_width[0], 640);

    const KivEncodeRule slower{KIV_RULE_SHARE_HIGH_FPS, 700, 1080, 20, 7};
    const KivEncodeRuleList slower_rules{1, &slower};
    controller->SetEncodeRules(&slower_rules);
    ASSERT_EQ(Subscribe({small, large}), ZEL_S_OK);
    EXPECT_EQ(Record().codec_array[1], KIV_CODEC_AV1);
    EXPECT_EQ(Record().encode_frame_rate[1], 20);

    // In AV1 the second receiver takes less than the first one in H.264.
    ASSERT_EQ(Subscribe({small, WithAV1(Receiver(40, 20000000, {2}), 8, 147456)}), ZEL_S_OK);
    EXPECT_EQ(Record().codec_array[1], KIV_CODEC_H264);
    EXPECT_EQ(Record().encode_width[1], 1920);

    // One stream for both: the first receiver would not see it in AV1.
    ASSERT_EQ(Subscribe({small, large}), ZEL_S_OK);
    SetUplink(500000);
    record = Record();
    ASSERT_EQ(record.mode_num, 1);
    EXPECT_EQ(record.codec_array[0], KIV_CODEC_H264);

    ASSERT_EQ(Subscribe({large}), ZEL_S_OK);
    EXPECT_EQ(Record().encode_width[0], 1280);
    controller->Enable1080p(false);
    SetUplink(250000);
    EXPECT_EQ(Record().encode_width[0], 1280);
    controller->SetAV1InsufficientBandwidth(true);
    controller->UpdateAV1Stat(true);
    EXPECT_EQ(Record().encode_width[0], 852);
    EXPECT_EQ(Record().encode_height[0], 480);
    EXPECT_EQ(Record().uLevel[0], 5);
}

}  // namespace
