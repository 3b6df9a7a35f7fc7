/*
 * Tests channels that decode with hardware, mostly through the codecs of a HostMediaCodecs, once
 * through an emulated graphics adapter. Pictures come either from a LoopCall with a sender or from
 * a FedStream fed by hand; GetWareType then tells whether hardware or software decoded them. The
 * last two tests let the host's own threads deliver pictures while channels stop, change decoders
 * or end, so there the order of locks and references matters.
 */
#include <future>
#include <thread>

#include "AllocationCount.h"
#include "CobH264Session.h"
#include "FedStream.h"
#include "HardwareVendor.h"
#include "HostMediaCodec.h"
#include "KivMediaUtil.h"
#include "LoopCall.h"

// Channels whose pictures come from a hardware decoder, mostly of the host's and on threads of its own.
namespace kivtest {
namespace {

constexpr uint32_t kH264 = 1 << KIV_CODEC_H264;

// A mask of 0 takes the permission back. The two options are passed as values of different width,
// a byte and 32 bits.
void AllowHardware(CKivVideoListenChannel& channel, uint32_t codecs = kH264) {
    const uint8_t on = 1;
    channel.SetOption(ListenChannelOption_ExternalDecoder, &on);
    channel.SetOption(ListenChannelOption_HardwareDecoderSupports, &codecs);
}

uint32_t GetWareType(CKivVideoListenChannel& channel) {
    // Begins with a value that is neither 0 for software nor 1 for hardware, so an unanswered
    // option fails the tests.
    uint32_t ware_type = ~0u;
    channel.GetOption(ListenChannelOption_DecoderWareType, &ware_type);
    return ware_type;
}

TEST(HardwareChannel, FollowsItsHostAndTheStream) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
    LoopCall call(KIV_SOURCE_VIDEO, 320, 180);
    call.receiver->SetVid(5);
    AllowHardware(*call.receiver);
    call.csi = 4;
    call.Start(300000);
    call.Steps(20);
    EXPECT_EQ(GetWareType(*call.receiver), 1u);
    EXPECT_GT(call.shown->Count(), 10u);
    // One decoder was made and set up once for all twenty steps.
    EXPECT_EQ(host.Take(), (std::vector<std::string>{"sink", "sets 320x180 1"}));

    // The decoder is never fed again once it fails, but asked to begin anew with each key frame.
    const auto steps_without_pictures = [&](int count) {
        const size_t before = call.shown->Count();
        call.Steps(count);
        EXPECT_EQ(call.shown->Count(), before);
    };
    call.heard.Take();
    host.fails = true;
    // A failing host decoder isn't replaced by software as long as hardware is allowed, so no
    // picture is shown at all, while nearly each step reports the failure and key frames are asked
    // for.
    steps_without_pictures(40);
    EXPECT_GT(call.heard.Count("event " + std::to_string(ZEL_E_VIDEO_DECODED_ONLY)), 30);
    EXPECT_GT(call.heard.Count("key"), 1);

    const auto expect_pictures = [&](uint32_t ware_type) {
        const size_t before = call.shown->Count();
        call.Steps(30);
        EXPECT_GT(call.shown->Count(), before + 5);
        EXPECT_EQ(GetWareType(*call.receiver), ware_type);
    };
    const uint32_t none = 0;
    // Only withdrawing the permission brings software in; giving it again returns to hardware.
    call.receiver->SetOption(ListenChannelOption_HardwareDecoderSupports, &none);
    expect_pictures(0);
    host.fails = false;
    AllowHardware(*call.receiver);
    expect_pictures(1);
    call.csi = 6;  // another source
    expect_pictures(1);

