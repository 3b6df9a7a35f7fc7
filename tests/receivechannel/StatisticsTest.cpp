#include <gtest/gtest.h>

#include "H264Units.h"
#include "KivListenStatistics.h"
#include "ReceiveHost.h"

namespace kivtest {
namespace {

// A picture every 60 ms, which the decode thread takes 15 ms later. The 13th is lost, so that those up to the
// key frame, the 21st, can't be decoded. The 31st waits for 600 ms.
class StatisticsTest : public testing::Test {
protected:
    StatisticsTest() {
        KivTesting::SetTime(m_start * 1000);
        const KivPtr<IKivEncoder> encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
        const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
        for (int i = 0; i < 40; ++i) {
            if (i == 20) encoder->EncodeKeyFrame(1, 0);
            encoder->EncodeFrame(MakeSample(*pool, MakePicture(320, 180, i), 100 + i * 33).Get());
        }
        EXPECT_EQ(m_owner.streams[0].size(), 40u);
        m_channel->SetNotifySink(&m_heard);
        m_channel->AppendVideoDeliverer(m_shown.Get());
    }
    const Bytes& Frame(size_t i) { return m_owner.streams[0].at(i).bytes; }
    void Feed(size_t i, Bytes metadata = {}, uint32_t csi = 2, uint32_t ssrc = 77) {
        Bytes& bytes = metadata;
        bytes.insert(bytes.end(), Frame(i).begin(), Frame(i).end());
        KivEncodedUnit unit{};
        unit.rtp_time_stamp = static_cast<uint32_t>(i * 60 * 90);
        unit.codec = KIV_RTP_H264;
        unit.data = bytes.data() + 4;
        unit.length = static_cast<uint32_t>(bytes.size() - 4);
        unit.ssrc = ssrc;
        unit.csi = &csi;
        unit.end_of_frame = 1;
        unit.temporal_id = i % 5;
        unit.loss_reason = m_loss_reason;
        if (i == 20) unit.capture_tick = m_start + 1000, unit.ntp_delta = 5;
        if (i == 21) unit.capture_tick = m_start + 1160, unit.ntp_delta = 40;
        const auto number = static_cast<uint16_t>(i);
        EXPECT_EQ(m_channel->OnRecvMediaData(&unit, &number), ZEL_S_OK);
    }
    void Play() {
        const uint32_t off = 0, on = 1, wait = 600;
        m_channel->SetParams(KIV_ERROR_CONCEALMENT, &off, nullptr, 0);
        ASSERT_EQ(m_channel->Start(), ZEL_S_OK);
        m_channel->SetOption(ListenChannelOption_ConcealmentMetricStatus, &on);
        for (size_t i = 0; i < 30; ++i) {
            if (i != 12) Feed(i);
            KivTesting::AdvanceTime(60'000);
        }
        m_channel->SetOption(ListenChannelOption_MinBufferTime, &wait);
        Feed(30);
        KivTesting::AdvanceTime(660'000);
        m_channel->SetOption(ListenChannelOption_MinBufferTime, &off);
    }
    std::string Query(uint32_t kind) {
        char text[4096];
        const KivResult result = m_channel->QueryMetrics(kind, text, sizeof(text));
        return result == ZEL_S_OK ? text : std::to_string(result);
    }
    KivListenStatistics GetStatistics(uint32_t mode) {
        KivListenStatistics statistics;
        std::memset(&statistics, 0xEE, sizeof(statistics));
        EXPECT_EQ(m_channel->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &statistics, sizeof(statistics)),
                  ZEL_S_OK);
        EXPECT_EQ(mode, 1u);
        return statistics;
    }

    KivTestScope m_scope;
    uint64_t m_start = 33'000;  // ms
    uint32_t m_loss_reason = 1;
    EncoderOwner m_owner;
    ListenRecorder m_heard;
    KivPtr<PictureRecorder> m_shown{new PictureRecorder};
    KivPtr<CKivVideoListenChannel> m_channel = MakeListenChannel();
};

void ExpectSame(const KivListenStatistics& found, const KivListenStatistics& expected) {
    const auto* left = reinterpret_cast<const uint32_t*>(&found);
    const auto* right = reinterpret_cast<const uint32_t*>(&expected);
    for (size_t i = 0; i < sizeof(found) / 4; ++i) {
        EXPECT_EQ(left[i], right[i]) << "at 0x" << std::hex << i * 4 << std::dec << ": "
                                     << std::bit_cast<float>(left[i]) << " for "
                                     << std::bit_cast<float>(right[i]);
    }
}

TEST_F(StatisticsTest, OfAScriptedSession) {
    const auto bytes = [&](size_t first, size_t end) {
        size_t sum = 0;
        for (size_t i = first; i < end; ++i) sum += i == 12 ? 0 : Frame(i).size() - 4;
        return static_cast<float>(sum);
    };
    for (const uint32_t run : {1u, 2u}) {
        SCOPED_TRACE(run);
        Play();
        KivListenStatistics expected{};
        expected.width = expected.decoded_width = 320;
        expected.height = expected.decoded_height = 180;
        expected.decoded_area = 320 * 180;
        // Rates are those between 1050 and 2100 ms.
        expected.decoded_fps = 10 * 1000 / 1050.f;
        expected.bit_rate = bytes(18, 31) * 8000 / 1050;
        expected.average_bit_rate = bytes(0, 31) * 8000 / 2100;
        expected.key_frame_requests = expected.delta_key_frame_requests = 1;
        expected.key_frames = 2 * run;
        expected.shown_frames = expected.delta_shown_frames = 23;
        expected.out_of_sync_ms = 450;
        expected.in_sync_ms = 1950;
        for (const auto& [id, units] : {std::pair{0, 7}, {1, 6}, {2, 5}, {3, 6}}) {
            expected.temporal_units[id] = units * run;
        }
        expected.codec = 100;
        expected.decoder_qp = run == 1 ? 0 : -1;  // not asked for yet
        expected.missing_frames = 7;
        expected.end_to_end = {(210 + 75) / 2, 210, 75};
        expected.end_to_end_key_frame = {210, 210, 210};
        expected.receive_to_decode = {(22 * 15 + 600) / 23, 600, 15};
        expected.largest_frame = static_cast<uint32_t>(Frame(20).size());
        expected.largest_frame_is_key = 1;
        expected.source_kind = 1;
        expected.color = {0, 0, 0, 2, 2, 2};
        ExpectSame(GetStatistics(1), expected);

        expected.delta_key_frame_requests = expected.delta_shown_frames = 0;
        ExpectSame(GetStatistics(1), expected);
        expected.end_to_end = expected.end_to_end_key_frame = expected.receive_to_decode = {};
        expected.largest_frame = expected.largest_frame_is_key = 0;
        ExpectSame(GetStatistics(0), expected);

        const std::string reasons = run == 1 ? R"("FirstFrame":1,"Other":0)" : R"("FirstFrame":0,"Other":1)";
        const std::string end = std::to_string(m_start + 2400);
        EXPECT_EQ(
            Query(0),
            R"({"IDRReasonRx":{)" + reasons +
                R"(,"Recover":1},)"
                R"("NonIDRReasonRx":{"FirstFrame":0,"Other":0,"Recover":0},"maxVideoConcealmentTime":420,)"
                R"("nKeyFramesRx":2,"videoConcealArray":[0,0,0,420,0,0,0,0],)"
                R"("videoConcealInternalDropArray":[0,0,0,0,0,0,0,0],"videoConcealInternalDropRatio":0.000000,)"
                R"("videoConcealPackageLossArray":[0,0,0,420,0,0,0,0],"videoConcealPackageLossRatio":0.170732,)"
                R"("videoConcealReason":[0,0,1,0,0,0],"videoConcealmentRatio":0.170732,)"
                R"("videoConcealmentTime":420,"videoDecodeInfoArray":[15,1200,0,0,645,0,0,0],)"
                R"("videoMaxConceal":{"videoMaxConcealDuration":645,"videoMaxConcealEndTick":")" +
                end +
                R"(","videoMaxConcealSSRC":77},"videoPlayDevArray":[22,0,0,0,1],"videoTotalDecodeTime":2460})");
        EXPECT_EQ(Query(1),
                  R"({"500ms_ratio":0.043478,"duration_bucket":{"less_100ms":22,"less_1s":1,"less_2s":0,)"
                  R"("less_3s":0,"less_4s":0,"less_500ms":0,"less_5s":0,"more_5s":0},"max_duration":600})");
        // Told once for each channel.
        EXPECT_EQ(Query(2), run == 1 ? R"({"firstFIsIDR":1,"rxIDRNumFistRender":1})"
                                     : R"({"firstFIsIDR":4294967295,"rxIDRNumFistRender":0})");

