#include "CKivVideoSEIEncoder.h"
#include "CodecSession.h"
#include "ScriptedCodec.h"

namespace kivtest {
namespace {

// Every field that isn't 0, those first that depend on the source. Where the output lies is told from the
// group's own place.
std::string Describe(const KivEncodedOutput& output, const CodecLayerBSInfo& group) {
    std::ostringstream text;
    const auto tell = [&text](const char* name, int64_t value) {
        if (value != 0) text << name << "=" << value << " ";
    };
#define TELL(field) tell(#field, static_cast<int64_t>(output.field))
    TELL(source_type), TELL(stream_count), TELL(stream_index), TELL(priority), TELL(fec_level);
    TELL(max_temporal_id), tell("data_drop_sink", output.data_drop_sink != nullptr);
    TELL(layer_tag), TELL(mode_idx), TELL(width), TELL(height), TELL(resolution_idx), TELL(spare_flag);
    TELL(hardware_encoded), TELL(codec_type), TELL(time_stamp), tell("bs_buf", output.bs_buf - group.bs_buf);
    tell("nal_lengths", output.nal_lengths - reinterpret_cast<const uint32_t*>(group.nal_lengths));
    TELL(nal_count), TELL(frame_idc), TELL(frame_type), TELL(nTotalLen), TELL(nal_ref_idc), TELL(spatial_id);
    TELL(temporal_id), TELL(max_spatial_id), TELL(start_code_len), TELL(lowest_priority), TELL(vcl);
    TELL(vid_count);
    for (const uint8_t vid : output.vids) tell("vid", vid);
    TELL(word164), TELL(codec_word168), TELL(codec_word172), TELL(suggested_fps), TELL(suggested_word180);
    TELL(frame_num), TELL(frame_counter2), TELL(av1_key_picture), TELL(tu_last), TELL(layer_word196);
    TELL(scene_change_idr_count), TELL(param_change_idr_count), TELL(periodic_idr_count), TELL(layer_word212);
    TELL(layer_word216), TELL(layer_word220), TELL(layer_change_idr_count), TELL(codec_word228);
    TELL(codec_word232), TELL(average_frame_qp), TELL(roi_count), TELL(roi_area_percent), TELL(encode_end);
    TELL(encode_start), TELL(avg_encode_ms), TELL(peak_encode_ms), TELL(av1_speed_setting);
#undef TELL
    text << output.encoder_text << output.encoder_note;
    return text.str();
}

class H264CodecCalls : public CallTest {
protected:
    ScriptedCodec m_codec;
};

TEST_F(H264CodecCalls, FillTheWholeOutputRecord) {
    const std::string same =
        "mode_idx=11 width=640 height=360 resolution_idx=41943400 time_stamp=100 nal_count=2 frame_idc=17 "
        "frame_type=3 nTotalLen=13 nal_ref_idc=2 spatial_id=3 temporal_id=1 max_spatial_id=4 start_code_len=4 "
        "lowest_priority=15 vcl=1 vid_count=1 vid=21 codec_word168=43 codec_word172=44 layer_word196=51 "
        "scene_change_idr_count=61 param_change_idr_count=62 periodic_idr_count=63 layer_word212=64 "
        "layer_word216=65 layer_word220=66 layer_change_idr_count=67 codec_word228=45 codec_word232=46 "
        "average_frame_qp=31 roi_count=2 roi_area_percent=26 encode_end=42 encode_start=41 avg_encode_ms=3 "
        "peak_encode_ms=12 ";
    struct Case {
        KivVideoSourceType source;
        bool is_split_part;
        std::string expected;
    };
    const std::string video = "stream_count=2 stream_index=1 priority=5 fec_level=2 max_temporal_id=2 ";
    const Case cases[] = {
        {KIV_SOURCE_VIDEO, false, video},
        {KIV_SOURCE_VIDEO, true, "stream_count=5 stream_index=3 priority=5 fec_level=2 max_temporal_id=2 "},
        {KIV_SOURCE_SVS, false, video},
        {KIV_SOURCE_SHARE, false,
         "stream_count=2 stream_index=1 priority=4 fec_level=-1 max_temporal_id=3 data_drop_sink=1 "},
        {KIV_SOURCE_AVATAR, false, video},
        {KIV_SOURCE_FILE, false, video},
        {KIV_SOURCE_SHARE_HIGH_FPS, false, video},
    };

    Bytes units = {0, 0, 0, 1, 0x41, 9, 0, 0, 0, 1, 0x41, 8, 7};
    int32_t lengths[] = {6, 7};
    m_codec.groups = {{1, 1, 0, CODEC_FRAME_P, 1, 4, 2, lengths, units.data()}};
    m_codec.statistics.average_encode_ms = 3.9f;
    m_codec.statistics.peak_encode_ms = 12.5f;
    m_codec.statistics.average_frame_qp = 31;
    m_codec.statistics.encode_start_ms = 41;
    m_codec.statistics.encode_end_ms = 42;
    m_codec.statistics.word116 = 43;
    m_codec.statistics.word120 = 44;
    m_codec.statistics.coded_pictures = 45;
    m_codec.statistics.skipped_pictures = 46;
    m_codec.layer_statistics = {0, {}, 50, 61, 62, 63, 64, 65, 66, 67, {}};
    const auto sample = MakeSample(*m_allocator, MakePicture(640, 360, 0), 100);
    const KivRect regions[] = {{100, 50, 320, 180}, {0, 0, 64, 36}};
    sample->SetRectListA(regions, 2, 7);
    sample->SetUserFlag(1);
    for (const Case& c : cases) {
        KivEncodeParam record = MakeRecord({{320, 180, 300000}, {640, 360, 900000}});
        record.is_split_part = record.is_top_stream = c.is_split_part;
        record.stream_count = 5;
        record.stream_index[1] = 3;
        const auto encoder = MakeEncoder(record, m_owner);
        SetSource(*encoder, c.source);
        const int32_t with_temporal_layers = 4;
        encoder->SetOption(ENCODER_CONFIG_AS_STRATEGY, &with_temporal_layers);
        encoder->EncodeFrame(sample.Get());
        const auto streams = std::exchange(m_owner.streams, {});
        ASSERT_EQ(streams.size(), 1u);
        EXPECT_EQ(Describe(streams.begin()->second.back().last, m_codec.groups[0]),
                  "source_type=" + std::to_string(c.source) + " " + c.expected + same);
        // The rest of a larger set says nothing of the top stream.
        EXPECT_EQ(m_owner.top_stream.width, c.is_split_part ? 640 : 0);

        // Regions keep this strategy from having an effect, and only a picture's first record tells of them.
        const KivVideoStrategy coarser{2, 30};
        encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &coarser);
        m_codec.groups.push_back(m_codec.groups[0]);
        encoder->EncodeFrame(sample.Get());
        m_codec.groups.pop_back();
        EXPECT_EQ(m_codec.param.overall_max_qp, 0);
        EXPECT_EQ(std::exchange(m_owner.streams, {}).begin()->second.back().last.roi_count, 0u);
        m_owner.top_stream = {};
    }
}

TEST_F(H264CodecCalls, DeliverNothingOfPicturesThatWereNotCoded) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
    Bytes unit = {0, 0, 0, 1, 0x41};
    int32_t length = 5;
    m_codec.groups = {{0, 0, 0, CODEC_FRAME_P, 1, 3, 1, &length, unit.data()}};
    const Picture picture = MakePicture(320, 180, 0);
    m_codec.frame_type = CODEC_FRAME_SKIPPED;
    EXPECT_EQ(Encode(*encoder, picture, 0), ZEL_S_OK);
    m_codec.frame_type = CODEC_FRAME_INVALID;
    EXPECT_EQ(Encode(*encoder, picture, 1), ZEL_E_FAIL);
    EXPECT_TRUE(m_owner.streams.empty());
}

