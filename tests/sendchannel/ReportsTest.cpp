#include <gtest/gtest.h>

#include "KoTime.h"
#include "SendHost.h"
#include "StoreReports.h"

namespace kivtest {
namespace {

// One of several calls at the same time. Checks each rate against what the RTP stack got meanwhile.
class RatedCall final : public SendCall, private NotifyRecorder {
public:
    RatedCall(uint32_t id, Viewer viewer) : SendCall(KIV_SOURCE_VIDEO, id), m_id(id), m_viewer(viewer) {
        uint64_t identity = uint64_t{1} << 32 | id;
        channel->SetParams(KIV_ZEL_IDENTITY, nullptr, &identity, sizeof(identity));
        channel->SetNotifySink(this);
        SetViewers(*channel, {viewer});
        channel->StartSend();
    }
    ~RatedCall() { channel.Reset(); }
    void Step(uint64_t now) {
        if (now % (1000 / m_viewer.frame_rate) != 0) return;
        Deliver(MakePicture(static_cast<int>(m_viewer.width), static_cast<int>(m_viewer.height), m_pictures++),
                now);
    }
    std::vector<double> GetStatistics(const char* report) const { return KivReadStatistics(1, m_id, report); }
    uint64_t GetBytes() const { return rtp.bytes + 4 * rtp.units; }  // the encoder counts start codes
    // How often it was told of what begins like this.
    int Heard(const std::string& notice) { return Count(notice); }
    void Restart() {
        channel->StopSend();
        Take();
        m_told = KivNowMs() + 30;
        m_bytes = GetBytes();
        m_sent = rtp.received[m_viewer.vid].size();
        channel->StartSend();
    }

    uint32_t average = 0;
    uint32_t largest_key_frame = 0;

private:
    KivResult OnSourceParameterChanged(uint32_t source_id, uint32_t kind, uint64_t value) override {
        EXPECT_EQ(source_id, m_id);
        if (kind == KIV_SOURCE_CHANNEL_FRAME_RATE) {
            EXPECT_EQ(value, m_frame_rate);
        }
        return NotifyRecorder::OnSourceParameterChanged(source_id, kind, value);
    }
    KivResult OnKeyFrameStatistics(uint32_t requests, uint32_t sent, uint32_t last_length) override {
        largest_key_frame = std::max(largest_key_frame, last_length);
        return NotifyRecorder::OnKeyFrameStatistics(requests, sent, last_length);
    }
    KivResult OnBitRates(uint32_t last_second, uint32_t since_begin) override {
        const uint64_t now = KivNowMs();
        const uint64_t bytes = GetBytes();
        const double rate = 8000. * static_cast<double>(bytes - m_bytes) / static_cast<double>(now - m_told);
        EXPECT_NEAR(last_second, rate, rate / 100) << now;
        const uint64_t pictures = rtp.received[m_viewer.vid].size();
        m_frame_rate = (pictures - std::exchange(m_sent, pictures)) * 1000 / (now - m_told);
        m_told = now;
        m_bytes = bytes;
        average = since_begin;
        return NotifyRecorder::OnBitRates(last_second, since_begin);
    }

