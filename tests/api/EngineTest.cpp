/*
 * Tests the engine as the keeper of numbered send and receive channels, and the channels in a call
 * between them. The engine finds a channel by the number it was made with and adds no reference of
 * its own: a channel lives as long as someone holds it, and its number is free again when the last
 * reference goes. Pictures run from a send channel over a direct link into a receive channel and
 * on to a counter, which stands for the window. The last tests let several threads make and drop
 * channels under the same numbers, also within callbacks.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <barrier>
#include <random>
#include <thread>

#include "CallNotes.h"
#include "CountReferences.h"
#include "EngineHost.h"
#include "HostEncoder.h"
#include "IKivMultiVideoProcessing.h"
#include "IKivVideoProcessing.h"
#include "IKivVideoProvider.h"
#include "IKivVideoTransport.h"
#include "KivSourceChannelConfig.h"
#include "KivTesting.h"
#include "MakeAllocator.h"

namespace kivtest {
namespace {

constexpr uint32_t kVideo = KIV_SOURCE_VIDEO;
// In this mode a receive channel gives its pictures on another thread than the sender's; with 0
// they come on the sender's.
constexpr uint32_t kOwnThread = 1;

KivPtr<IKivEngine> MakeEngine() {
    KivPtr<IKivEngine> engine;
    // ASSERT would need a void function, so a failure is only noted here and the caller goes on
    // with what it got.
    EXPECT_EQ(TorvaKivCreateEngine(engine.Out()), ZEL_S_OK);
    return engine;
}

KivPtr<IKivVideoSourceChannel> MakeSender(IKivEngine& engine, uint32_t source_id) {
    KivPtr<IKivVideoSourceChannel> channel;
    // With a number that already has a channel this gives the same one with one more reference.
    EXPECT_EQ(engine.CreateVideoSourceChannel(source_id, 0, kVideo, nullptr, channel.Out()), ZEL_S_OK);
    return channel;
}

KivPtr<IKivVideoListenChannel> MakeReceiver(IKivEngine& engine, uint32_t source_id,
                                            IKivVideoSampleAllocator* pool = nullptr,
                                            uint32_t thread_mode = kOwnThread,
                                            uint32_t video_type = zel::ZelI420) {
    KivPtr<IKivVideoListenChannel> channel;
    EXPECT_EQ(engine.CreateVideoListenChannel(source_id, thread_mode, video_type, KIV_CODEC_H264, 0, pool,
                                              channel.Out()),
              ZEL_S_OK);
    return channel;
}

// Within ten seconds.
template <class Condition>
bool Comes(Condition condition) {
    for (int i = 0; i < 10000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return condition();
}

class EngineTest : public testing::Test {
protected:
    KivTestScope m_scope;
};

TEST_F(EngineTest, KeepsWhatTheHostGivesIt) {
    const KivPtr<IKivEngine> engine = MakeEngine();
    uint32_t major = 0;
    // Starts at 9, so a minor number that GetVersion left unwritten would give 39 instead of 30.
    uint32_t minor = 9;
    EXPECT_EQ(engine->GetVersion(&major, &minor), ZEL_S_OK);
    EXPECT_EQ(major * 10 + minor, 30u);
    EXPECT_EQ(engine->GetVersion(nullptr, &minor), ZEL_E_INVALIDARG);
    // Any address will do as the sink, as the engine is only asked to give it back. The refused
    // null after it leaves it in place.
    EXPECT_EQ(engine->SetEngineSink(&major), ZEL_S_OK);
    EXPECT_EQ(engine->SetEngineSink(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(engine->GetEngineSink(), &major);
    EXPECT_FALSE(engine->GetEngineFlag());
    engine->SetEngineFlag(true);
    EXPECT_TRUE(engine->GetEngineFlag());
    EXPECT_EQ(engine->SetEngineContext(nullptr), ZEL_S_OK);
    EXPECT_TRUE(KivQuery<IKivEngine>(engine.Get()));
    EXPECT_EQ(engine->InitZelConfig(5, 1, 3), ZEL_S_OK);
    // The failure's own code, 1, doesn't come through: the engine answers with ZEL_E_FAIL.
    KivTesting::FailNext("InitZelConfig", 1);
    EXPECT_EQ(engine->InitZelConfig(5, 1, 3), ZEL_E_FAIL);
}

TEST_F(EngineTest, ANumberLeadsToOneChannel) {
    const KivPtr<IKivEngine> engine = MakeEngine();
    EXPECT_EQ(engine->CreateVideoListenChannel(1, 1, 0, 0, 0, nullptr, nullptr), ZEL_E_POINTER);
    EXPECT_EQ(engine->CreateVideoSourceChannel(1, 0, 0, nullptr, nullptr), ZEL_E_POINTER);
    // No channel was made above, and the two calls differ then: a listen channel that isn't there
    // counts as destroyed, a source channel as a failure.
    EXPECT_EQ(engine->DestroyVideoListenChannel(1), ZEL_S_OK);
    EXPECT_EQ(engine->DestroyVideoSourceChannel(1), ZEL_E_FAIL);

    // Runs for both kinds of channel. Number 1 gives the same channel twice and the count is 2,
    // one for each pointer, so the engine adds none.
    const auto check = [&](auto make, auto destroy) {
        auto first = make(*engine, 1);
        auto second = make(*engine, 1);
        EXPECT_EQ(first.Get(), second.Get());
        EXPECT_EQ(CountReferences(*first), 2u);
        // A new name changes nothing in the engine.
        first->SetSourceId(7);
        EXPECT_EQ(make(*engine, 1).Get(), first.Get());
        EXPECT_NE(make(*engine, 7).Get(), first.Get());

        (void)first.Detach();  // Destroy... releases it
        // Takes the reference that `first` gave up, which brings the count from 2 to 1; the
        // channel lives on through `second` but has lost its number.
        EXPECT_EQ(destroy(1), ZEL_S_OK);
        EXPECT_EQ(CountReferences(*second), 1u);
        const auto third = make(*engine, 1);
        EXPECT_NE(third.Get(), second.Get());
        second.Reset();
        // The old channel has just ended, after the new one took the number; its end may remove
        // only an entry that is still its own.
        EXPECT_EQ(make(*engine, 1).Get(), third.Get()) << "the old channel takes the new one's place along";
    };
    const auto make_receiver = [](IKivEngine& from, uint32_t id) { return MakeReceiver(from, id); };
    check(MakeSender, [&](uint32_t id) { return engine->DestroyVideoSourceChannel(id); });
    check(make_receiver, [&](uint32_t id) { return engine->DestroyVideoListenChannel(id); });
    EXPECT_EQ(engine->HandleKeyFrameLost(1), ZEL_E_FAIL) << "all references are gone";

    // A channel that can't get its thread must leave nothing behind, neither a pointer nor an
    // entry under its number.
    KivTesting::FailNext("AKoThread::Create", ZEL_E_OUTOFMEMORY);
    IKivVideoSourceChannel* channel = nullptr;
    EXPECT_EQ(engine->CreateVideoSourceChannel(1, 0, kVideo, nullptr, &channel), ZEL_E_FAIL);
    EXPECT_EQ(channel, nullptr);
    EXPECT_EQ(engine->HandleKeyFrameLost(1), ZEL_E_FAIL);
}

TEST_F(EngineTest, AHostMayUseAChannelInTheCallsThatItsEndMakes) {
    DirectLink link;
    const KivPtr<IKivEngine> engine = MakeEngine();
    // The pointer is plain, as DestroyVideoListenChannel releases the detached reference, here the
    // only one.
    IKivVideoListenChannel* const receiver = MakeReceiver(*engine, 1).Detach();
    receiver->SetRTPChannel(&link);
    ASSERT_EQ(receiver->Start(), ZEL_S_OK);
    int calls = 0;
    link.on_receiver_gone = [&] {
        ASSERT_EQ(++calls, 1);
        // The channel is already ending when this reference comes and goes; if its release counted
        // as a last one again, the channel would end twice and `calls` would reach 2.
        const KivPtr again(receiver);
        EXPECT_EQ(receiver->Stop(), ZEL_S_OK);
    };
    EXPECT_EQ(engine->DestroyVideoListenChannel(1), ZEL_S_OK);
    EXPECT_EQ(calls, 1);
}

TEST_F(EngineTest, ItsEndReleasesWhatWasNotDestroyed) {
    DirectLink link;
    KivPtr<IKivEngine> engine = MakeEngine();
    IKivVideoSourceChannel* const sender = MakeSender(*engine, 1).Detach();
    IKivVideoListenChannel* const receiver = MakeReceiver(*engine, 1).Detach();
    // These add a reference each, so two are held; the engine's end has to release the detached
    // one and leave 1.
    const KivPtr kept_sender(sender);
    const KivPtr kept_receiver(receiver);
    engine.Reset();
    EXPECT_EQ(CountReferences(*kept_sender), 1u);
    EXPECT_EQ(CountReferences(*kept_receiver), 1u);

    // They work without it.
    const KivPtr window(new PictureCounter);
    const auto pool = MakeAllocator();
    ASSERT_EQ(receiver->SetRTPChannel(&link), ZEL_S_OK);
    ASSERT_EQ(receiver->AppendVideoDeliverer(window.Get()), ZEL_S_OK);
    ASSERT_EQ(receiver->Start(), ZEL_S_OK);
    ASSERT_EQ(StartSending(*sender, link), ZEL_S_OK);
    uint32_t time = 1000;
    EXPECT_TRUE(ShowPictures(*sender, *pool, *window, 3, time));
}

TEST_F(EngineTest, PicturesAreProcessedOnTheirWay) {
    DirectLink link;
    const KivPtr<IKivEngine> engine = MakeEngine();
    const auto sender = MakeSender(*engine, 1);
    const auto receiver = MakeReceiver(*engine, 1);
    const KivPtr window(new PictureCounter);
    const auto pool = MakeAllocator();
    receiver->SetRTPChannel(&link);
    receiver->AppendVideoDeliverer(window.Get());
    ASSERT_EQ(receiver->Start(), ZEL_S_OK);
    ASSERT_EQ(StartSending(*sender, link), ZEL_S_OK);

    KivPtr<IKivVideoProcessing> pipeline;
    ASSERT_EQ(TorvaKivCreateVideoProcessing(zel::ZelI420, nullptr, pipeline.Out(), false), ZEL_S_OK);
    // The output's 4:3 is what counts: cut from 320x180 pictures and sent at height 180 it is 180
    // * 640 / 480 = 240 wide, as checked below.
    const KivVideoProcessParams params{.output = {.video_type = zel::ZelI420, .width = 640, .height = 480},
                                       .resize_method = KIV_RESIZE_CROP};
    ASSERT_EQ(pipeline->SetProcessParams(&params), ZEL_S_OK);
    const uint8_t on = 1;
    ASSERT_EQ(pipeline->SetOption(KIV_PROCESSING_OPTION_DETACH, &on, 1), ZEL_S_OK);
    ASSERT_EQ(KivQuery<IKivVideoProvider>(pipeline.Get())->AppendVideoDeliverer(sender.Get()), ZEL_S_OK);
    uint32_t time = 1000;
    EXPECT_TRUE(ShowPictures(*pipeline, *pool, *window, 3, time));
    EXPECT_EQ(window->width, 240u);

    KivPtr<IKivVideoSampleAllocator> adapter;
    ASSERT_EQ(CreateVideoSampleGpuAllocator({}, adapter.Out()), ZEL_S_OK);
    // The pipeline and the send channel each have to refuse a picture that isn't mapped and take
    // the same one once it is, until three more have reached the window.
    for (IKivVideoDeliverer* consumer :
         std::initializer_list<IKivVideoDeliverer*>{pipeline.Get(), sender.Get()}) {
        const int before = window->Count();
        // Some pictures may be left out on the way, so up to 300 are tried, with a wait of at most
        // 33 ms for each to arrive.
        for (int i = 0; i < 300 && window->Count() < before + 3; ++i) {
            const KivVideoFormat format{zel::ZelNV12, 320, 180, 30, time += 33, 0, 0};
            KivPtr<IKivVideoSample> picture;
            ASSERT_EQ(adapter->GetSample(&format, picture.Out(), false), ZEL_S_OK);
            ASSERT_EQ(consumer->DeliverImage(picture.Get()), ZEL_E_INVALIDARG) << "it isn't mapped";
            ASSERT_EQ(picture->MapToRead(), ZEL_S_OK);
            ASSERT_EQ(consumer->DeliverImage(picture.Get()), ZEL_S_OK);
            picture.Reset();  // whoever has it last ends the mapping
            window->WaitForMoreThan(window->Count(), 33);
        }
        EXPECT_GE(window->Count(), before + 3);
    }
    KivPtr<IKivMultiVideoProcessing> composite;
    ASSERT_EQ(TorvaKivCreateMultiVideoProcessing(zel::ZelI420, nullptr, composite.Out()), ZEL_S_OK);
    IKivVideoDeliverer* input = nullptr;
    ASSERT_EQ(composite->AddVideoStream(1, &input), ZEL_S_OK);
    const KivVideoFormat format{zel::ZelNV12, 320, 180, 30, time, 0, 0};
    KivPtr<IKivVideoSample> unmapped;
    ASSERT_EQ(adapter->GetSample(&format, unmapped.Out(), false), ZEL_S_OK);
    EXPECT_EQ(input->DeliverImage(unmapped.Get()), ZEL_E_INVALIDARG);

    KivPtr<IKivVideoListenChannel> refused;
    EXPECT_EQ(engine->CreateVideoListenChannel(2, kOwnThread, zel::ZelNV12, KIV_CODEC_H264, 0, adapter.Get(),
                                               refused.Out()),
              ZEL_E_FAIL)
        << "the engine can't write there";
}

// From before the library's start until after its end, with the pool that the engine takes for itself.
TEST_F(EngineTest, PicturesComeWheneverTheLibraryStartsAndEnds) {
    // Declared outside the block, so pool, window and the last picture outlive the engine, its
    // channels and the links.
    const auto pool = MakeAllocator();
    const KivPtr window(new PictureCounter);
    uint32_t time = 1000;
    {
        // Before the engine and the channels, which are given the links' plain addresses.
        DirectLink links[2];
        const KivPtr<IKivEngine> engine = MakeEngine();
        const auto connect = [&](uint32_t source_id, DirectLink& link) {
            auto receiver = MakeReceiver(*engine, source_id);
            receiver->SetRTPChannel(&link);
            receiver->AppendVideoDeliverer(window.Get());
            EXPECT_EQ(receiver->Start(), ZEL_S_OK);
            auto sender = MakeSender(*engine, source_id);
            EXPECT_EQ(StartSending(*sender, link), ZEL_S_OK);
            return std::pair(receiver, sender);
        };
        const auto early = connect(1, links[0]);
        EXPECT_TRUE(ShowPictures(*early.second, *pool, *window, 3, time)) << "before the start";
        // The first pair of channels was made before this start and the second comes after it;
        // both must go on when the library has ended.
        ASSERT_EQ(TorvaKivInit(0), ZEL_S_OK);
        const auto late = connect(2, links[1]);
        EXPECT_TRUE(ShowPictures(*early.second, *pool, *window, 3, time));
        EXPECT_TRUE(ShowPictures(*late.second, *pool, *window, 3, time));
        ASSERT_EQ(TorvaKivUninit(), ZEL_S_OK);
        EXPECT_TRUE(ShowPictures(*early.second, *pool, *window, 3, time)) << "after the end";
        EXPECT_TRUE(ShowPictures(*late.second, *pool, *window, 3, time));
        EXPECT_EQ(window->width, 320u);
    }
    // A picture outlives all of it.
    KivVideoFormat format{};
    // The newest picture is all that is left of the call, and its format must still be readable.
    ASSERT_TRUE(window->newest);
    EXPECT_EQ(window->newest->GetVideoFormat(&format), ZEL_S_OK);
    EXPECT_EQ(format.height, 180u);
    window->newest.Reset();
}

TEST_F(EngineTest, AReceiveChannelGivesPicturesAsItWasAskedTo) {
    const KivPtr<IKivEngine> engine = MakeEngine();
    // A pool of its own for the sender, so that its pictures don't count among the references to
    // the receiver's pool.
    const auto camera_pool = MakeAllocator();
    for (const uint32_t thread_mode : {0u, kOwnThread}) {
        SCOPED_TRACE(thread_mode);
        DirectLink link;
        std::atomic<std::thread::id> sending;
        // Runs on the thread that sends, so the window's thread can be compared with it.
        link.on_unit = [&] { sending = std::this_thread::get_id(); };
        const KivPtr window(new PictureCounter);
        const auto pool = MakeAllocator();
        const auto receiver = MakeReceiver(*engine, 1, pool.Get(), thread_mode, zel::ZelNV12);
        receiver->SetRTPChannel(&link);
        receiver->AppendVideoDeliverer(window.Get());
        ASSERT_EQ(receiver->Start(), ZEL_S_OK);
        const auto sender = MakeSender(*engine, 1);
        ASSERT_EQ(StartSending(*sender, link), ZEL_S_OK);
        uint32_t time = 1000;
        ASSERT_TRUE(ShowPictures(*sender, *camera_pool, *window, 2, time));
        EXPECT_EQ(window->video_type, zel::ZelNV12);
        EXPECT_EQ(window->thread.load() == sending.load(), thread_mode == 0);
        // The variable and the channel make two; any more come from pictures.
        EXPECT_GT(CountReferences(*pool), 2u) << "the pictures are of another pool";
    }
}

class Transport final : public CPnUnknown<IKivVideoTransport> {
public:
    KivResult OnEncodedUnit(const KivVideoFormat*, const uint8_t*, uint32_t length, uint32_t) override {
        bytes += length;
        return ZEL_S_OK;
    }
    // Needs no atomic, as units come within DeliverImage on the test's own thread.
    uint32_t bytes = 0;
};

TEST_F(EngineTest, ASendChannelWithAnApplicationTypeFeedsItsTransport) {
    const KivPtr<IKivEngine> engine = MakeEngine();
    const KivPtr transport(new Transport);
    KivPtr<IKivVideoSourceChannel> sender;
    KivTesting::KeepLog(2);
    ASSERT_EQ(engine->CreateVideoSourceChannel(1, 1, KIV_SOURCE_FILE, transport.Get(), sender.Out()), ZEL_S_OK);
    EXPECT_NE(KivTesting::TakeLog().find("eType=" + std::to_string(KIV_SOURCE_FILE)), std::string::npos);
    KivSourceChannelConfig config = KivDefaultSourceConfig();
    config.width = 320;
    config.height = 180;
    config.output_num = 1;
    config.outputs[0].kind = zel::ZelRelayedUnit;
    config.outputs[0].codec_type = KIV_CODEC_H264;
    config.outputs[0].width = 320;
    config.outputs[0].height = 180;
    ASSERT_EQ(sender->SetConfigParams(&config), ZEL_S_OK);
    ASSERT_EQ(sender->StartSend(), ZEL_S_OK);
    // Pool and picture are temporaries whose references here end with this statement; the check
    // after it doesn't wait.
    sender->DeliverImage(MakeCameraPicture(*MakeAllocator(), 320, 180, 1000).Get());
    EXPECT_GT(transport->bytes, 0u) << "within the call, on this thread";
}

// Codes nothing and notes what a channel asks of it.
class AskedEncoder final : public HostEncoder, public CallNotes {
public:
    KivResult EncodeKeyFrame(uint32_t, int32_t layer) override {
        return Note("key frame " + std::to_string(layer));
    }
    KivResult OnLTRRecoveryRequest(const uint8_t* request) override {
        return Note("recovery " + std::to_string(request[15]));
    }
    KivResult OnLTRMarkFeedback(const uint8_t* feedback) override {
        return Note("marking " + std::to_string(feedback[11]));
    }
};

TEST_F(EngineTest, IndicationsReachTheSendChannelOfTheirNumber) {
    KivTesting::SetTime(1'000'000'000);
    DirectLink link;
    const KivPtr<IKivEngine> engine = MakeEngine();
    const auto sender = MakeSender(*engine, 1);
    const auto pool = MakeAllocator();
    // Bytes 11 and 15 hold their own index. AskedEncoder notes just these, so `marking 11` and
    // `recovery 15` show that the message itself arrived, read at the right place.
    const uint8_t message[16]{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 11, 0, 0, 0, 15};
    const uint32_t words[4]{1, 2, 3, 4};

    using Notes = std::vector<std::string>;
    // `without_encoder` is the answer while the channel has no encoder yet; `asked` is what the
    // encoder has noted after the call and one more picture.
    struct Case {
        const char* what;
        std::function<KivResult(uint32_t source_id)> indicate;
        KivResult without_encoder;
        Notes asked;
    };
    const Case cases[] = {
        {"key frame",
         [&](uint32_t id) { return engine->HandleKeyFrameLost(id); },
         ZEL_E_POINTER,
         {"key frame 0"}},
        {"recovery",
         [&](uint32_t id) { return engine->RequestIndication(id, KIV_REQUEST_LTR_RECOVERY, message); },
         ZEL_E_POINTER,
         {"recovery 15"}},
        {"other request", [&](uint32_t id) { return engine->RequestIndication(id, 1, nullptr); }, ZEL_S_OK, {}},
        {"marking",
         [&](uint32_t id) { return engine->FeedbackIndication(id, KIV_FEEDBACK_LTR_MARKING, message); },
         ZEL_E_POINTER,
         {"marking 11"}},
        {"to the encoder",
         [&](uint32_t id) { return engine->FeedbackIndication(id, KIV_FEEDBACK_TO_ENCODER, message); },
         ZEL_E_POINTER,
         {}},
        {"other feedback",
         [&](uint32_t id) { return engine->FeedbackIndication(id, 5, nullptr); },
         ZEL_S_OK,
         {}},
        {"uplink", [&](uint32_t id) { return engine->UpdateUpLinkStat(id, words); }, ZEL_S_OK, {}},
    };
    for (const Case& one : cases) {
        // Number 2 has no channel, so all cases fail alike; number 1 has one, but it isn't sending
        // yet.
        EXPECT_EQ(one.indicate(2), ZEL_E_FAIL) << one.what;
        EXPECT_EQ(one.indicate(1), one.without_encoder) << one.what;
    }
    EXPECT_EQ(engine->UpdateUpLinkStat(1, nullptr), ZEL_E_INVALIDARG);
    // Peers may ask as often as they like: one of 30 is told.
    KivTesting::KeepLog(1);
    for (int i = 0; i < 30; ++i) engine->FeedbackIndication(1, KIV_FEEDBACK_TO_ENCODER, message);
    const std::string log = KivTesting::TakeLog();
    EXPECT_TRUE(log.starts_with("0 KIV CKivEngineImp::FeedbackIndication Fail, type=218lret=")) << log;
    EXPECT_EQ(std::ranges::count(log, '\n'), 1) << log;

    const KivPtr encoder(new AskedEncoder);
    // Attached before sending starts; from here on the cases that failed for want of an encoder
    // succeed.
    ASSERT_EQ(sender->AttachInterface(KIV_INTERFACE_ENCODER, encoder.Get()), ZEL_S_OK);
    ASSERT_EQ(StartSending(*sender, link), ZEL_S_OK);
    // Picture times are a thousandth of the clock's numbers: 1'000'000 goes with 1'000'000'000,
    // and each picture moves both by the same time.
    uint32_t time = 1'000'000;
    const auto show_picture = [&] {
        sender->DeliverImage(MakeCameraPicture(*pool, 320, 180, time += 1000).Get());
        KivTesting::AdvanceTime(1'000'000);
    };
    // The first picture may bring requests of its own, which the Take at the head of the loop
    // throws away.
    show_picture();
    for (const Case& one : cases) {
        encoder->Take();
        EXPECT_EQ(one.indicate(1), ZEL_S_OK) << one.what;
        // A request may wait in the channel until there is a picture to code, so one is sent
        // before the notes are read.
        show_picture();
        EXPECT_EQ(encoder->Take(), one.asked) << one.what;
    }
}

TEST_F(EngineTest, TwoThreadsThatMakeANumberAtOnceShareItsChannel) {
    const KivPtr<IKivEngine> engine = MakeEngine();
    constexpr int kRounds = 100;
    IKivVideoSourceChannel* senders[2]{};
    IKivVideoListenChannel* receivers[2]{};
    int differences = 0;
    // The completion runs when both threads have arrived and before either goes on. Both still
    // hold their channels, so the pointers compared belong to living ones, and nobody writes them
    // meanwhile. It must be noexcept, or std::barrier doesn't accept it.
    std::barrier together(
        2, [&]() noexcept { differences += senders[0] != senders[1] || receivers[0] != receivers[1]; });
    const auto run = [&](int which) {
        for (int i = 0; i < kRounds; ++i) {
            // Released at the end of each round, so the next one begins with the number free or
            // just being given up by the other thread.
            const auto sender = MakeSender(*engine, 1);
            const auto receiver = MakeReceiver(*engine, 1);
            senders[which] = sender.Get();
            receivers[which] = receiver.Get();
            together.arrive_and_wait();
        }
    };
    std::thread other(run, 1);
    run(0);
    other.join();
    EXPECT_EQ(differences, 0);
    EXPECT_EQ(engine->HandleKeyFrameLost(1), ZEL_E_FAIL);
}

// Does the same in everything that it hears.
class CalledHost final : public IKivVideoSourceChannelNotifySink, public IKivVideoListenChannelNotifySink {
public:
    explicit CalledHost(std::function<void()> on_call) : m_on_call(std::move(on_call)) {}

    KivResult OnSourceParameterChanged(uint32_t, uint32_t, uint64_t) override { return Heard(); }
    KivResult OnRequiredBandwidthChanged(uint32_t, uint32_t, uint32_t) override { return Heard(); }
    KivResult OnCaptureFormatChanged(const KivCameraCapability*) override { return Heard(); }
    KivResult OnMinutePassed() override { return Heard(); }
    KivResult OnContentTypeChanged(uint32_t, uint64_t, uint32_t) override { return Heard(); }
    KivResult OnDenoiseBypassed(bool) override { return Heard(); }
    KivResult OnAV1RGBEncoding(bool) override { return Heard(); }
    KivResult OnNewShareDpcStatus(uint32_t, uint64_t) override { return Heard(); }
    KivResult OnBitRates(uint32_t, uint32_t) override { return Heard(); }
    KivResult OnKeyFrameStatistics(uint32_t, uint32_t, uint32_t) override { return Heard(); }
    KivResult OnEncoderFailure(uint32_t, uint32_t) override { return Heard(); }
    KivResult NotifyStreamBandwidthChanged(uint32_t, const KivStreamBandwidth*) override { return Heard(); }
    KivResult OnEncodeLimit(uint32_t, uint32_t, uint32_t) override { return Heard(); }

    KivResult OnRequestKeyFrame(uint32_t, uint32_t, uint8_t, uint8_t*) override { return Heard(); }
    KivResult OnRenderBlocked(uint32_t, bool, uint32_t) override { return Heard(); }
    KivResult OnParsedNalUnit(const KivVideoFormat*, const uint8_t*, uint32_t, uint8_t, uint32_t) override {
        return Heard();
    }
    KivResult OnRenderIndication(uint32_t) override { return Heard(); }
    KivResult OnStreamNotify(uint32_t, uint32_t, uint32_t) override { return Heard(); }
    KivResult OnKeyFrameRequestTimeout() override { return Heard(); }
    KivResult OnOcrResult(uint32_t, int32_t, uint32_t, const KivOcrRecord*) override { return Heard(); }
    KivResult OnChannelEvent(uint32_t, uint32_t) override { return Heard(); }
    KivResult OnVideoOverlapShareFramePos(const int32_t[7], const int32_t*) override { return Heard(); }
    KivResult OnDetectFlickering(bool, uint32_t, uint32_t, uint32_t) override { return Heard(); }

private:
    // Runs on whatever thread the channel calls from, perhaps on several at once, so the function
    // must bear that.
    KivResult Heard() {
        m_on_call();
        return ZEL_S_OK;
    }

    const std::function<void()> m_on_call;
};

TEST_F(EngineTest, ManyThreadsOnTheSameNumbers) {
    KivTesting::KeepLog(-1);  // nothing: most calls find no channel
    const auto pool = MakeAllocator();
    const KivPtr window(new PictureCounter);
    DirectLink links[2];
    std::atomic<uint32_t> calls{0};
    KivPtr<IKivEngine> engine = MakeEngine();
    std::atomic<uint32_t> heard{0};
    // Calls back into the engine from within a channel's own callback. Count 7 asks about number 2
    // and returns; count 8 asks about number 1 and also makes and drops both of its channels.
    const auto call_engine = [&] {
        const uint32_t count = ++heard;
        const uint32_t number = count % 2 + 1;
        const uint32_t words[4]{};
        engine->HandleKeyFrameLost(number);
        engine->UpdateUpLinkStat(number, words);
        if (count % 8 != 0) return;
        MakeSender(*engine, number);  // perhaps the last reference goes here
        MakeReceiver(*engine, number);
    };
    CalledHost host(call_engine);
    // If the engine called a channel under a lock that these calls need too, two threads could
    // block each other here.
    for (DirectLink& link : links) link.on_unit = call_engine;  // with the encoder lock held
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);

    const auto run = [&](uint32_t seed) {
        std::minstd_rand random(seed);
        const auto choose = [&](uint32_t count) { return (random() >> 8) % count; };
        uint32_t time = 1000;
        // After the second is over it goes on until there was a callback and a unit on a link,
        // without which the test would have shown little.
        while (std::chrono::steady_clock::now() < end || heard == 0 || links[0].units + links[1].units == 0) {
            const uint32_t number = choose(2) + 1;
            DirectLink& link = links[number - 1];
            const auto sender = MakeSender(*engine, number);
            const auto receiver = MakeReceiver(*engine, number, pool.Get());
            sender->SetNotifySink(&host);
            receiver->SetNotifySink(&host);
            // About half of the rounds send; the others only make and drop channels, which may be
            // in use by another thread at that moment.
            if (choose(2) == 0) {
                receiver->AppendVideoDeliverer(window.Get());
                receiver->SetRTPChannel(&link);
                receiver->Start();
                StartSending(*sender, link);
                for (uint32_t i = choose(5); i > 0; --i) {
                    sender->DeliverImage(MakeCameraPicture(*pool, 320, 180, time += 33).Get());
                    std::this_thread::sleep_for(std::chrono::milliseconds(choose(10)));
                }
            }
            // A random name from 0 to 2 must not lead the engine astray, as it goes by the number
            // a channel was made with.
            sender->SetSourceId(choose(3));
            receiver->SetSourceId(choose(3));
            const uint8_t message[16]{};
            // Up to 19 rounds, where either number may have a channel or none; the answers are
            // ignored.
            for (uint32_t i = choose(20); i > 0; --i, ++calls) {
                const uint32_t to = choose(2) + 1;
                engine->HandleKeyFrameLost(to);
                engine->RequestIndication(to, KIV_REQUEST_LTR_RECOVERY, message);
                engine->FeedbackIndication(to, KIV_FEEDBACK_LTR_MARKING, message);
            }
        }
    };
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < 6; ++i) threads.emplace_back(run, i + 1);
    for (std::thread& thread : threads) thread.join();
    EXPECT_GT(calls, 0u);

    // Those that ended in a call of their own go a little later.
    EXPECT_TRUE(Comes([&] { return links[0].references + links[1].references == 0; }));
    // Only now, as a channel that is still ending might keep its link and its number.
    for (const uint32_t number : {1, 2}) EXPECT_EQ(engine->HandleKeyFrameLost(number), ZEL_E_FAIL);
    // Detached, so that the pointer doesn't release it again; 0 shows that no channel or thread
    // still holds the engine.
    EXPECT_EQ(engine.Detach()->Release(), 0u);
    // The newest picture holds a reference to the pool, which would keep the count below above 1.
    window->newest.Reset();
    EXPECT_TRUE(Comes([&] { return CountReferences(*pool) == 1; }));
}

}  // namespace
}  // namespace kivtest