TEST_F(H264CodecCalls, GiveParameterSetsOfTheScalableKindToEveryStream) {
    Bytes units = {0, 0, 0, 1, 0x67, 0, 0, 0, 1, 0x68, 0, 0, 0, 1, 0x06, 0, 0, 0, 1, 0x65};
    int32_t length = 5;
    for (uint8_t i = 0; i < 3; ++i)
        m_codec.groups.push_back({0, 0, 0, CODEC_FRAME_IDR, 0, 0, 1, &length, &units[i * 5]});
    for (uint8_t layer : {0, 1})
        m_codec.groups.push_back({0, layer, 0, CODEC_FRAME_IDR, 1, 0, 1, &length, &units[15]});
    const auto encoder =
        MakeEncoder(MakeRecord({{320, 180, 300000}, {480, 270, 600000}}, KIV_CODEC_H264_SCALABLE), m_owner);
    std::ostringstream told;
    m_owner.on_output = [&](const KivEncodedOutput& output) {
        told << output.stream_index << ":" << (output.bs_buf[4] & 0x1F)
             << (output.layer_tag == 63 ? "* " : " ");
    };
    Run(*encoder, 1);
    EXPECT_EQ(told.str(), "0:7* 1:7* 0:8* 1:8* 0:6* 1:6* 0:5 1:5 ");
}

