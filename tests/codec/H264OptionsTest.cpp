#include "CodecSession.h"
#include "ScriptedCodec.h"

namespace kivtest {
namespace {

template <class T>
Bytes ToBytes(const T& value) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
    return {bytes, bytes + sizeof(T)};
}

// What a codec of the scalable kind gets for camera video in two sizes.
CodecEncodeParam MakeCameraParam() {
    CodecEncodeParam codec{};
    codec.width = 640;
    codec.height = 360;
    codec.target_bitrate = 900000;
    codec.rc_mode = CODEC_RC_REALTIME;
    codec.frame_rate = 30;
    codec.temporal_layer_num = 3;
    codec.spatial_layer_num = 2;
    for (int32_t i = 0; i < 2; ++i) {
        CodecLayerParam& layer = codec.layers[i];
        layer.width = i ? 480 : 320;
        layer.height = i ? 270 : 180;
        layer.frame_rate = 30;
        layer.min_qp = 18;
        layer.max_qp = 35;
        layer.spatial_bitrate = i ? 600000 : 300000;
        layer.max_layer_bitrate = i ? 720000 : 360000;
        layer.uiProfileIdc = 66;
        layer.uiLevelIdc = 31;
        layer.slice_mode = CODEC_SLICE_COUNT;
        layer.slice_count = 4;
        layer.preset583 = 1;
        layer.preset584 = 1;
    }
    codec.preset2476 = 7;
    codec.preset2488 = -1;
    codec.preset2492 = 1;
    codec.svc_kind = 1;
    codec.preset2497 = 1;
    codec.enable_frame_skip = 1;
    codec.max_bitrate = 1080000;
    codec.enable_long_term_reference = 1;
    codec.ltr_ref_num = 2;
    codec.ltr_mark_period = 30;
    codec.iMultipleThreadIdc = 1;
    codec.denoise_mode = -1;
    codec.background_detection = 1;
    codec.enable_crop_pic = 1;
    codec.scenechange_detection = 1;
    return codec;
}

void SetQuantisers(CodecEncodeParam& codec, int32_t min_qp, int32_t max_qp) {
    for (CodecLayerParam& layer : std::span(codec.layers, 2)) {
        layer.min_qp = min_qp;
        layer.max_qp = max_qp;
    }
}

using H264Options = CallTest;

// What each option leads to: calls of the codec, at once and with the next picture, and what that changes in
// the codec's parameters. Each begins where the one before it ended.
TEST_F(H264Options, ReachTheCodec) {
    struct Case {
        uint32_t option;
        Bytes value;
        std::string calls;
        void (*change)(CodecEncodeParam& codec);
    };
    const auto nothing = [](CodecEncodeParam&) {};
    const auto strategy = [](uint32_t id, uint32_t value) { return ToBytes(KivVideoStrategy{id, value}); };
    const auto source = [](int32_t type) { return ToBytes(KivSourceInfo{type, 1280, 720, 30}); };
    const CodecRect people[] = {{100, 50, 200, 100}, {120, 60, 40, 40}};
    const CodecImmersivePosition place{1, 2, 3, 4, 5, 6, 7};
    const uint8_t mask_data[10]{99};
    const CodecImmersiveMask mask{8, 9, mask_data, 10, 11, 12, 13, {}};
    const Case cases[] = {
        {ENCODER_CONFIG_REALTIME_APP, ToBytes(1u), "640x360 ", nothing},
        {ENCODER_CONFIG_DELIVERY_FLAG, {1}, "dropped(1 0 0) 640x360 ", nothing},
        {ENCODER_CONFIG_ENTROPY_MODE, {1}, "param 640x360 ", nothing},
        {ENCODER_CONFIG_ENTROPY_MODE, {1}, "640x360 ", nothing},
        {ENCDOER_CONFIG_SIMULCAST_AVC,
         {1},
         "param 640x360 ",
         [](CodecEncodeParam& codec) {
             codec.bSimulcastAVC = 1;
             codec.temporal_layer_num = 2;
             SetQuantisers(codec, 22, 35);
         }},
        {ENCDOER_CONFIG_SIMULCAST_AVC, {1}, "640x360 ", nothing},
        {ENCDOER_CONFIG_MULTI_THREAD,
         {4, 0},
         "param 640x360 ",
         [](CodecEncodeParam& codec) { codec.iMultipleThreadIdc = 4; }},
        {ENCDOER_CONFIG_MULTI_THREAD, {4, 0}, "640x360 ", nothing},

        {ENCODER_CONFIG_VIDEO_STRATEGY, strategy(1, 5), "param 640x360 ",
         [](CodecEncodeParam& codec) { codec.preset2476 = 5; }},
        {ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, ToBytes(3u), "param 640x360 ",
         [](CodecEncodeParam& codec) {
             codec.temporal_layer_num = 3;
             codec.preset2476 = 7;
             SetQuantisers(codec, 18, 35);
         }},
        {ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, ToBytes(0u), "param 640x360 ",
         [](CodecEncodeParam& codec) {
             codec.temporal_layer_num = 2;
             codec.preset2476 = 5;
             SetQuantisers(codec, 22, 35);
         }},
        {ENCODER_CONFIG_VIDEO_STRATEGY, strategy(2, 30), "param 640x360 ",
         [](CodecEncodeParam& codec) {
             codec.overall_max_qp = 30;
             SetQuantisers(codec, 22, 30);
         }},
        {ENCODER_CONFIG_VIDEO_STRATEGY, strategy(5, 3), "param 640x360 ", nothing},
        {ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT,
         {1},
         "param 640x360 ",
         [](CodecEncodeParam& codec) {
             codec.m_bSetAdapFpsToCodec = 1;
             SetQuantisers(codec, 18, 35);
             codec.layers[0].min_qp = 16;
         }},
        {ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT, {1}, "param 640x360 ", nothing},
        {ENCODER_CONFIG_VIDEO_STRATEGY, strategy(6, 1), "param 640x360 ",
         [](CodecEncodeParam& codec) { codec.adaptive_resolution = 1; }},
        {ENCODER_CONFIG_DISABLE_QSTAR,
         {1},
         "param 640x360 ",
         [](CodecEncodeParam& codec) {
             codec.m_bSetAdapFpsToCodec = 0;
             codec.adaptive_resolution = 0;
             SetQuantisers(codec, 22, 30);
         }},
        {ENCODER_CONFIG_VIDEO_STRATEGY, strategy(0, 0), "param 640x360 ",
         [](CodecEncodeParam& codec) {
             codec.preset2476 = 7;
             codec.overall_max_qp = 0;
             SetQuantisers(codec, 22, 35);
         }},
        {ENCODER_CONFIG_VIDEO_STRATEGY, strategy(0, 0), "640x360 ", nothing},
        {ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, ToBytes(9u), "param 640x360 ",
         [](CodecEncodeParam& codec) { codec.temporal_layer_num = 4; }},
        {ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, ToBytes(9u), "640x360 ", nothing},

        {ENCODER_CONFIG_OVERLAP_POS, ToBytes(KivOverlapPosition{1920, 1080, 100, 50, 320, 180}),
         "immersive(17 0 100 50 320 180 1920 1080) 640x360 ", nothing},
        {ENCODER_CONFIG_SEI_RECT_INFO, ToBytes(CodecImmersiveRecord{19, &place, &mask}),
         "immersive(19 1 2 3 4 5 6 7) (8 0 99 10 11 12 0) 640x360 ", nothing},
        {ENCODER_CONFIG_SEI_RECT_INFO, ToBytes(CodecImmersiveRecord{18, &place, nullptr}),
         "immersive(18 0 0 0 0 0 0 0) (0 0 -1 0 0 0 0) 640x360 ", nothing},
        {ENCODER_CONFIG_SEI_META_INFO, ToBytes(CodecROIRecord{2, people, 7, 640, 360, 1}),
         "regions(7 640 360 1) (100 50 200 100) (120 60 40 40) 640x360 ", nothing},
        {ENCODER_CONFIG_IMMERSIVE_SWITCH, ToBytes(5u), "masks(5) 640x360 ", nothing},
        {ENCODER_CONFIG_DOWNSAMPLING,
         {1},
         "param 480x270 ",
         [](CodecEncodeParam& codec) {
             codec.width = 480;
             codec.height = 270;
             codec.immersive_switch = 1;  // the codec has it already
         }},
        {ENCODER_CONFIG_IDENTITY, ToBytes(uint64_t{7}), "480x270 ", nothing},

        // A new source of the same codec shows with the next change of something else.
        {ENCODER_CONFIG_SOURCE_INFO, source(KIV_SOURCE_SVS), "480x270 ", nothing},
        {ENCODER_CONFIG_ENTROPY_MODE,
         {0},
         "param 480x270 ",
         [](CodecEncodeParam& codec) {
             codec.rc_mode = CODEC_RC_BITRATE;
             codec.layers[0].max_layer_bitrate = 420000;
             codec.layers[1].max_layer_bitrate = 840000;
             codec.max_bitrate = 1260000;
             SetQuantisers(codec, 26, 36);
         }},
        {ENCODER_CONFIG_SOURCE_INFO, source(KIV_SOURCE_SHARE), "close open 480x270 ",
         [](CodecEncodeParam& codec) {
             codec.iUsageType = 1;
             codec.rc_mode = CODEC_RC_SCREEN;
             codec.layers[0].max_layer_bitrate = 360000;
             codec.layers[1].max_layer_bitrate = 720000;
             codec.max_bitrate = 1080000;
             codec.svc_kind = 0;
             codec.ltr_ref_num = 4;
             codec.preset2548 = -3;
             codec.preset2552 = -3;
             codec.preset2564 = 1;
             SetQuantisers(codec, 0, 0);
         }},
        {ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, ToBytes(0u), "param 480x270 ",
         [](CodecEncodeParam& codec) { codec.temporal_layer_num = 1; }},
        {ENCODER_CONFIG_AS_STRATEGY, ToBytes(2), "param 480x270 ",
         [](CodecEncodeParam& codec) { codec.rc_mode = CODEC_RC_REALTIME; }},
        {ENCODER_CONFIG_AS_STRATEGY, ToBytes(4), "param 480x270 ",
         [](CodecEncodeParam& codec) {
             codec.rc_mode = CODEC_RC_SCREEN;
             codec.temporal_layer_num = 4;
         }},
        {ENCODER_CONFIG_AS_STRATEGY, ToBytes(4), "480x270 ", nothing},
        {ENCODER_CONFIG_VIDEO_STRATEGY, strategy(4, 9), "param 480x270 ",
         [](CodecEncodeParam& codec) {
             codec.overall_min_qp = 4;
             SetQuantisers(codec, 4, 0);
         }},
        {ENCODER_CONFIG_SOURCE_INFO, source(KIV_SOURCE_SHARE_HIGH_FPS), "close open 480x270 ",
         [](CodecEncodeParam& codec) {
             codec.iUsageType = 0;
             codec.rc_mode = CODEC_RC_BITRATE;
             codec.temporal_layer_num = 2;
             codec.ltr_ref_num = 2;
             codec.scenechange_detection = 0;
             SetQuantisers(codec, 22, 38);
         }},

        {7, {1}, "480x270 ", nothing},
        {8, {1}, "480x270 ", nothing},
        {ENCODER_CONFIG_AV1_ENCODER_SPEED, ToBytes(1u), "480x270 ", nothing},
        {99, {1}, "480x270 ", nothing},
    };

    ScriptedCodec scripted;
    KivEncodeParam record = MakeRecord({{320, 180, 300000}, {480, 270, 600000}}, KIV_CODEC_H264_SCALABLE);
    record.padding = 1;  // the first record's doesn't count
    const auto encoder = MakeEncoder(record, m_owner);
    Run(*encoder, 1);
    EXPECT_EQ(scripted.TakeCalls(), "open 640x360 ");
    const auto first_difference = [&](const CodecEncodeParam& expected) {
        const Bytes set = ToBytes(scripted.param);
        return std::ranges::mismatch(set, ToBytes(expected)).in1 - set.begin();
    };
    EXPECT_EQ(first_difference(MakeCameraParam()), sizeof(CodecEncodeParam));
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "option " << c.option << " in row " << &c - cases);
        CodecEncodeParam expected = scripted.param;
        c.change(expected);
        EXPECT_EQ(encoder->SetOption(c.option, c.value.data()), ZEL_S_OK);
        Run(*encoder, 1);
        EXPECT_EQ(scripted.TakeCalls(), c.calls);
        EXPECT_EQ(first_difference(expected), sizeof(CodecEncodeParam));
    }

    // Records go the same way.
    CodecEncodeParam expected = scripted.param;
    expected.padding = 1;
    encoder->SetEncodeParam(&record);
    Run(*encoder, 1);
    EXPECT_EQ(first_difference(expected), sizeof(CodecEncodeParam));
    record.max_nalu_size = expected.max_nalu_size = 1200;
    expected.iMultipleThreadIdc = 1;
    for (CodecLayerParam& layer : std::span(expected.layers, 2)) {
        layer.slice_mode = CODEC_SLICE_SIZE;
        layer.slice_count = 0;
        layer.max_nalu_size = 1200;
    }
    encoder->SetEncodeParam(&record);
    Run(*encoder, 1);
    EXPECT_EQ(first_difference(expected), sizeof(CodecEncodeParam));
}

}  // namespace
}  // namespace kivtest
