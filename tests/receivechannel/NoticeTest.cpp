#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "FedStream.h"
#include "H264Units.h"
#include "KivListenStatistics.h"

namespace kivtest {
namespace {

// Keeps what requests for key frames say.
class RequestRecorder final : public ListenRecorder {
public:
    KivResult OnRequestKeyFrame(uint32_t time_stamp, uint32_t ssrc, uint8_t ssrc_changed,
                                uint8_t* request) override {
        requests.push_back({ssrc, ssrc_changed});
        return ListenRecorder::OnRequestKeyFrame(time_stamp, ssrc, ssrc_changed, request);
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
    void Feed(const Bytes& units, uint32_t ssrc = 1, bool whole = true) {
        ++m_number;
        KivEncodedUnit unit{};
        unit.rtp_time_stamp = m_number * 3000u;
        unit.codec = KIV_RTP_H264;
        unit.data = units.data() + 4;
        unit.length = static_cast<uint32_t>(units.size() - 4);
        unit.ssrc = ssrc;
        unit.end_of_frame = whole;
        unit.has_rotation = 1;
        unit.rotation = m_quarter_turns;
        EXPECT_EQ(m_channel->OnRecvMediaData(&unit, &m_number), ZEL_S_OK);
    }

    void FeedKeyFrame() {
        Bytes picture = kSpsWithColours;
        picture.insert(picture.end(), kPicture.begin(), kPicture.end());
        Feed(picture);
    }

    KivTestScope m_scope;
    RequestRecorder m_heard;
    KivPtr<CKivVideoListenChannel> m_channel;
    uint16_t m_number = 0;
    uint8_t m_quarter_turns = 0;
};

// The host draws the camera picture over the share until it hears that it is gone.
TEST_F(NoticeTest, TheEndOfAnOverlayOutlivesARestart) {
    Bytes picture{0, 0, 0, 1, 9, 0x10};  // a delimiter
    picture.insert(picture.end(), kPositionUnit.begin(), kPositionUnit.end());
    picture.insert(picture.end(), kSpsWithColours.begin(), kSpsWithColours.end());
    picture.insert(picture.end(), kPicture.begin(), kPicture.end());
    Feed(picture);
    KivTesting::AdvanceTime(600000);
    ASSERT_EQ(m_heard.Count("position 1920 100"), 1);
    m_channel->Stop();
    m_channel->Start();
    KivTesting::AdvanceTime(1000000);
    EXPECT_EQ(m_heard.Count("position -1 0"), 1);
    // So does that of a sender that falls silent for five seconds.
    Feed(picture);
    KivTesting::AdvanceTime(5000000);
    EXPECT_EQ(m_heard.Count("position -1 0"), 1);
    KivTesting::AdvanceTime(500000);
    EXPECT_EQ(m_heard.Count("position -1 0"), 2);
    KivTesting::AdvanceTime(3000000);
    EXPECT_EQ(m_heard.Count("position -1 0"), 2);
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

// The decoder finds a loss, and shows the picture all the same. Meanwhile the host asks. Senders ignore
// requests that are older than their last key frame.
TEST_F(NoticeTest, ARequestNamesTheNewestPicture) {
    const FedStream stream(160, 90, 9);
    std::vector<uint32_t> asked;
    m_heard.on_key_frame = [&](uint32_t time_stamp) { asked.push_back(time_stamp / 90); };
    const KivPtr<PictureRecorder> slow(new PictureRecorder);
    slow->on_picture = [](IKivVideoSample*) { KivTesting::AdvanceTime(60000); };
    m_channel->AppendVideoDeliverer(slow.Get());
    for (const uint16_t number : {0, 1, 2, 3, 5, 6, 7, 8})
        stream.Feed(*m_channel, number, 100 + number * 33, number);
    EXPECT_EQ(asked, std::vector<uint32_t>{100 + 8 * 33});
}

// Its first unit is here, and others are on their way.
TEST_F(NoticeTest, AKeyFrameThatArrivesIsNotAskedFor) {
    for (int i = 0; i < 2; ++i) Feed({0, 0, 0, 1, 0x41, 0x9A, 0x02});
    Feed({0, 0, 0, 1, 0x65, 0x88, 0x84}, 1, false);
    KivTesting::AdvanceTime(1000000);
    EXPECT_EQ(m_heard.Count("key"), 0);
}

// It has arrived by the time at which a loss before it is found. A request that names a picture behind it would
// bring another one.
TEST_F(NoticeTest, AKeyFrameThatWasDecodedIsNotAskedFor) {
    const FedStream stream(160, 90, 9);
    m_channel = MakeListenChannel(1);
    m_channel->SetNotifySink(&m_heard);
    m_channel->Start();
    for (const uint16_t number : {0, 1, 2, 3, 5, 6, 8, 9, 10})  // the ninth is the first one again
        stream.Feed(*m_channel, number, 100 + number * 33, number);
    KivTesting::AdvanceTime(1000000);
    EXPECT_EQ(m_heard.Count("key"), 0);
}

// Some stacks hand over whole pictures, which begin with what isn't one.
TEST_F(NoticeTest, KeyFramesAreKnownBehindMetadata) {
    const std::pair<Bytes, bool> kUnits[]{
        {{0x65, 0x88}, true},
        {{0x06, 5, 1, 0, 0x80, 0, 0, 1, 0x65, 0x88}, true},
        {{0x09, 0x10, 0, 0, 0, 1, 0x06, 5, 1, 0, 0x80, 0, 0, 0, 1, 0x67, 0x42}, true},
        {{0x06, 5, 1, 0, 0x80, 0, 0, 1, 0x74, 0x40}, true},
        {{0x06, 0x40, 1, 0, 0x80, 0, 0, 1, 0x74, 0x80}, false},
        {{0x06, 5, 1, 0, 0x80, 0, 0, 1, 0x41, 0x9A}, false},
        {{0x06, 5, 1, 0, 0x80}, false},
    };
    for (const auto& [unit, is_key_frame] : kUnits) {
        KivListenStatistics before, after;
        uint32_t mode = 0;
        m_channel->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &before, sizeof(before));
        Bytes units{0, 0, 0, 1};
        units.insert(units.end(), unit.begin(), unit.end());
        Feed(units);
        m_channel->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &after, sizeof(after));
        EXPECT_EQ(after.key_frames - before.key_frames, is_key_frame) << testing::PrintToString(unit);
    }
}

// Twice a second, or with each tick while the host wants it; and an end after three minutes.
TEST_F(NoticeTest, KeyFramesAreAskedForUntilOneComes) {
    const uint8_t on = 1;
    m_channel->SetOption(ListenChannelOption_RequestIDR, &on);
    KivTesting::AdvanceTime(2000000);
    EXPECT_EQ(m_heard.requests.size(), 4u);
    ASSERT_TRUE(m_heard.host_request);
    *m_heard.host_request = 1;
    KivTesting::AdvanceTime(1000000);
    EXPECT_EQ(m_heard.requests.size(), 24u);
    KivTesting::AdvanceTime(177050000);
    EXPECT_EQ(m_heard.Count("timeout"), 0);
    KivTesting::AdvanceTime(50000);
    EXPECT_EQ(m_heard.Count("timeout"), 1);
    FeedKeyFrame();
    KivTesting::AdvanceTime(181000000);
    EXPECT_EQ(m_heard.Count("timeout"), 1);
    // A key frame that can't be decoded has come all the same.
    Feed({0, 0, 0, 1, 0x41, 0x9A, 0x02});
    KivTesting::AdvanceTime(1000000);
    Feed({0, 0, 0, 1, 0x65, 0x88});
    KivTesting::AdvanceTime(181000000);
    EXPECT_EQ(m_heard.Count("timeout"), 1);
}

TEST_F(NoticeTest, ChannelsWithoutPicturesAreBlocked) {
    FeedKeyFrame();
    KivTesting::AdvanceTime(5000000);
    EXPECT_EQ(m_heard.Count("blocked 0"), 1);
    EXPECT_EQ(m_heard.Count("blocked 1"), 0);
    KivTesting::AdvanceTime(6000000);
    EXPECT_EQ(m_heard.Count("blocked 1"), 1);
    m_channel->SetParams(KIV_RESET_RENDER_BLOCK_STATUS, nullptr, nullptr, 0);
    KivTesting::AdvanceTime(50000);
    EXPECT_EQ(m_heard.Count("blocked 1"), 2);
    FeedKeyFrame();
    KivTesting::AdvanceTime(50000);
    EXPECT_EQ(m_heard.Count("blocked 0"), 2);
    // Only pictures that come after the request count, each once.
    m_channel->RequestRenderIndication(true);
    KivTesting::AdvanceTime(200000);
    EXPECT_EQ(m_heard.Count("indication"), 0);
    FeedKeyFrame();
    KivTesting::AdvanceTime(200000);
    EXPECT_EQ(m_heard.Count("indication"), 1);
    // Who takes the decoder away expects none.
    m_channel->DetachInterface(KIV_INTERFACE_DECODER);
    KivTesting::AdvanceTime(6000000);
    EXPECT_EQ(m_heard.Count("blocked 1"), 2);
}

TEST_F(NoticeTest, EachRunTellsItsSize) {
    for (int run = 1; run <= 2; ++run) {
        m_channel->Start();
        for (int i = 0; i < 3; ++i) {
            FeedKeyFrame();
            KivTesting::AdvanceTime(60000);
        }
        EXPECT_EQ(m_heard.Count("stream 4 " + std::to_string(32 << 16 | 32)), run);
        m_channel->Stop();
    }
}

// A half turn leaves the size as it is.
TEST_F(NoticeTest, QuarterTurnsChangeTheDisplayedSize) {
    const FedStream stream(320, 180, 6);
    const std::string upright = "stream 5 " + std::to_string(180 << 16 | 320);
    const std::string lying = "stream 5 " + std::to_string(320 << 16 | 180);
    const std::pair<uint8_t, std::vector<std::string>> kTurns[]{{0, {}},        {1, {lying}}, {3, {}},
                                                                {2, {upright}}, {0, {}},      {3, {lying}}};
    for (size_t i = 0; const auto& [quarter_turns, expected] : kTurns) {
        m_quarter_turns = quarter_turns;
        Feed(stream.pictures[i++].bytes);
        KivTesting::AdvanceTime(60000);
        std::vector<std::string> notes = m_heard.Take();
        std::erase_if(notes, [](const std::string& note) { return !note.starts_with("stream 5"); });
        EXPECT_EQ(notes, expected) << i;
    }
}

// Every three seconds, over fifteen at most.
TEST_F(NoticeTest, RatesAreToldWhenTheyChange) {
    const auto expect = [&](const std::vector<std::string>& expected, const char* fps) {
        EXPECT_GT(m_heard.Count(fps), 0);
        std::vector<std::string> notes = m_heard.Take();
        std::erase_if(notes, [](const std::string& note) {
            return note.starts_with("blocked") || note.starts_with("stream 4") || note.starts_with("stream 6");
        });
        EXPECT_EQ(notes, expected);
    };
    for (int kind = 0; kind < 5; ++kind) m_channel->OnRtpMonitor(kind, 100 + kind);
    for (int i = 0; i < 61; ++i) {  // ten a second
        FeedKeyFrame();
        KivTesting::AdvanceTime(100000);
    }
    expect({"stream 0 10", "stream 1 101", "stream 3 103", "stream 2 102"}, "stream 6 10");
    m_channel->OnRtpMonitor(2, 7);
    KivTesting::AdvanceTime(18000000);
    expect({"stream 0 6", "stream 2 7", "stream 0 5", "stream 0 4", "stream 0 2", "stream 0 0", "stream 1 0",
            "stream 3 0", "stream 2 0", "stream 1 0", "stream 3 0", "stream 2 0"},
           "stream 6 0");
}

TEST_F(NoticeTest, TestersSetTheTimeBetweenRequestsInAFile) {
    const std::filesystem::path before = std::filesystem::current_path();
    const std::filesystem::path folder = testing::TempDir() + "KeyFrameFile" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    std::filesystem::current_path(folder);
    KivTesting::SetFeatureToggle(zelStore::EnableReqestCustomization, ConfigData(1));
    const struct {
        const char* text;
        size_t requests;  // in two seconds
    } files[]{{"800\n", 3}, {" 250", 8}, {"49", 0}, {"5001", 0}, {"7", 0}, {"x50", 0}};
    for (const auto& file : files) {
        SCOPED_TRACE(file.text);
        std::ofstream("keyframe") << file.text;
        m_channel = MakeListenChannel(0);
        m_channel->SetNotifySink(&m_heard);
        m_heard.requests.clear();
        EXPECT_EQ(m_channel->InitZelConfig(7, zel::ZelSessionV, 2), ZEL_S_OK);
        m_channel->Start();
        for (int i = 0; i < 40; ++i) {
            FeedKeyFrame();
            KivTesting::AdvanceTime(50000);
        }
        EXPECT_EQ(m_heard.requests.size(), file.requests);
    }
    std::filesystem::current_path(before);
    std::filesystem::remove_all(folder);
    KivTesting::FailNext("InitZelConfig", 1);
    EXPECT_EQ(m_channel->InitZelConfig(7, zel::ZelSessionV, 2), ZEL_E_FAIL);
}

}  // namespace
}  // namespace kivtest