TEST_F(H264CodecCalls, CountTheBytesOfKeyFramesAndOfTheStream) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}, {480, 270, 600000}}), m_owner);
    Bytes unit(2000);
    unit[3] = 1;
    unit[4] = 0x65;
    int32_t lengths[] = {1000, 2000};
    m_codec.groups = {{0, 0, 0, CODEC_FRAME_IDR, 0, 0, 1, lengths, unit.data()},
                      {0, 0, 0, CODEC_FRAME_IDR, 1, 0, 1, lengths + 1, unit.data()},
                      {0, 1, 0, CODEC_FRAME_IDR, 0, 0, 1, lengths, nullptr},
                      {0, 1, 0, CODEC_FRAME_IDR, 1, 0, 1, lengths + 1, unit.data()}};
    KivTesting::KeepLog(2);
    const Picture picture = MakePicture(480, 270, 0);
    for (const int time : {0, 61}) Encode(*encoder, picture, time);
    EXPECT_EQ(m_owner.idr_lengths, (std::map<uint32_t, uint32_t>{{0, 3000}, {1, 2000}}));
    // 10,000 bytes in 2033 ms.
    EXPECT_NE(KivTesting::TakeLog().find("bit_rate=39kbps"), std::string::npos);

    m_owner.idr_lengths.clear();
    m_codec.groups = {{0, 0, 0, CODEC_FRAME_P, 1, 3, 1, lengths, unit.data()}};
    Encode(*encoder, picture, 62);
    EXPECT_TRUE(m_owner.idr_lengths.empty());
}

TEST_F(H264CodecCalls, TellWhatDependsOnAPicture) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
    Bytes unit = {0, 0, 0, 1, 0x41};
    int32_t length = 5;
    std::vector<uint32_t> frame_idcs;
    for (int32_t sub_seq_id = -1; sub_seq_id <= 10; ++sub_seq_id) {
        m_codec.groups = {{0, 0, 0, CODEC_FRAME_P, 1, sub_seq_id, 1, &length, unit.data()}};
        Run(*encoder, 1, 320, 180);
        frame_idcs.push_back(m_owner.streams[0].back().last.frame_idc);
    }
    EXPECT_EQ(frame_idcs, (std::vector<uint32_t>{32, 0, 4, 8, 16, 17, 18, 19, 20, 32, 255, 32}));
}

