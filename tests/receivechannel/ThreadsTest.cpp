#include <gtest/gtest.h>

#include <thread>

#include "AllocationCount.h"
#include "CountReferences.h"
#include "FedStream.h"
#include "IKivVideoTransport.h"

namespace kivtest {
namespace {

class ReceiveThreadsTest : public testing::Test {
protected:
    KivTestScope m_scope;
    const FedStream m_stream{160, 90};
};

TEST_F(ReceiveThreadsTest, ManyChannelsWhoseHostsDoEverythingAtOnce) {
    constexpr int kChannels = 25;
    std::atomic<bool> done{false};
    std::atomic<uint64_t> longest{0};
    std::atomic<int> shown{0};
    std::vector<std::thread> threads;
    struct Host {
        KivPtr<CKivVideoListenChannel> channel;
        ListenRecorder heard;
        std::recursive_mutex lock;
    };
    std::vector<std::unique_ptr<Host>> hosts;
    for (int i = 0; i < kChannels; ++i) {
        hosts.push_back(std::make_unique<Host>());
        Host& host = *hosts.back();
        host.heard.OnNote([&](const std::string&) { const std::lock_guard guard(host.lock); });
        host.channel = MakeListenChannel(i % 5 != 0, KIV_CODEC_H264, i);
        host.channel->SetNotifySink(&host.heard);
        host.channel->Start();
        threads.emplace_back([&, i] {
            for (uint16_t k = 0; !done; ++k) {
                m_stream.Feed(*host.channel, k, 100 + k * 33, k);
                std::this_thread::sleep_for(std::chrono::milliseconds(20 + i % 3));
            }
        });
    }
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&, i] {
            std::minstd_rand random(i + 1);
            KivPtr<PictureRecorder> consumer(new PictureRecorder);
            consumer->keeps = false;
            consumer->on_picture = [&](IKivVideoSample*) { ++shown; };
            while (!done) {
                Host& host = *hosts[(random() >> 8) % kChannels];
                CKivVideoListenChannel& channel = *host.channel;
                const uint32_t value = random() >> 8 & 1;
                const auto start = std::chrono::steady_clock::now();
                {
                    const std::lock_guard guard(host.lock);
                    switch ((random() >> 8) % 11) {
                        case 0:
                            channel.Stop();
                            channel.Start();
                            break;
                        case 1:
                            channel.RemoveVideoDeliverer(consumer.Get());
                            break;
                        case 2:
                            channel.ResetDecoderState();
                            break;
                        case 3:
                            channel.SetParams(KIV_ENABLE_FLICKER_DETECTION, &value, nullptr, 0);
                            break;
                        case 4:
                            channel.SetParams(KIV_ERROR_CONCEALMENT, &value, nullptr, 0);
                            break;
                        case 5: {
                            const uint32_t mask = value;
                            channel.SetOption(ListenChannelOption_HardwareDecoderSupports, &mask);
                            break;
                        }
                        case 6: {
                            KivListenStatistics statistics;
                            uint32_t mode = 1;
                            channel.GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &statistics,
                                              sizeof(statistics));
                            char text[4000];
                            channel.QueryMetrics(value, text, sizeof(text));
                            break;
                        }
                        case 7: {
                            const uint32_t measure = value;
                            channel.SetOption(ListenChannelOption_ConcealmentMetricStatus, &measure);
                            break;
                        }
                        case 8: {
                            const uint32_t type = value ? uint32_t{zel::ZelI420} : kKivParseOnly;
                            channel.SetOption(ListenChannelOption_OutputType, &type);
                            break;
                        }
                        default:
                            channel.AppendVideoDeliverer(consumer.Get());
                    }
                }
                const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(
                    std::chrono::steady_clock::now() - start);
                longest = std::max(longest.load(), static_cast<uint64_t>(took.count()));
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            for (const auto& host : hosts) host->channel->RemoveVideoDeliverer(consumer.Get());
        });
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(PictureCount(30) * 50));
    done = true;
    for (std::thread& thread : threads) thread.join();
    // Without the lock that their sinks take: only then are all calls over when the sinks go.
    for (const auto& host : hosts) host->channel.Reset();
    EXPECT_GT(shown, 0);
    EXPECT_LT(longest, 10'000u);  // some waits of 1.2 s, on a busy machine
}