    for (const uint32_t type : {kKivParseOnly, uint32_t{zel::ZelI420}}) {
        call.receiver->SetOption(ListenChannelOption_OutputType, &type);
        // With parsing only, nothing is shown. Going back to I420 must bring the hardware's
        // pictures back.
        type == kKivParseOnly ? steps_without_pictures(10) : expect_pictures(1);
    }
}

// The one decoder that isn't a host's.
TEST(HardwareChannel, GoesOnInSoftwareWhenTheAdapterHangs) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    const HardwareMachine machine(kIntelGraphics);
    LoopCall call(KIV_SOURCE_VIDEO, 320, 180);
    // The external decoder isn't switched on, so the channel uses the adapter of `machine` rather
    // than a host's codec.
    call.receiver->SetOption(ListenChannelOption_HardwareDecoderSupports, &kH264);
    call.Start(300000);
    const auto expect_pictures = [&](uint32_t ware_type) {
        const size_t before = call.shown->Count();
        call.Steps(30);
        EXPECT_GT(call.shown->Count(), before + 20);
        EXPECT_EQ(GetWareType(*call.receiver), ware_type);
    };
    expect_pictures(1);
    KivTesting::FailNext("MFXVideoDECODE_DecodeFrameAsync", KivTesting::kRuntimeHangs);
    // 6500 / 33 gives 196 steps: six seconds until the hang is noticed and half a second for the
    // key frame. Unlike a failing host codec, this decoder is followed by software without any
    // change of options.
    call.Steps((6000 + 500) / 33);  // and for the key frame
    expect_pictures(0);
}

// What the stream says of a picture's views goes to the decoder with that picture.
TEST(HardwareChannel, TellsItsDecoderOfViews) {
    const KivTestScope scope;
    HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
    const FedStream stream(160, 90, 3);
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    AllowHardware(*channel);
    channel->Start();
    for (uint32_t i = 0; i < 3; ++i) {
        if (i == 1) {
            Bytes payload(40);
            payload[3] = 9;  // the control id
            // The last of four bytes, which makes the number 9 when read with the highest byte
            // first; the note below ends with it.
            stream.FeedMetadata(*channel, SEI_VIEW_INFO, payload, 100 + i * 33, 100);
        }
        EXPECT_EQ(stream.Feed(*channel, i, 100 + i * 33, static_cast<uint16_t>(i)), ZEL_S_OK);
    }
    const std::vector<std::string> notes = host.Take();
    // The sink and the setup come first, as in the first test. The third is the only word on
    // views, though three pictures were fed.
    ASSERT_EQ(notes.size(), 3u);
    EXPECT_TRUE(notes[2].starts_with("info ") && notes[2].ends_with(" 9")) << notes[2];
}

// By which the sender knows whether a key frame has left since.
TEST(HardwareChannel, NamesTheNewestPictureInItsRequests) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
    const FedStream stream(160, 90, 2);
    uint32_t asked = 0;
    ListenRecorder heard;
    heard.on_key_frame = [&](uint32_t time_stamp) { asked = time_stamp; };
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    AllowHardware(*channel);
    channel->SetNotifySink(&heard);
    const uint8_t on = 1;
    channel->SetOption(ListenChannelOption_RequestIDR, &on);
    channel->Start();
    for (const uint16_t i : {0, 1}) stream.Feed(*channel, i, 100 + i * 33, i);
    EXPECT_EQ(GetWareType(*channel), 1u);
    KivTesting::AdvanceTime(60000);
    // The time of the second picture, 133 ms, on the 90 kHz clock, not that of the first.
    EXPECT_EQ(asked, 133u * 90);
}

// A decoder that begins anew doesn't lose its place to nobody.
TEST(HardwareChannel, KeepsItsPlaceWhenAllAreTaken) {
    const KivTestScope scope;
    HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
    const FedStream stream(160, 90, 1);
    std::vector<KivPtr<CKivVideoListenChannel>> channels;
    const auto feed = [&](CKivVideoListenChannel& channel, uint16_t number) {
        // Always the key frame, so a channel can start or begin anew with any of these units.
        stream.Feed(channel, 0, 100 + number * 33u, number);
        return GetWareType(channel);
    };
    for (uint32_t i = 0; i < 26; ++i) {
        const auto channel = channels.emplace_back(MakeListenChannel(0, KIV_CODEC_H264, i));
        AllowHardware(*channel);
        channel->Start();
        // 25 decoders in hardware are the limit; the last channel gets software and would take any
        // place that falls free.
        EXPECT_EQ(feed(*channel, 1), i < 25);
    }
    // All places are taken now. If the reset gave this one up before the next picture, the channel
    // would come back in software.
    channels[3]->ResetDecoderState();
    EXPECT_EQ(feed(*channels[3], 2), 1u);
}