// Every ten seconds the codec says how many pictures it can keep up with, and what it measured.
TEST_F(H264CodecCalls, TakeItsWishesAndMeasurements) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}, {480, 270, 600000}}), m_owner);
    const uint8_t on = 1, off = 0;
    const KivVideoStrategy adaptive_resolution{6, 1};
    encoder->SetOption(ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT, &on);
    encoder->SetOption(ENCODER_CONFIG_DISABLE_QSTAR, &on);  // which only suspends the strategy
    encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &adaptive_resolution);
    encoder->SetOption(ENCODER_CONFIG_DISABLE_QSTAR, &off);
    m_codec.suggestions[0] = {1, 21, 0, {5, 6}};
    m_codec.suggestions[1] = {1, 22, 0, {7, 8}};
    Bytes unit = {0, 0, 0, 1, 0x41};
    int32_t length = 5;
    m_codec.groups = {{0, 1, 0, CODEC_FRAME_P, 1, 3, 1, &length, unit.data()}};
    const Picture picture = MakePicture(480, 270, 0);
    for (const int time : {0, 300, 301}) Encode(*encoder, picture, time);
    EXPECT_EQ(m_codec.param.frame_rate, 30);
    KivEncoderStatistics statistics{};
    encoder->GetStatistics(&statistics);
    EXPECT_EQ(statistics.layers[0].measurements[1], 6);
    EXPECT_EQ(statistics.layers[1].measurements[0], 7);

    m_codec.suggestions[1].frame_rate = 10;
    for (const int time : {302, 303}) Encode(*encoder, picture, time);
    EXPECT_EQ(m_codec.param.frame_rate, 22);
    EXPECT_EQ(m_owner.streams[1].back().last.suggested_fps, 22u);
}

TEST_F(H264CodecCalls, FollowTheCamerasFrameRate) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
    const Picture picture = MakePicture(320, 180, 0);
    int time = 0;
    for (const int step : {3, 1, 2}) {  // of a camera at 10 Hz, at 30 and at 15
        for (int i = 0; i < 110; ++i) Encode(*encoder, picture, time += step);
        EXPECT_NEAR(m_codec.param.frame_rate, 30. / step, 1);
        EXPECT_NEAR(m_owner.capture_frame_rate, 30. / step, 1);
    }
}

TEST_F(H264CodecCalls, JoinThePauseFrame) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}, {480, 270, 600000}}), m_owner);
    Bytes units = {0, 0, 0, 1, 7, 0, 0, 0, 1, 8, 9};
    Bytes no_unit = {1, 2, 3};
    int32_t lengths[] = {5, 6, 0, 3};
    m_codec.groups = {{0, 0, 0, 1, 0, 0, 2, lengths, units.data()},
                      {0, 0, 0, 1, 0, 0, 1, lengths + 2, units.data()},
                      {0, 0, 0, 1, 0, 0, 1, lengths, nullptr},
                      {0, 0, 0, 1, 0, 0, 1, lengths + 3, no_unit.data()},
                      {0, 1, 0, 1, 1, 0, 1, lengths + 1, units.data() + 5}};
    const Bytes expected = {0, 0, 0, 1, 7, 0, 0, 0, 1, 8, 9, 0, 0, 0, 1, 8, 9};
    const Picture picture = MakePicture(480, 270, 0);
    const KivVideoFormat format{zel::ZelI420, 480, 270, 30, 0, 0, 0};
    for (const char* calls : {"open key-1 480x270 key-1 ", "param key-1 480x270 key-1 "}) {
        const uint8_t* bitstream = nullptr;
        uint32_t length = 0;
        EXPECT_EQ(encoder->GetPauseFrame(&format, picture.data.data(),
                                         static_cast<int32_t>(picture.data.size()), &bitstream, &length),
                  ZEL_S_OK);
        EXPECT_EQ(Bytes(bitstream, bitstream + length), expected);
        EXPECT_EQ(m_codec.TakeCalls(), calls);
    }
}