    const uint32_t m_id;
    const Viewer m_viewer;
    int m_pictures = 0;
    uint64_t m_told = KivNowMs() + 30;  // the timer's first tick
    uint64_t m_bytes = 0;
    uint64_t m_sent = 0;  // pictures
    uint64_t m_frame_rate = 0;
};

// The store's records of each call's first stream.
struct StreamReports {
    StreamReports() {
        KivOnStreams([this](uint32_t id, const VideoStreamStat* streams) { of_call[id] = *streams; });
    }
    ~StreamReports() { KivOnStreams({}); }
    std::map<uint32_t, VideoStreamStat> of_call;
};

TEST(ReportsTest, TwoCallsOfTwoMinutesAreReportedRightAndApart) {
    const KivTestScope scope;
    StreamReports streams;
    uint64_t now = 1000;  // ms
    KivTesting::SetTime(now * 1000);
    RatedCall fast(1000, {7, 320, 180, 400000, 10});
    RatedCall slow(2000, {8, 160, 90, 100000, 5});
    const auto run = [&](uint64_t duration, bool pictures) {
        for (const uint64_t end = now + duration; now < end; now += 50) {
            if (pictures) fast.Step(now), slow.Step(now);
            KivTesting::AdvanceTime(50000);
        }
    };
    run(600, false);
    run(62000, true);
    for (RatedCall* call : {&fast, &slow}) call->channel->ForceKeyFrame(true, kAllResolutions, 0, 0);
    run(62500, true);

    const auto check = [&](RatedCall& call, double frame_rate, const char* resolution) {
        const std::string rate = std::to_string(static_cast<int>(frame_rate));
        EXPECT_EQ(call.Heard("minute"), 2);
        EXPECT_EQ(call.Heard("rate"), 122);  // every 34th tick
        EXPECT_EQ(call.Heard("source 2"), 122);
        EXPECT_EQ(call.Heard("keys"), 123);
        for (const std::string& once : std::vector<std::string>{"source 0 0", resolution, "source 3 " + rate,
                                                                "source 6 " + rate, "param 1"}) {
            EXPECT_EQ(call.Heard(once), 1) << once;
            EXPECT_EQ(call.Heard(once.substr(0, once.rfind(' ') + 1)), 1) << once;
        }
        const std::vector<double> rates = call.GetStatistics("SetRates");
        ASSERT_EQ(rates.size(), 7u);
        EXPECT_NEAR(rates[0], frame_rate, 1);
        EXPECT_NEAR(rates[1], frame_rate, 1);
        EXPECT_GT(rates[5], 0);
        EXPECT_EQ(rates[5], call.largest_key_frame);
        // A stream's seconds begin with its first picture.
        const VideoStreamStat& stream = streams.of_call.at(call.channel->GetSourceId());
        EXPECT_NEAR(stream.frames, 124 * frame_rate, frame_rate);
        EXPECT_EQ(stream.key_frames, 2u);
        EXPECT_NEAR(stream.frame_rate, frame_rate, 0.5);
        EXPECT_NEAR(stream.average_bit_rate, call.average, call.average / 20.);
        EXPECT_NEAR(stream.bit_rate, call.average, call.average / 5.);
        EXPECT_NEAR(stream.from_average, 1. * stream.bit_rate / stream.average_bit_rate - 1, 0.001);
        KivEncodeParam param{};
        call.channel->GetParams(KIV_VIDEO_ENCODE_PARAM, nullptr, &param, sizeof(param));
        EXPECT_NEAR(stream.from_target, 1. * stream.bit_rate / param.max_target_bitrate[0] - 1, 0.001);
        EXPECT_GT(stream.temporal_qp[0], 0);
        EXPECT_EQ(stream.temporal_qp[3], -1);  // no such layer
        EXPECT_EQ(call.GetStatistics("SetBitrate").at(1), call.average);
        EXPECT_NEAR(call.average, 8. * call.GetBytes() / 124.5, call.average / 100.);
    };
    check(fast, 10, "source 1 11796800");  // 180 << 16 | 320
    check(slow, 5, "source 1 5898400");

    // What may have changed is told again, counts begin anew, and a picture of two streams is one.
    SetViewers(*fast.channel, {{7, 320, 180, 400000, 10}, {9, 160, 90, 100000, 10}});
    run(150, false);
    fast.Restart();
    run(100, false);
    run(3000, true);
    EXPECT_EQ(fast.Heard("keys 0 2"), 3);
    for (const char* again : {"source 1", "source 3", "source 6"}) EXPECT_EQ(fast.Heard(again), 1) << again;
    for (const char* known : {"source 0", "limit", "param"}) EXPECT_EQ(fast.Heard(known), 0) << known;
}

TEST(ReportsTest, TheLongestFullBufferOfAMinuteIsTold) {
    const KivTestScope scope;
    KivTesting::SetTime(1000000);
    SendCall call(KIV_SOURCE_SHARE);
    uint64_t identity = uint64_t{2} << 32 | 1000;
    call.channel->SetParams(KIV_ZEL_IDENTITY, nullptr, &identity, sizeof(identity));
    const auto pass = [](uint32_t seconds) { KivTesting::AdvanceTime(seconds * 1000000); };
    const auto fill = [&](uint32_t seconds) {
        call.channel->UpdateSendingBufferStatus(900, 2, 1000, 0);
        pass(seconds);
        call.channel->UpdateSendingBufferStatus(0, 1, 1000, 0);
        pass(2);
        return KivReadStatistics(2, 1000, "SetRates").at(4);
    };
    call.channel->StartSend();
    pass(1);
    EXPECT_EQ(fill(3), 3000);
    EXPECT_EQ(fill(2), 3000);
    pass(60);
    EXPECT_EQ(fill(2), 2000);
    call.channel->UpdateSendingBufferStatus(900, 2, 1000, 0);
    call.channel->StopSend();  // with a full buffer, which the next share doesn't have
    call.channel->StartSend();
    EXPECT_EQ(fill(1), 1000);
}

TEST(ReportsTest, AHostThatComesLateHearsWhatWaits) {
    const KivTestScope scope;
    KivTesting::SetTime(1000000);
    NotifyRecorder notices;
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    uint32_t status = 5;
    channel->SetParams(KIV_NEW_SHARE_DPC_STATUS_INFO, nullptr, &status, sizeof(status));
    const KivCameraCapability formats[]{{zel::ZelI420, 640, 360, 5, 30}, {zel::ZelI420, 1280, 720, 5, 30}};
    channel->SetCaptureCameraCapability(2, formats);
    SetUplink(*channel, 4000000);
    SetViewers(*channel, {{7, 1280, 720, 2500000}});
    channel->StartSend();
    KivTesting::AdvanceTime(300000);
    channel->SetNotifySink(&notices);
    KivTesting::AdvanceTime(30000);
    for (const char* notice : {"dpc 5 1000", "capture 1280x720", "param 1", "limit 3600 3600 0",
                               "bandwidth 5000 328124 328124", "streams 1"}) {
        EXPECT_EQ(notices.Count(notice), 1) << notice;
    }
    SetViewers(*channel, {{7, 1280, 720, 2500000}, {8, 320, 180, 300000}});
    KivTesting::AdvanceTime(30000);
    EXPECT_EQ(notices.Count("param 2"), 1);
}

// What a host paces each stream by.
class Pacer final : public NotifyRecorder {
public:
    KivResult NotifyStreamBandwidthChanged(uint32_t count, const KivStreamBandwidth* described) override {
        streams.assign(described, described + count);
        vids.clear();
        for (const KivStreamBandwidth& stream : streams)
            vids.emplace_back(stream.vids, stream.vids + stream.vid_count);
        return ZEL_S_OK;
    }

