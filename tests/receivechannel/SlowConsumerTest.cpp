#include <gtest/gtest.h>

#include "IKivVideoTransport.h"
#include "ReceiveHost.h"

namespace kivtest {
namespace {

constexpr uint64_t kInterval = 33;  // ms between pictures

// Hears what became of each picture that was decoded.
class Relay final : public CPnUnknown<IKivVideoTransport> {
public:
    KivResult OnEncodedUnit(const KivVideoFormat*, const uint8_t*, uint32_t, uint32_t flags) override {
        ++decoded;
        shown += !(flags & KIV_TRANSPORT_NOT_SHOWN);
        return ZEL_S_OK;
    }
    size_t decoded = 0, shown = 0;
};

// Sound that is heard as soon as it was recorded.
class Sound final : public IKivAVSyncer {
public:
    uint32_t Synchronise(uint32_t, uint32_t, uint32_t, uint32_t ntp_time) override {
        return static_cast<uint32_t>(KivNowMs()) - ntp_time > 60 ? 0 : 1;
    }
    void SetNtpTimeRecovered(uint8_t) override {}
    void SetDropping(uint8_t) override {}
};

// On the mock clock, which the consumers move: a stream that goes on while they work.
class SlowConsumerTest : public CallTest {
protected:
    SlowConsumerTest() {
        KivTesting::SetTime(1'000'000);
        const KivPtr<IKivEncoder> encoder = MakeEncoder(MakeRecord({{160, 90, 300000}}), m_owner);
        Run(*encoder, 30, 160, 90);
    }

    struct Channel {
        ~Channel() { channel->SetVideoTransport(relay.Get(), false); }
        KivPtr<CKivVideoListenChannel> channel = MakeListenChannel();
        KivPtr<PictureRecorder> consumer{new PictureRecorder};
        KivPtr<Relay> relay{new Relay};
        uint64_t received = 0;
        uint64_t consumer_ms = 0;
        std::vector<int64_t> ages;  // ms between the arrival of each picture and its showing
    };

    void Open(Channel& channel, uint64_t consumer_ms) {
        channel.consumer_ms = consumer_ms;
        channel.consumer->keeps = false;
        channel.consumer->on_picture = [this, &channel](IKivVideoSample* picture) {
            KivVideoFormat format;
            picture->GetVideoFormat(&format);
            channel.ages.push_back(static_cast<int64_t>(KivNowMs()) - format.timestamp);
            for (uint64_t i = 0; i < channel.consumer_ms && KivNowMs() < m_end; ++i) {
                KivTesting::SetTime((KivNowMs() + 1) * 1000);
                Receive();
            }
        };
        channel.channel->AppendVideoDeliverer(channel.consumer.Get());
        channel.channel->SetVideoTransport(channel.relay.Get(), true);
        ASSERT_EQ(channel.channel->Start(), ZEL_S_OK);
        m_channels.push_back(&channel);
    }
    // What has arrived by now, whole pictures.
    void Receive() {
        for (Channel* channel : m_channels) {
            for (; 1000 + channel->received * kInterval <= std::min(KivNowMs(), m_end); ++channel->received) {
                const std::vector<AccessUnit>& stream = m_owner.streams[0];
                const Bytes& bytes = stream[channel->received % stream.size()].bytes;
                const auto number = static_cast<uint16_t>(channel->received);
                KivEncodedUnit unit{};
                unit.rtp_time_stamp = static_cast<uint32_t>(1000 + channel->received * kInterval) * 90;
                unit.codec = KIV_RTP_H264;
                unit.data = bytes.data() + 4;
                unit.length = static_cast<uint32_t>(bytes.size() - 4);
                unit.end_of_frame = 1;
                unit.time_stamp = static_cast<uint32_t>(1000 + channel->received * kInterval);
                unit.ntp_time_recovered = 1;
                channel->channel->OnRecvMediaData(&unit, &number);
            }
        }
    }
    void RunUntil(uint64_t end) {
        m_end = end;
        while (KivNowMs() < end) {
            Receive();
            KivTesting::AdvanceTime(5000);
        }
    }

    std::vector<Channel*> m_channels;
    uint64_t m_end = 0;  // ms
};

TEST_F(SlowConsumerTest, SeesNoOldPictures) {
    struct Case {
        uint64_t consumer_ms;
        int64_t oldest;  // ms
        size_t least;    // shown in 5 s
    };
    Sound sound;
    for (const Case& test :
         {Case{10, 40, 150}, Case{40, 100, 115}, Case{50, 100, 90}, Case{120, 100, 37}, Case{400, 100, 11}}) {
        for (const bool synchronised : {false, true}) {
            SCOPED_TRACE(std::to_string(test.consumer_ms) + (synchronised ? " with sound" : ""));
            KivTesting::SetTime(1'000'000);
            m_channels.clear();
            Channel channel;
            Open(channel, test.consumer_ms);
            if (synchronised) channel.channel->SetAVSyncer(&sound, 0);
            RunUntil(6000);
            EXPECT_LE(std::ranges::max(channel.ages), test.oldest);
            EXPECT_GE(channel.ages.size(), test.least);

            // Quick again, they see all.
            channel.consumer_ms = 1;
            RunUntil(6500);
            const size_t left_out = channel.relay->decoded - channel.relay->shown;
            RunUntil(7000);
            KivTesting::AdvanceTime(100'000);  // the line stands still
            RunUntil(8000);
            KivTesting::AdvanceTime(100'000);
            EXPECT_EQ(channel.relay->decoded - channel.relay->shown, left_out);
            EXPECT_EQ(channel.relay->decoded, channel.received);
            EXPECT_EQ(channel.relay->shown, channel.ages.size());
        }
    }
}

// Each consumer is quick enough, but not all of them together.
TEST_F(SlowConsumerTest, HoldsUpNoOtherChannelOfItsThread) {
    uint32_t cores = 0;
    get_cpu_core(&cores, nullptr);
    std::vector<std::unique_ptr<Channel>> channels;
    for (uint32_t i = 0; i <= 2 * cores; ++i) {
        channels.push_back(std::make_unique<Channel>());
        if (i % cores == 0) {
            Open(*channels.back(), i == 2 * cores ? 1 : 25);
        } else {
            channels.back()->channel->Start();  // takes its place on another thread
        }
    }
    RunUntil(6000);
    KivTesting::AdvanceTime(100'000);
    for (const Channel* channel : m_channels) {
        EXPECT_LE(std::ranges::max(channel->ages), 150);
        EXPECT_GE(channel->ages.size(), 75u);
        EXPECT_EQ(channel->relay->decoded, channel->received);
    }
}

}  // namespace
}  // namespace kivtest