        // Each report begins anew.
        EXPECT_EQ(Query(1), std::to_string(ZEL_E_FAIL));
        EXPECT_NE(Query(0).find(R"("videoDecodeInfoArray":[0,0,0,0,0,0,0,0])"), std::string::npos);
        m_channel->Stop();
        m_start += 2460;
    }
}

// The host sets up the buffer before there is one. Nine frames at once are more than it bears, and the newest
// can't be decoded without the others.
TEST_F(StatisticsTest, OfFramesThatTheBufferDropped) {
    const uint32_t off = 0, on = 1, frames = 12, wait = 1100;
    m_channel->SetOption(ListenChannelOption_RecvBufferSize, &frames);
    m_channel->SetOption(ListenChannelOption_MinBufferTime, &wait);
    m_channel->SetParams(KIV_ERROR_CONCEALMENT, &off, nullptr, 0);
    ASSERT_EQ(m_channel->Start(), ZEL_S_OK);
    m_channel->SetOption(ListenChannelOption_ConcealmentMetricStatus, &on);
    Feed(0);
    KivTesting::AdvanceTime(1'090'000);
    EXPECT_EQ(m_shown->Count(), 0u);
    KivTesting::AdvanceTime(30'000);
    EXPECT_EQ(m_shown->Count(), 1u);
    m_loss_reason = 0;
    for (size_t i = 1; i < 10; ++i) Feed(i);
    KivTesting::AdvanceTime(1'200'000);
    const std::string report = Query(0);
    for (const char* part :
         {R"("videoConcealReason":[1,0,0,0,0,0])", R"("videoConcealPackageLossArray":[0,0,0,0,0,0,0,0])",
          R"("videoConcealInternalDropArray":[0,0,100,0,0,0,0,0])"}) {
        EXPECT_NE(report.find(part), std::string::npos) << part << report;
    }
}

// A frame is lost twice, once while the share shows text and once in a film, by another source. The second
// standstill outlasts a report, and ends with the channel.
TEST_F(StatisticsTest, OfAShareOfTwoKindsAndSources) {
    constexpr uint32_t kVid = 9, kGroup = 2;
    const uint32_t on = 1, off = 0;
    KivTesting::SetFeatureToggle(zelStore::MediaStateShareDrop, ConfigData(1));
    m_channel->SetVid(kVid);
    m_channel->SetParams(KIV_IS_APPLICATION_SHARING, &on, nullptr, 0);
    m_channel->SetParams(KIV_ERROR_CONCEALMENT, &off, nullptr, 0);
    ASSERT_EQ(m_channel->Start(), ZEL_S_OK);
    EXPECT_EQ(Query(0), R"({"IDRReasonRx":{"FirstFrame":0,"Other":0,"Recover":0},)"
                        R"("NonIDRReasonRx":{"FirstFrame":0,"Other":0,"Recover":0},"nKeyFramesRx":0})");
    m_channel->SetOption(ListenChannelOption_ConcealmentMetricStatus, &on);
    for (const size_t i : {0, 1, 2, 3, 5, 6, 7, 20, 21, 22, 23, 25, 26}) {
        i < 20 ? Feed(i) : Feed(i, i == 22 ? kFilmContent : Bytes(), 8, 78);
        KivTesting::AdvanceTime(60'000);
    }
    const auto read_freeze = [&] {
        KivMediaState state{};
        EXPECT_TRUE(
            KivTesting::GetConfig("Metrics_media_state_share_9", kGroup).CopyBufferTo(&state, sizeof(state)));
        return std::pair(state.longest_ms, state.freezing);
    };
    EXPECT_EQ(read_freeze(), std::pair(180u, uint8_t{1}));
    char part[20];  // takes nothing away from the next report
    EXPECT_EQ(m_channel->QueryMetrics(0, part, sizeof(part)), ZEL_S_OK);
    EXPECT_EQ(std::strlen(part), sizeof(part) - 1);
    const auto expect = [](const std::string& report, std::initializer_list<const char*> parts) {
        for (const char* part : parts) EXPECT_NE(report.find(part), std::string::npos) << part << report;
    };
    expect(
        Query(0),
        {
            R"("FirstFrame":2,"Other":0,"Recover":0)",
            R"("videoPlayDevArray":[8,0,0,0,0])",
            R"("videoTotalDecodeTime":780,"videoTotalDecodeTimeShareHigh":285,"videoTotalDecodeTimeShareNormal":495)",
            R"("videoConcealmentTime":285,"videoConcealmentTimeShareHigh":105,"videoConcealmentTimeShareNormal":180)",
            R"("videoConcealmentRatio":0.365385,"videoConcealmentRatioShareHigh":0.368421,)"
            R"("videoConcealmentRatioShareNormal":0.363636)",
            R"("videoConcealPackageLossRatioShareHigh":0.368421,"videoConcealPackageLossRatioShareNormal":0.363636)",
            R"("videoConcealInternalDropRatioShareHigh":0.000000,"videoConcealInternalDropRatioShareNormal":0.000000)",
            R"("videoDecodeInfoArray":[15,360,0,0,0,0,0,0],"videoDecodeInfoArrayShareHigh":[0,120,0,0,0,0,0,0],)"
            R"("videoDecodeInfoArrayShareNormal":[15,240,0,0,0,0,0,0])",
            R"("videoConcealArray":[0,0,285,0,0,0,0,0],"videoConcealArrayShareHigh":[0,0,105,0,0,0,0,0],)"
            R"("videoConcealArrayShareNormal":[0,0,180,0,0,0,0,0])",
            R"("videoConcealReason":[0,0,2,0,0,0],"videoConcealReasonShareHigh":[0,0,1,0,0,0],)"
            R"("videoConcealReasonShareNormal":[0,0,1,0,0,0])",
            R"("maxVideoConcealmentTime":180)",
            R"("videoMaxConcealDuration":240,"videoMaxConcealEndTick":"33495","videoMaxConcealSSRC":78)",
        });
    KivTesting::AdvanceTime(60'000);
    EXPECT_EQ(GetStatistics(0).source_kind, 2u);
    m_channel->Stop();
    expect(Query(0), {R"("maxVideoConcealmentTime":165)", R"("videoConcealmentTime":60)",
                      R"("videoTotalDecodeTime":60)"});

    // The time in which the channel stood is no freeze.
    KivTesting::AdvanceTime(60'000'000);
    m_channel->Start();
    Feed(20);
    KivTesting::AdvanceTime(60'000);
    EXPECT_EQ(read_freeze(), std::pair(165u, uint8_t{0}));
    EXPECT_EQ(read_freeze(), std::pair(0u, uint8_t{0}));
}

// The steps at which the reports tell paces apart, and why the first frame of each standstill is missing.
TEST(ReceiveMetrics, TellPacesAndReasonsApart) {
    const KivTestScope scope;
    KivTesting::SetTime(1'000'000);
    const KivListenSettings settings(1);
    CReceiveMetrics metrics(settings);
    metrics.Start();
    metrics.SetConcealmentMetricStatus(1);
    KivFrameInfo frame;
    for (const uint32_t late : {0, 10, 11, 30, 31, 50, 51, 100, 101}) {
        KivTesting::AdvanceTime((200 + late) * 1000);
        frame.time_stamp += 200;
        metrics.OnFrameDecoded(frame, {true, true, false, 0, false});
    }
    for (const auto& [reason, dropped] : {std::pair{0, true},
                                          {0, false},
                                          {1, false},
                                          {1, false},
                                          {2, false},
                                          {2, false},
                                          {2, false},
                                          {3, true},
                                          {4, false}}) {
        frame.loss_reason = static_cast<uint32_t>(reason);
        metrics.OnFrameDecoded(frame, {false, false, dropped, 0, false});
        metrics.OnFrameDecoded(frame, {true, true, false, 0, true});
    }
    metrics.OnPictureHidden();
    char report[4096];
    ASSERT_EQ(metrics.Query(0, report, sizeof(report)), ZEL_S_OK);
    for (const char* part : {R"("videoPlayDevArray":[2,2,2,2,1])", R"("videoConcealReason":[1,1,2,3,1,1])"}) {
        EXPECT_TRUE(std::strstr(report, part)) << part << report;
    }
}

// The first one takes longer than those behind it, and now and then the machine sleeps.
TEST(ReceiveMetrics, TellHowLongEnlargingTakes) {
    const KivTestScope scope;
    const KivListenSettings settings(1);
    CReceiveMetrics metrics(settings);
    const auto get_average = [&] {
        KivListenStatistics statistics{};
        metrics.Fill(statistics, false);
        return statistics.super_resolution_ms;
    };
    metrics.OnEnlarged(40);
    EXPECT_EQ(get_average(), 40u);
    for (int i = 0; i < 99; ++i) metrics.OnEnlarged(3);
    metrics.OnEnlarged(3'600'000);
    EXPECT_EQ(get_average(), 3u);
}

}  // namespace
}  // namespace kivtest