TEST_F(H264CodecCalls, BringItsLinesIntoTheLog) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
    const uint64_t identity = 9;
    encoder->SetOption(ENCODER_CONFIG_IDENTITY, &identity);
    KivTesting::KeepLog(2);
    Run(*encoder, 1);
    const std::string log = KivTesting::TakeLog();
    EXPECT_NE(log.find("\n2 brov opened,cid=9[A],this=0x"), std::string::npos);
    EXPECT_NE(log.find("\n2 brov for all\n"), std::string::npos);
    CKivVideoSEIEncoder().CreatEncodeSEI();
    EXPECT_NE(KivTesting::TakeLog().find("\n2 brov opened\n"), std::string::npos);
}

// Requests wait for the next picture that is coded, whichever codec that takes.
TEST_F(H264CodecCalls, AskForKeyFramesBeforeTheNextPicture) {
    KivEncodeParam record = MakeRecord({{320, 180, 300000}, {480, 270, 600000}, {1280, 720, 900000}});
    record.stream_index[1] = 4;
    const auto encoder = MakeEncoder(record, m_owner);
    const auto request = [&](std::initializer_list<int32_t> layers) {
        for (const int32_t layer : layers) EXPECT_EQ(encoder->EncodeKeyFrame(1, layer), ZEL_S_OK) << layer;
        EXPECT_EQ(m_codec.TakeCalls(), "");
        KivTesting::KeepLog(2);
    };
    // Regions that wait are forgotten when the encoder starts anew.
    const CodecROIRecord regions{};
    encoder->SetOption(ENCODER_CONFIG_SEI_META_INFO, &regions);
    encoder->Uninit();
    encoder->Init(&record, &m_owner);
    request({0});
    Run(*encoder, 1);
    EXPECT_EQ(m_codec.TakeCalls(), "open key0 640x360 ");
    request({5, 1, -1, 1});
    Run(*encoder, 2);
    EXPECT_EQ(m_codec.TakeCalls(), "key-1 key1 key5 640x360 640x360 ");
    const std::string log = KivTesting::TakeLog();
    for (const char* line : {"2 KIV CKivH264SvcEncoder::EncodeKeyFrame Succeed, lret=0, iDid=-1,cid=0 ",
                             "2 KIV CKivH264SvcEncoder::EncodeKeyFrame Succeed, lret=0, iDid=4,cid=0 ",
                             "0 KIV CKivH264SvcEncoder::EncodeKeyFrame returns error! lret=2, iDid=0,cid=0 "}) {
        EXPECT_NE(log.find(line), std::string::npos) << line;
    }
    for (const int32_t layer : {-2, 6}) EXPECT_EQ(encoder->EncodeKeyFrame(1, layer), ZEL_E_INVALIDARG);
    // The pictures are too small for the third stream: its receivers get the second one.
    request({2});
    Run(*encoder, 1);
    EXPECT_EQ(m_codec.TakeCalls(), "key1 640x360 ");

    // Reports wait too, but not for another codec.
    const uint8_t message[16] = {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 12, 0, 0, 0, 16};
    encoder->OnLTRMarkFeedback(message);
    request({1});
    SetSource(*encoder, KIV_SOURCE_SHARE);
    Run(*encoder, 1);
    EXPECT_EQ(m_codec.TakeCalls(), "close open key1 640x360 ");
    encoder->OnLTRRecoveryRequest(message);
    encoder->OnLTRMarkFeedback(message);
    encoder->NotifyDataDropped(16, 9, 900, 0);
    EXPECT_EQ(m_codec.TakeCalls(), "");
    Run(*encoder, 1);
    EXPECT_EQ(m_codec.TakeCalls(), "recovery(1 16) marking(1 12) dropped(0 16 900) 640x360 ");
}

}  // namespace
}  // namespace kivtest