TEST(HardwareChannel, TakesNoMemoryForEachPicture) {
    const KivTestScope scope;
    const FedStream stream(160, 90, 30);
    HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
    host.repeats = true;
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    AllowHardware(*channel);
    channel->Start();
    // The codec library's parser takes some, here as in the channel.
    const cobh264_test::Library library;
    // Parses the same pictures beside the channel, to learn how many allocations the library makes
    // for them.
    const cobh264_test::Decoder parser(library, true);
    uint64_t before = 0, parsers = 0;
    for (uint16_t i = 0; i < 90; ++i) {
        // Two rounds of the stream let buffers and pools grow to their size; only the last thirty
        // pictures count.
        if (i == 60) before = GetAllocationCount(), parsers = 0;
        stream.Feed(*channel, i, 100 + i * 33, i);
        const uint64_t fed = GetAllocationCount();
        parser.Parse(stream.pictures[i % 30].bytes);
        parsers += GetAllocationCount() - fed;
    }
    EXPECT_EQ(GetWareType(*channel), 1u);
    EXPECT_EQ(channel->GetRenderFrameCount(), 90u);
    // The total holds the allocations of this test's parser and of the channel's. If parsing takes
    // 5 a picture, that is 150 each and 300 together, so a single one more in the channel breaks
    // the equality.
    EXPECT_EQ(GetAllocationCount() - before, parsers * 2);
}

