#include <gtest/gtest.h>

#include "KivContentDetectionResult.h"
#include "SendHost.h"

namespace kivtest {
namespace {

enum class Side { kChannel, kController, kEncoder };  // what a setting can't do without

struct Param {
    uint32_t id;
    Side side;
    uint32_t length = 0;  // of the record; 0: a value alone
    KivResult none = ZEL_S_OK, shorter = ZEL_S_OK, longer = ZEL_S_OK;
    uint32_t word = 0;  // the record's first
};

using enum Side;
constexpr KivResult kOk = ZEL_S_OK;
constexpr KivResult kBad = ZEL_E_INVALIDARG;
constexpr KivResult kNull = ZEL_E_POINTER;

constexpr Param kSet[]{
    {KIV_P2P_PARAM, kChannel},
    {KIV_VIDEO_MEETING_QUALITY, kController, 8, kBad, kBad, kBad},
    {KIV_PERIAD_INTRA_CODING, kController, 4, kBad, kBad, kBad, 30},
    {KIV_SOURCE_INFO, kChannel, 16, kNull, kBad, kOk, 1},
    {KIV_EXTERNAL_CODEC_TYPE, kChannel},
    {KIV_ENTROPY_MODE, kEncoder},
    {KIV_MAX_PAYLOAD_SIZE, kController},
    {KIV_MAX_ENCODER_CAPABILITY, kController, 80, kBad, kBad, kBad, 66 << 16 | 31},
    {KIV_SUBSCRIBE_MULTI_STREAM, kChannel, 488, kBad, kBad, kBad},
    {KIV_VIDEO_ENCODE_SIMULCAST_AVC, kEncoder},
    {KIV_SOURCE_LANDSCAPE_FOR_LEGACY, kController, 1, kNull, kBad, kBad},
    {KIV_HARDWARE_ACCELERATOR, kChannel},
    {KIV_ROTATION_IN_TIMESTAMP, kChannel},
    {KIV_DISABLE_90P, kController},
    {KIV_SCREEN_CONTENT_STRATEGY, kEncoder},
    {KIV_ENABLE_1080P, kController},
    {KIV_SUSPEND_INPUT, kChannel},
    {KIV_VIDEO_CONTENT_DETECT, kChannel},
    {KIV_VIDEO_DYNAMIC_PERF, kController},
    {KIV_VIDEO_TEMPORAL_LAYER_NUM, kEncoder, 4, kBad, kBad, kBad},
    {KIV_VIDEO_ENCODER_MULTI_THREAD, kEncoder, 2, kBad, kBad, kBad, 1},
    {KIV_VIDEO_AV1_ENCODER_SPEED, kEncoder, 4, kBad, kBad, kBad},
    {KIV_VIDEO_DPC_ENCODER_CAPABILITY, kController, 80, kBad, kBad, kBad},
    {KIV_VIDEO_STRATEGY, kChannel, 8, kBad, kBad, kOk, 6},
    {KIV_VIDEO_ADAPTIVE_FPS, kChannel},
    {KIV_VIDEO_ENABLE_AV1, kChannel},
    {KIV_SPC_DISABLE_AV1_SHARE, kChannel},
    {KIV_DISABLE_DENOISE, kChannel},
    {KIV_ZEL_IDENTITY, kChannel, 8, ZEL_E_FAIL, ZEL_E_FAIL, ZEL_E_FAIL, 77},
    {KIV_HIGH_FIDELITY_HFPS, kController},
    {KIV_VIDEO_CONTENT_DETECT_BY_AI, kChannel},
    {KIV_VIDEO_ENABLE_4KP, kController},
    {KIV_DPC_DISABLE_AV1, kChannel},
    {KIV_SCENE_CHANGE_TYPE, kChannel, 4, kBad, kBad, kBad},
    {KIV_ENABLE_LANCZOS_TUNE, kChannel},
    {KIV_CONTENT_ROI_DETECT_BY_AI, kChannel},
    {KIV_ENABLE_ENCODE_BUFFER, kChannel},
    {KIV_SOURCE_DOWN_SAMPLE_MIN_HEIGHT, kController, 4, kNull, kBad, kBad},
    {KIV_SOURCE_DOWN_SAMPLE_MAX_HEIGHT, kController, 4, kNull, kBad, kBad},
    {KIV_SOURCE_CAPTURER_SOURCE_INFO, kController, 4, kNull, kBad, kBad, 1280 << 16 | 720},
    {KIV_SCREEN_SET_SOURCE_TYPE, kChannel, 4, kBad, kBad, kBad, 1},
    {KIV_SOURCE_DOWN_SAMPLE_MAX_FS, kController, 4, kNull, kBad, kBad},
    {KIV_CHANGE_SHARING_RESOLUTION_FOR_UPLINK, kChannel},
    {KIV_CHANGE_SHARING_CONTENT_TYPE, kChannel},
    {KIV_SET_IMMERSIVE_OVERLAP_POS, kChannel, 28, kBad, kBad, kBad},
    {KIV_SHARE_SPC_FPS_INFO, kController, 16, kNull, kBad, kOk},
    {KIV_SET_IMMERSIVE_ENABLE_SEI, kChannel},
    {KIV_VIDEO_ENABLE_AV1_RGB_ENCODING, kChannel},
    {KIV_VIDEO_CONTENT_DETECT_FROM_SHARE_ENGINE, kChannel, 4, kOk, kOk, kOk},
    {KIV_NEW_SHARE_DPC_STATUS_INFO, kChannel, 4, ZEL_E_FAIL, ZEL_E_FAIL, ZEL_E_FAIL},
    {KIV_SET_MAX_RESOLUTION, kController, 4, kNull, kBad, kBad},
    {KIV_CHANGE_SHARING_CONTENT_TYPE_PREFERRED, kChannel},
};

constexpr Param kGet[]{
    {KIV_SOURCE_INFO, kController, 16, kBad, kBad, kBad, KIV_SOURCE_SHARE},
    {KIV_MAX_ENCODER_CAPABILITY, kController, 80, kBad, kBad, kBad},
    {KIV_VIDEO_CONTENT_DETECT_RESULT, kChannel, 744, kBad, kBad, kOk},
    {KIV_SUBSCRIBE_MULTI_STREAM, kController, 488, kBad, kBad, kBad},
    {KIV_VIDEO_ENCODE_PARAM, kController, 660, kBad, kBad, kBad},
    {KIV_HARDWARE_ACCELERATOR, kChannel},
    {KIV_VIDEO_DYNAMIC_PERF, kController, 4, kBad, kBad, kOk},
    {KIV_MAX_SHARE_SPC_FPS, kChannel, 4, kBad, kBad, kBad},
    {KIV_NEW_SHARE_DPC_STATUS_INFO, kChannel, 4, kBad, kBad, kBad},
};

class ParamsTest : public testing::Test {
protected:
    // Calls with no record, a short, a right and a long one. `right`: what the third answers.
    template <class Function>
    void Try(const Param& param, KivResult right, Function call) {
        SCOPED_TRACE(testing::Message() << "parameter 0x" << std::hex << param.id);
        const KivSubscribedStreams viewers = Subscribe({{7, 1280, 720, 2500000}});
        alignas(8) uint8_t record[1024];
        const auto with = [&](void* data, uint32_t length) {
            std::memset(record, 0, sizeof(record));
            std::memcpy(record, &param.word, std::min<size_t>(param.length, sizeof(param.word)));
            if (param.length == sizeof(viewers)) std::memcpy(record, &viewers, sizeof(viewers));
            return call(param.id, data, length);
        };
        EXPECT_EQ(with(nullptr, param.length), param.none == kOk ? right : param.none);
        if (param.length != 0) {
            EXPECT_EQ(with(record, param.length - 1), param.shorter == kOk ? right : param.shorter);
        }
        EXPECT_EQ(with(record, param.length), right);
        EXPECT_EQ(with(record, param.length + 4), param.longer == kOk ? right : param.longer);
    }