// A host gives back its last reference, or stops the channel, inside each kind of call that it gets.
TEST_F(ReceiveThreadsTest, MayEndInItsOwnCalls) {
    struct Host {
        KivPtr<CKivVideoListenChannel> channel;
        ListenRecorder heard;
        std::atomic<bool> ending{false};
        std::atomic<bool> ended{false};
    };
    std::vector<std::unique_ptr<Host>> hosts;  // outlive the calls in which their channels end
    for (int round = 0; round < 12; ++round) {
        hosts.push_back(std::make_unique<Host>());
        Host& host = *hosts.back();
        host.channel = MakeListenChannel(round % 2);
        const auto end = [&host, stop = round / 2 % 2] {
            if (host.ending.exchange(true)) return;
            if (stop) host.channel->Stop();
            host.channel.Reset();
            host.ended = true;
        };
        const KivPtr<PictureRecorder> shown(new PictureRecorder);
        if (round % 3) {
            shown->on_picture = [end](IKivVideoSample*) { end(); };
        } else {
            host.heard.OnNote([end](const std::string&) { end(); });
        }
        const KivPtr<CKivVideoListenChannel> stack = host.channel;
        stack->SetNotifySink(&host.heard);
        stack->AppendVideoDeliverer(shown.Get());
        ASSERT_EQ(stack->Start(), ZEL_S_OK);
        for (uint16_t i = 0; i < 20'000 && !host.ended; ++i) {
            m_stream.Feed(*stack, i, 100 + i * 33, i);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_TRUE(host.ended);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
}

struct UnitCounter final : CPnUnknown<IKivVideoTransport> {
    KivResult OnEncodedUnit(const KivVideoFormat*, const uint8_t*, uint32_t, uint32_t) override {
        ++units;
        return ZEL_S_OK;
    }
    std::atomic<int> units{0};
};

// Stop and the last release wait for what they call off, but not for ever: here a host holds over them what its
// consumer and its sink wait for. Nothing that was on its way behind these calls comes afterwards.
TEST_F(ReceiveThreadsTest, DoesNotHangBehindABlockedHost) {
    for (const bool stop : {true, false}) {
        SCOPED_TRACE(stop);
        std::mutex blocked;
        std::atomic<int> waiting{0}, told{0};
        const auto wait = [&] {
            ++waiting;
            const std::lock_guard guard(blocked);
        };
        KivPtr<PictureRecorder> shown(new PictureRecorder);
        shown->on_picture = [&](IKivVideoSample*) { wait(); };
        ListenRecorder heard;
        heard.OnNote([&](const std::string&) {
            ++told;
            wait();
        });
        const KivPtr<PictureRecorder> behind(new PictureRecorder);
        const KivPtr<UnitCounter> relayed(new UnitCounter);
        const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
        KivPtr<CKivVideoListenChannel> channel(new CKivVideoListenChannel(500, pool));
        channel->Initialize(zel::ZelI420, KIV_CODEC_H264, 1);
        channel->AppendVideoDeliverer(shown.Get());
        channel->AppendVideoDeliverer(behind.Get());
        channel->SetVideoTransport(relayed.Get(), true);
        channel->SetNotifySink(&heard);
        channel->Start();
        std::unique_lock guard(blocked);
        for (uint16_t i = 0; i < 20; ++i) m_stream.Feed(*channel, i, 100 + i * 33, i);
        while (waiting < 2) std::this_thread::yield();
        const auto measure = [](auto call) {
            const auto start = std::chrono::steady_clock::now();
            call();
            EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
        };
        if (stop) measure([&] { channel->Stop(); });
        measure([&] { channel.Reset(); });
        const int told_before = told;
        guard.unlock();
        while (CountReferences(*pool) > 1) std::this_thread::yield();  // until all calls are through
        EXPECT_EQ(shown->Count(), 1u);
        EXPECT_EQ(behind->Count(), 0u);
        EXPECT_EQ(relayed->units, 0);
        EXPECT_EQ(told, told_before);
    }
}

// Notes at each picture how often its thread has taken memory.
struct AllocationMeter final : CPnUnknown<IKivVideoDeliverer>, SilentDecoderSink {
    AllocationMeter() { counts.reserve(200); }
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample* sample) override { return OnDecoded(sample, 0); }
    KivResult OnDecoded(IKivVideoSample*, uint8_t) override {
        counts.push_back(GetAllocationCount());
        return ZEL_S_OK;
    }
    std::vector<uint64_t> counts;
};

TEST_F(ReceiveThreadsTest, TakesNoMoreMemoryThanItsDecoder) {
    KivTesting::SetTime(1'000'000);
    const KivPtr<AllocationMeter> alone(new AllocationMeter), shown(new AllocationMeter);
    const KivPtr<IKivDecoder> decoder = KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
        zel::ZelI420, KIV_CODEC_H264, 0, alone.Get(), MakeAllocator().Get(), 0));
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel();
    channel->AppendVideoDeliverer(shown.Get());
    channel->Start();
    uint64_t fed = 0;
    for (uint16_t i = 0; i < 120; ++i) {
        Decode(*decoder, m_stream.pictures[i % m_stream.pictures.size()]);
        const uint64_t before = GetAllocationCount();
        m_stream.Feed(*channel, i, 100 + i * 33, i);
        if (i >= 60) fed += GetAllocationCount() - before;
        KivTesting::AdvanceTime(33'000);
    }
    EXPECT_EQ(fed, 0u);
    ASSERT_EQ(alone->counts.size(), 120u);
    ASSERT_EQ(shown->counts.size(), 120u);
    EXPECT_LE(shown->counts[119] - shown->counts[60], alone->counts[119] - alone->counts[60]);
}

}  // namespace
}  // namespace kivtest
