#include <gtest/gtest.h>

#include <thread>

#include "AllocationCount.h"
#include "HostEncoder.h"
#include "IKivVideoTransport.h"
#include "SendHost.h"

namespace kivtest {
namespace {

// Hosts and their RTP stack hold locks of their own while they call, and take them when they are called, as the
// interfaces allow it.
class BusyHost {
public:
    BusyHost() {
        call.notices.OnNote([this](const std::string&) {
            const std::lock_guard guard(lock);
            ++heard;
        });
    }
    template <class Function>
    void Locked(Function function) {
        const std::lock_guard guard(lock);
        function();
    }

    std::recursive_mutex lock;  // calls are also answered on the thread that makes them
    std::atomic<int> heard{0};
    SendCall call;
};

class ThreadsTest : public testing::Test {
protected:
    // Within a minute, on a busy machine.
    template <class Condition>
    static bool Comes(Condition condition) {
        for (int i = 0; i < 60'000 && !condition(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return condition();
    }

    KivTestScope m_scope;
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

TEST_F(ThreadsTest, EverythingAtOnceWhilePicturesCome) {
    std::vector<KivPtr<IKivVideoSample>> samples;
    for (int i = 0; i < 8; ++i) samples.push_back(MakeSample(*m_pool, MakePicture(320, 180, i), 1000));
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(PictureCount(60) * 50);
    std::atomic<uint64_t> longest{0};
    {
        BusyHost hosts[2];
        std::atomic<bool> done{false};
        std::vector<std::thread> threads;
        for (BusyHost& host : hosts) {
            ASSERT_EQ(SetViewers(*host.call.channel, {{1, 320, 180, 300000}, {2, 160, 90, 100000}}), ZEL_S_OK);
            ASSERT_EQ(host.call.channel->StartSend(), ZEL_S_OK);
        }
        // Two producers deliver the same samples to both channels.
        for (int producer = 0; producer < 2; ++producer) {
            threads.emplace_back([&] {
                for (int i = 0; !done; ++i) {
                    for (BusyHost& host : hosts)
                        host.call.channel->DeliverImage(samples[i % samples.size()].Get());
                    std::this_thread::sleep_for(std::chrono::microseconds(500));
                }
            });
        }
        for (BusyHost& host : hosts) {
            threads.emplace_back([&] {  // the RTP stack, with the lock that it takes for units
                IKivVideoSourceChannel& channel = *host.call.channel;
                for (int i = 0; !done; ++i) {
                    const std::lock_guard guard(host.call.rtp.lock);
                    channel.ForceKeyFrame(i % 2 != 0, kAllResolutions, 0, i % 13 - 1);
                    channel.UpdateSendingBufferStatus(i % 100, i % 3, 100, i % 7);
                    SetUplink(channel, 200000 + i % 50 * 20000);
                    host.call.channel->HandleKeyFrameLost();
                    std::this_thread::sleep_for(std::chrono::milliseconds(2));
                }
            });
            threads.emplace_back([&] {  // the host, with the lock that it takes when it is told something
                std::minstd_rand random(3);
                while (!done) {
                    const auto start = std::chrono::steady_clock::now();
                    host.Locked([&] {
                        IKivVideoSourceChannel& channel = *host.call.channel;
                        const uint32_t value = random() >> 8 & 1;
                        const uint32_t width = 160 + (random() >> 8) % 2 * 160;
                        switch ((random() >> 8) % 11) {
                            case 0:
                                channel.StopSend();
                                channel.StartSend();
                                break;
                            case 1:
                                SetViewers(channel, {{1, width, width * 9 / 16, 300000}});
                                break;
                            case 2:
                                channel.SetParams(KIV_ENTROPY_MODE, &value, nullptr, 0);
                                break;
                            case 3:
                                channel.SetParams(KIV_VIDEO_CONTENT_DETECT, &value, nullptr, 0);
                                break;
                            case 4: {
                                const int32_t type = value ? KIV_SOURCE_VIDEO : KIV_SOURCE_SHARE;
                                int32_t record = type;
                                channel.SetParams(KIV_SCREEN_SET_SOURCE_TYPE, nullptr, &record, sizeof(record));
                                break;
                            }
                            case 5:
                                channel.SetParams(KIV_ENABLE_ENCODE_BUFFER, &value, nullptr, 0);
                                break;
                            case 6:
                                channel.SetParams(KIV_SET_IMMERSIVE_ENABLE_SEI, &value, nullptr, 0);
                                break;
                            case 7:
                                channel.SetParams(KIV_VIDEO_CONTENT_DETECT_BY_AI, &value, nullptr, 0);
                                break;
                            case 8:
                                channel.SetParams(KIV_CONTENT_ROI_DETECT_BY_AI, &value, nullptr, 0);
                                break;
                            case 9:
                                channel.SetRTPChannel(value ? &host.call.rtp : nullptr);
                                break;
                            default:
                                channel.SetParams(KIV_VIDEO_ENABLE_AV1, &value, nullptr, 0);
                        }
                    });
                    const auto took = std::chrono::steady_clock::now() - start;
                    longest =
                        std::max(longest.load(),
                                 static_cast<uint64_t>(
                                     std::chrono::duration_cast<std::chrono::milliseconds>(took).count()));
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                }
            });
        }
        std::this_thread::sleep_until(end);
        done = true;
        for (std::thread& thread : threads) thread.join();
        for (BusyHost& host : hosts) {
            EXPECT_GT(host.heard, 0);
            EXPECT_GT(host.call.rtp.units, 0u);
            // Also the last reference may go under that lock.
            host.Locked([&] { host.call.channel.Reset(); });
        }
    }
    EXPECT_LT(longest, 10'000u);  // some waits of 1.2 s, on a busy machine
    for (const auto& sample : samples) {
        sample->AddRef();
        EXPECT_EQ(sample->Release(), 1u);
    }
    samples.clear();
    EXPECT_EQ(m_pool.Detach()->Release(), 0u);
}

// While the encoder never rests, a setting waits for a few pictures at most, however many others there are.
TEST_F(ThreadsTest, SettingsComeThroughAtFullLoad) {
    SendCall call;
    std::atomic<uint32_t> pictures{0};
    call.rtp.on_unit = [&](const KivEncodedUnit& unit) { pictures += unit.marker; };
    ASSERT_EQ(SetViewers(*call.channel, {{1, 1280, 720, 2000000}}), ZEL_S_OK);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    std::atomic<bool> done{false};
    std::thread producer([&] {
        const KivPtr<IKivVideoSample> sample = MakeSample(*m_pool, MakePicture(1280, 720, 1), 1000);
        while (!done) call.channel->DeliverImage(sample.Get());
    });
    std::array<double, 6> mean{};  // how many pictures a setting of each host takes
    std::vector<std::thread> hosts;
    for (double& own : mean) {
        hosts.emplace_back([&] {
            uint32_t settings = 0, waited = 0;
            for (uint32_t before; (before = pictures) < 60 || settings == 0; ++settings) {
                const uint32_t value = settings % 2;
                call.channel->SetParams(KIV_ENTROPY_MODE, &value, nullptr, 0);
                waited += pictures - before;
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            own = static_cast<double>(waited) / settings;
        });
    }
    for (std::thread& host : hosts) host.join();
    done = true;
    producer.join();
    EXPECT_LE(std::ranges::max(mean), 5);
}

// Is asked for time stamps and gets the units of a channel with an application type.
class Callee final : public CPnUnknown<IKivVideoTransport>, public IKivAVSyncSourceController {
public:
    KivResult OnEncodedUnit(const KivVideoFormat*, const uint8_t*, uint32_t, uint32_t) override {
        if (on_unit) on_unit();
        return ZEL_S_OK;
    }
    uint32_t GetTimeStamp() override {
        if (on_time_stamp) on_time_stamp();
        return 1000;
    }

    std::function<void()> on_unit;
    std::function<void()> on_time_stamp;
};

// A host gives back its last reference inside each kind of call that it gets, stops the channel there, or takes
// its stack away from it.
TEST_F(ThreadsTest, MayEndInItsOwnCalls) {
    enum Place { kNotice, kUnit, kCodec, kPreview, kTimeStamp, kTransport };
    enum Deed { kEnd, kStop, kDetach };
    const auto run = [&](Place place, uint32_t app_type, Deed deed) {
        SCOPED_TRACE(testing::Message() << "place " << place << " type " << app_type << " deed " << deed);
        SendCall call(place == kCodec ? KIV_SOURCE_SHARE : KIV_SOURCE_VIDEO, 1000, app_type);
        std::atomic<bool> begun{false};
        std::atomic<bool> ended{false};
        std::atomic<bool> delivered{app_type != 0};  // so that the reference which goes is the last one
        const auto finish = [&] {
            if (begun.exchange(true)) return;
            delivered.wait(false);
            if (deed == kStop) call.channel->StopSend();
            if (deed == kDetach) call.channel->SetRTPChannel(nullptr);
            if (deed == kEnd) call.channel.Reset();
            ended = true;
        };
        const KivPtr<Preview> preview(new Preview([&](IKivVideoSample*) {
            if (place == kPreview) finish();
        }));
        const KivPtr<Callee> callee(new Callee);
        const auto link = call.channel->GetLink();
        call.channel->AppendVideoDeliverer(preview.Get());
        call.channel->SetTransport(callee.Get());
        call.channel->SetAVSyncSourceController(callee.Get());
        if (app_type == 0) {
            ASSERT_EQ(SetViewers(*call.channel, {{1, 320, 180, 300000}, {2, 320, 180, 300000}}), ZEL_S_OK);
        } else {
            KivSourceChannelConfig config{};
            call.channel->GetConfigParams(&config);
            config.output_num = 1;
            config.outputs[0].kind = zel::ZelRelayedUnit;
            ASSERT_EQ(call.channel->SetConfigParams(&config), ZEL_S_OK);
        }
        ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
        if (place == kNotice) call.notices.OnNote([&](const std::string&) { finish(); });
        if (place == kUnit) call.rtp.on_unit = [&](const KivEncodedUnit&) { finish(); };
        if (place == kCodec) call.rtp.on_codec = finish;
        if (place == kTimeStamp) callee->on_time_stamp = finish;
        if (place == kTransport) callee->on_unit = finish;
        call.channel->DeliverImage(MakeSample(*m_pool, MakePicture(320, 180, 1), 1000).Get());
        delivered = true;
        delivered.notify_all();
        EXPECT_TRUE(Comes([&] { return ended.load(); }));
        if (deed == kDetach) {
            EXPECT_TRUE(Comes([&] { return call.rtp.references == 0; }));
            EXPECT_LE(call.rtp.codecs.size(), 1u) << "it was called once more";
        }
        call.channel.Reset();
        EXPECT_TRUE(Comes([&] { return call.rtp.references == 0; }));
        EXPECT_FALSE(link->Lock());
    };
    for (int round = 0; round < 5; ++round) {
        for (const Deed deed : {kEnd, kStop, kDetach}) {
            for (const Place place : {kCodec, kPreview, kTimeStamp}) run(place, 0, deed);
            for (const Place place : {kPreview, kTimeStamp, kTransport}) run(place, 1, deed);
        }
        run(kNotice, 0, kEnd);
        run(kUnit, 0, kEnd);  // with a lock that must not be held over a setting
    }
}

// A notice waits for the host's lock, a unit for that of its stack, or both, while the host holds them over its
// last reference. That waits once, and needs no memory.
TEST_F(ThreadsTest, TheLastReferenceMayGoUnderLocksThatAreWaitedFor) {
    for (const auto& [notice, unit] : {std::pair(true, false), {false, true}, {true, true}}) {
        SCOPED_TRACE(testing::Message() << "notice " << notice << " unit " << unit);
        BusyHost host;
        std::atomic<bool> told{!notice}, shown{!unit}, ended{false};
        const auto mark = [](std::atomic<bool>& event) {
            event = true;
            event.notify_all();
        };
        host.call.notices.OnNote([&, here = std::this_thread::get_id()](const std::string&) {
            EXPECT_FALSE(ended);
            if (std::this_thread::get_id() == here) return;
            mark(told);
            const std::lock_guard guard(host.lock);
        });
        const KivPtr<Preview> preview(new Preview([&](IKivVideoSample*) { mark(shown); }));
        host.call.channel->AppendVideoDeliverer(preview.Get());
        ASSERT_EQ(SetViewers(*host.call.channel, {{1, 320, 180, 300000}}), ZEL_S_OK);
        {
            std::unique_lock own(host.lock, std::defer_lock);
            std::unique_lock stack(host.call.rtp.lock, std::defer_lock);
            if (notice) own.lock();
            if (unit) stack.lock();
            ASSERT_EQ(host.call.channel->StartSend(), ZEL_S_OK);
            if (unit) host.call.Deliver(MakePicture(320, 180, 1), 1000);
            told.wait(false);
            shown.wait(false);
            const auto start = std::chrono::steady_clock::now();
            const uint64_t allocations = GetAllocationCount();
            host.call.channel.Reset();
            ended = true;
            EXPECT_LE(GetAllocationCount(), allocations + 1);  // the clock's list of those who wait
            EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(2300));
        }
        EXPECT_TRUE(Comes([&] { return host.call.rtp.references == 0; }));
    }
}

// A host may keep the channel's encoder, and have put another one in its place.
TEST_F(ThreadsTest, AnEncoderThatIsKeptOutlivesItsChannel) {
    for (const bool replaced : {false, true}) {
        auto call = std::make_unique<SendCall>();
        ASSERT_EQ(SetViewers(*call->channel, {{1, 320, 180, 300000}}), ZEL_S_OK);
        ASSERT_EQ(call->channel->StartSend(), ZEL_S_OK);
        call->Deliver(MakePicture(320, 180, 0), 1000);
        ASSERT_TRUE(Comes([&] { return call->rtp.units > 0; }));
        IKivEncoder* encoder = nullptr;
        ASSERT_EQ(call->channel->GetInterface(KIV_INTERFACE_ENCODER, reinterpret_cast<void**>(&encoder)),
                  ZEL_S_OK);
        const KivPtr<IKivEncoder> kept(encoder);
        if (replaced) call->channel->AttachInterface(KIV_INTERFACE_ENCODER, KivPtr(new HostEncoder).Get());
        call.reset();
        for (int i = 1; i < 4; ++i)
            kept->EncodeFrame(MakeSample(*m_pool, MakePicture(320, 180, i), 1000 + i * 33).Get());
    }
}

// Its owner is told that it has no thread. If he goes on, it works on the producers'.
TEST_F(ThreadsTest, AChannelWithoutItsThreadIsOfUse) {
    KivPtr<CKivVideoSourceChannel> channel(new CKivVideoSourceChannel(1000));
    KivTesting::FailNext("AKoThread::Create", ZEL_E_OUTOFMEMORY);
    EXPECT_EQ(channel->Initialize(0, KIV_SOURCE_VIDEO), ZEL_E_OUTOFMEMORY);
    EXPECT_EQ(channel->Initialize(0, KIV_SOURCE_VIDEO), ZEL_E_PLATFORM);
    RtpStack rtp;
    channel->SetRTPChannel(&rtp);
    EXPECT_EQ(SetViewers(*channel, {{1, 320, 180, 300000}}), ZEL_S_OK);
    EXPECT_EQ(channel->StartSend(), ZEL_S_OK);
    EXPECT_EQ(channel->DeliverImage(MakeSample(*m_pool, MakePicture(320, 180, 1), 1000).Get()), ZEL_S_OK);
    EXPECT_GT(rtp.units, 0u);
    channel.Reset();
    EXPECT_EQ(rtp.references, 0);
}

}  // namespace
}  // namespace kivtest