    KivTestScope m_scope;
};

TEST_F(ParamsTest, EachSettingAnswersWhatComesWithIt) {
    for (const bool sending : {false, true}) {
        const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
        if (sending) {
            ASSERT_EQ(channel->StartSend(), ZEL_S_OK);
        }
        for (const Param& param : kSet) {
            if (param.length == 0) {
                EXPECT_EQ(channel->SetParams(param.id, nullptr, nullptr, 0), kBad) << param.id;
            }
            const uint32_t value = 1;
            Try(param, param.side == kEncoder && !sending ? ZEL_E_FAIL : ZEL_S_OK,
                [&](uint32_t id, void* record, uint32_t length) {
                    return channel->SetParams(id, &value, record, length);
                });
        }
    }
}

TEST_F(ParamsTest, EachQuestionAnswersWhatComesWithIt) {
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    const KivPtr<CKivVideoSourceChannel> transcoding = MakeSourceChannel(KIV_SOURCE_VIDEO, 1001, 1);
    KivVideoEncCapability capability = Subscribe({{7, 1280, 720, 2500000}}).stStream[0];
    ASSERT_EQ(channel->SetParams(KIV_MAX_ENCODER_CAPABILITY, nullptr, &capability, sizeof(capability)),
              ZEL_S_OK);
    ASSERT_EQ(SetViewers(*channel, {{7, 1280, 720, 2500000}}), ZEL_S_OK);
    KivContentDetectionResult detection;
    EXPECT_EQ(channel->GetParams(KIV_VIDEO_CONTENT_DETECT_RESULT, nullptr, &detection, 0), kBad);
    for (const Param& param : kGet) {
        uint32_t value = 0;
        Try(param, ZEL_S_OK, [&](uint32_t id, void* record, uint32_t length) {
            return channel->GetParams(id, &value, record, length);
        });
        Try(param, param.side == kController ? ZEL_E_FAIL : ZEL_S_OK,
            [&](uint32_t id, void* record, uint32_t length) {
                return transcoding->GetParams(id, &value, record, length);
            });
    }
}

TEST_F(ParamsTest, UnknownOnesAreNothing) {
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    uint32_t value = 5;
    for (const uint32_t id : {uint32_t{1}, uint32_t{KIV_SHARING_DECODE_TYPE_SEI}}) {
        EXPECT_EQ(channel->SetParams(id, nullptr, nullptr, 0), ZEL_S_OK);
        EXPECT_EQ(channel->GetParams(id, &value, nullptr, 0), ZEL_S_OK);
    }
    EXPECT_EQ(value, 5u);
}

// A transcoder's channel is told by SetConfigParams alone.
TEST_F(ParamsTest, SettingsForAControllerAreNothingWithoutOne) {
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(KIV_SOURCE_VIDEO, 1000, 1);
    for (const Param& param : kSet) {
        if (param.side == kController) {
            EXPECT_EQ(channel->SetParams(param.id, nullptr, nullptr, 3), ZEL_S_OK);
        }
    }
}

}  // namespace
}  // namespace kivtest