// The host may hold a lock over any call that ends a decoder, while its consumer waits for that lock on the
// decoder's thread. The call returns in time, and nobody else's timers wait for the host.
TEST(HardwareChannel, EndsWithALockThatItsConsumerWaitsFor) {
    const KivTestScope scope;
    KivTesting::KeepLog(0);
    const FedStream stream(160, 90, 2);
    HostMediaCodecs codecs;
    struct Host {
        std::function<void(const FedStream&, Host&)> end;
        std::mutex lock{};
        std::atomic<bool> waits{false};
        KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    };
    // The four calls that end a decoder: stopping, detaching, a reset followed by a key frame, and
    // giving back the last reference. The hosts are built in place, because a mutex can't be
    // moved.
    const std::unique_ptr<Host[]> hosts(new Host[4]{
        {[](auto&, Host& host) { host.channel->Stop(); }},
        {[](auto&, Host& host) { host.channel->DetachInterface(KIV_INTERFACE_DECODER); }},
        {[](auto& stream, Host& host) {
            host.channel->ResetDecoderState();
            stream.Feed(*host.channel, 0, 200, 2);
        }},
        {[](auto&, Host& host) { host.channel.Reset(); }},
    });
    // Declared after the hosts, so the locks are released before their mutexes go, even if an
    // ASSERT leaves the test early.
    std::vector<std::unique_lock<std::mutex>> locks;
    for (Host& host : std::span(hosts.get(), 4)) {
        const KivPtr<PictureRecorder> shown(new PictureRecorder);
        shown->on_picture = [&host](IKivVideoSample*) {
            // Set before the lock is tried, so the test knows that the decoder's thread is about
            // to block.
            host.waits = true;
            const std::lock_guard guard(host.lock);
        };
        host.channel->AppendVideoDeliverer(shown.Get());
        AllowHardware(*host.channel);
        ASSERT_EQ(host.channel->Start(), ZEL_S_OK);
        // Taken before the picture is fed, or the consumer would run through without waiting.
        locks.emplace_back(host.lock);
        stream.Feed(*host.channel, 0, 100, 1);
        while (!host.waits) std::this_thread::yield();
    }
    std::vector<std::thread> threads;
    for (Host& host : std::span(hosts.get(), 4)) threads.emplace_back([&] { host.end(stream, host); });
    // Every call has to return while its consumer is still blocked; one that waited for the
    // consumer would hang here.
    for (std::thread& thread : threads) thread.join();
    // Shared with the posted event, which may run after this test has given up waiting.
    const auto timers = std::make_shared<std::promise<void>>();
    KivPostInvokeEvent([timers] { timers->set_value(); });
    EXPECT_EQ(timers->get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
    // Only now can the consumers finish, and with them the codecs' threads.
    locks.clear();
    for (Host& host : std::span(hosts.get(), 4)) host.channel.Reset();
    codecs.WaitForEnd();
    const std::string log = KivTesting::TakeLog();
    size_t waits = 0;  // each decoder's end waits once
    for (size_t at = 0; (at = log.find("CKivHostLink::Set, a call", at)) != std::string::npos; ++at) ++waits;
    EXPECT_EQ(waits, 3u) << log;
}

// Consumers do on the decoder's own threads whatever they like, up to giving back the channel, while the host
// changes decoders and the stream goes on.
TEST(HardwareChannel, StandsPicturesFromTheHostsThreads) {
    const KivTestScope scope;
    const FedStream stream(160, 90, 10);
    HostMediaCodecs codecs;
    codecs.asks_for_key_frames = true;
    struct Host {
        KivPtr<CKivVideoListenChannel> Get() {
            // Returns a reference of the caller's own, so the channel lives on while the caller
            // works with it, even if another thread resets the member.
            const std::lock_guard guard(lock);
            return channel;
        }

        // Declared before the channel, so it outlives the channel that may still call it.
        ListenRecorder heard;
        std::atomic<int> pictures{0};
        std::atomic<bool> stack_ended{false}, ended{false};
        std::mutex lock;
        KivPtr<CKivVideoListenChannel> channel;  // guarded by it
    };
    std::vector<std::unique_ptr<Host>> hosts;  // outlive the calls in which their channels end
    for (int round = 0; round < 6; ++round) {
        SCOPED_TRACE(round);
        Host& host = *hosts.emplace_back(std::make_unique<Host>());
        host.channel = MakeListenChannel();
        const KivPtr<PictureRecorder> shown(new PictureRecorder);
        // In odd rounds the consumer waits until the feeding side has let go, so the channel ends
        // on the decoder's thread. In even rounds `stack` is the last reference and goes at the
        // end of the round.
        const bool is_last = round % 2;  // the consumer's reference
        shown->on_picture = [&host, round, is_last](IKivVideoSample*) {
            const KivPtr<CKivVideoListenChannel> channel = host.Get();
            if (!channel) return;
            const int picture = ++host.pictures;
            // Changes the permission at every fourth picture: hardware is allowed at 4, 12, 16 and
            // 20, and taken away at 8 and 24.
            if (picture % 4 == 0) AllowHardware(*channel, picture % 16 == 8 ? 0 : kH264);
            KivListenStatistics statistics;
            uint32_t mode = 1;
            channel->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &statistics, sizeof(statistics));
            if (picture == 5) MakeListenChannel(1, KIV_CODEC_H264, 7)->Start();
            if (picture != 24) return;
            // Rounds 0 and 1 only give back the channel, 2 and 3 stop it first, 4 and 5 detach its
            // decoder first.
            if (round / 2 % 3 == 1) channel->Stop();
            if (round / 2 % 3 == 2) channel->DetachInterface(KIV_INTERFACE_DECODER);
            while (is_last && !host.stack_ended) std::this_thread::yield();
            const std::lock_guard guard(host.lock);
            // The callback's own `channel` still holds a reference. It was declared before the
            // guard and so goes after it, which means that the channel never ends under the lock.
            host.channel.Reset();
            host.ended = true;
        };
        KivPtr<CKivVideoListenChannel> stack = host.channel;
        const uint32_t on = 1;
        stack->SetParams(KIV_ENABLE_SUPERRES_1PT5, &on, nullptr, 0);
        stack->SetNotifySink(&host.heard);
        stack->AppendVideoDeliverer(shown.Get());
        AllowHardware(*stack);
        ASSERT_EQ(stack->Start(), ZEL_S_OK);
        // Goes on until the consumer has had its 24 pictures, with a bound that fits 16 bits and
        // ends a stuck round after some 40 seconds.
        for (uint16_t i = 0; i < 20'000 && host.pictures < 24; ++i) {
            stream.Feed(*stack, i, 100 + i * 33, i);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        ASSERT_GE(host.pictures, 24);
        if (is_last) stack.Reset();
        host.stack_ended = true;
        while (!host.ended) std::this_thread::yield();
    }
    // `ended` is set while the callback is still running, so the codecs' threads may be busy after
    // the last round.
    codecs.WaitForEnd();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
}

}  // namespace
}  // namespace kivtest