    std::vector<KivStreamBandwidth> streams;
    std::vector<Bytes> vids;
};

TEST(ReportsTest, StreamsAreDescribedAsTheyWillBeCoded) {
    const KivTestScope scope;
    KivTesting::SetTime(1000000);
    Pacer pacer;
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    channel->SetNotifySink(&pacer);
    SetUplink(*channel, 8000000);
    ASSERT_EQ(SetViewers(*channel, {{7, 320, 180, 300000}, {8, 1280, 720, 2500000}, {9, 1280, 720, 2500000}}),
              ZEL_S_OK);
    KivEncodeParam param{};
    ASSERT_EQ(channel->GetParams(KIV_VIDEO_ENCODE_PARAM, nullptr, &param, sizeof(param)), ZEL_S_OK);
    ASSERT_EQ(param.mode_num, 2);
    ASSERT_EQ(pacer.streams.size(), 2u);
    EXPECT_EQ(pacer.vids, (std::vector<Bytes>{{7}, {8, 9}}));
    EXPECT_EQ(pacer.notes, std::vector<std::string>{"bandwidth 5000 354374 367499"});
    for (uint32_t i = 0; i < 2; ++i) {
        const KivStreamBandwidth& stream = pacer.streams[i];
        EXPECT_EQ(stream.stream_index, i);
        EXPECT_EQ(stream.byte_rate, param.bandwidth_to_smoothsend[i] / 8);
        EXPECT_EQ(stream.resolution_idx, param.resolution_idx[i]);
        EXPECT_EQ(stream.max_mbps, static_cast<uint32_t>(80 * 45 * param.encode_frame_rate[1]));
        EXPECT_EQ(stream.codec, KIV_RTP_H264);
    }
}

}  // namespace
}  // namespace kivtest
