#include <thread>

#include "CKivMFVideoCaptureDevice.h"
#include "KivDriverCall.h"
#include "MediaFoundationHost.h"

namespace kivtest {
namespace {

constexpr uint64_t kSecond = 1'000'000;
const KivTesting::Camera kCamera{.formats = {{.subtype = Letters("YUY2"), .width = 160, .height = 120},
                                             {.subtype = Letters("YUY2"), .width = 320, .height = 240}}};
const KivVideoFormat kSmall{.video_type = zel::ZelYUY2, .width = 160, .height = 120, .frame_rate = 30};
const KivVideoFormat kLarge{.video_type = zel::ZelYUY2, .width = 320, .height = 240, .frame_rate = 30};

class MFEngineTest : public testing::Test {
protected:
    MFEngineTest() {
        KivTesting::KeepLog(-1);
        KivTesting::SetTime(1000 * kSecond);
        KivTesting::SetCameras({kCamera});
        device = ListCameras(kMediaFoundation).at(0);
    }
    Engine Make(const KivVideoFormat& format) {
        Engine engine = MakeEngine(kMediaFoundation, device, &format);
        engine->SetSink(&sink);
        engine->AppendVideoDeliverer(consumer.Get());
        return engine;
    }
    std::vector<std::string> Hear(uint32_t seconds) {
        KivTesting::AdvanceTime(seconds * kSecond);
        std::vector<std::string> heard = sink.Take();
        for (std::string& note : heard) note.erase(0, note.find(' ') + 1);
        return heard;
    }

    MediaFoundationScope scope;
    EngineSink sink;
    const KivPtr<Consumer> consumer{new Consumer};
    Device device;
};

using Notes = std::vector<std::string>;

// What an earlier start saw says nothing of a later one.
TEST_F(MFEngineTest, EachStartIsJudgedByItsOwnPictures) {
    const Engine engine = Make(kSmall);
    const Notes good{"size 160x120", "type 5", "start 0"};
    const Notes again{"size 160x120", "start 0"};
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    EXPECT_EQ(Hear(1), good);
    engine->Stop();

    KivTesting::SilenceCamera(kCamera.instance, true);
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    EXPECT_EQ(Hear(5), Notes());
    EXPECT_EQ(Hear(1), Notes{"start 46024101"});
    engine->Stop();

    KivTesting::SilenceCamera(kCamera.instance, false);
    KivTesting::FailNext("OnReadSample", 0x80070005);
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    EXPECT_EQ(Hear(1), Notes{"start 46024102"});
    engine->Stop();

    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    EXPECT_EQ(engine->Start(false), ZEL_S_OK);
    EXPECT_EQ(Hear(1), again);
    engine->Stop();
}

// Two engines of one camera: whoever starts first has it, in the format that it was made for.
TEST_F(MFEngineTest, ASecondEngineWaitsItsTurn) {
    const Engine first = Make(kSmall);
    const Engine second = Make(kLarge);
    ASSERT_EQ(first->Start(false), ZEL_S_OK);
    EXPECT_EQ(second->Start(false), ZEL_E_VIDEO_CAMERA_BUSY);
    second->Stop();
    EXPECT_EQ(Hear(1), (Notes{"size 160x120", "type 5", "start 0"}));
    first->Stop();
    ASSERT_EQ(second->Start(false), ZEL_S_OK);
    EXPECT_EQ(Hear(1), (Notes{"size 320x240", "type 5", "start 0"}));
    second->Stop();

    // Another one of the same camera, as another program has it.
    const Device other = ListCameras(kMediaFoundation).at(0);
    const Engine third = MakeEngine(kMediaFoundation, other, &kSmall);
    ASSERT_EQ(first->Start(false), ZEL_S_OK);
    EXPECT_EQ(third->Start(false), ZEL_E_VIDEO_CAMERA_BUSY);
    first->Stop();
    EXPECT_EQ(third->Start(false), ZEL_S_OK);
    third->Stop();
}

// Switched off while the camera was being opened, and on again by another thread.
TEST_F(MFEngineTest, AStoppedStartDoesntHoldTheCamera) {
    struct Grabber final : torva::IKivMFVideoSampleGrabber {
        void SetAcceptedMediaType(const torva::KivMFMediaType&) override {}
        void OnReadDone(HRESULT) override {}
        void Transform(const torva::KivMFPicture&) override {}
        void OnReadLost(HRESULT) override {}
        bool IsOver() override { return over; }
        bool over = false;
    };
    const Engine engine = Make(kSmall);
    const auto opening = std::make_shared<Grabber>();
    auto& camera = static_cast<torva::CKivMFVideoCaptureDevice&>(*device).GetReaderSink();
    ASSERT_EQ(camera.StartCapture(kSmall, opening), S_OK);
    EXPECT_EQ(engine->Start(false), ZEL_E_VIDEO_CAMERA_BUSY);
    opening->over = true;
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    camera.StopCapture(opening.get());
    EXPECT_EQ(Hear(1), (Notes{"size 160x120", "type 5", "start 0"}));
    engine->Stop();
}

// Calls of the host end, whatever the driver does, and a late success changes nothing.
TEST_F(MFEngineTest, AHungDriverDoesntKeepTheHost) {
    const auto measure = [](const std::function<void()>& call) {
        std::atomic<uint64_t> lasted{0};
        CloseHandle(torva::KivBeginDriverThread([&] {
            const uint64_t begin = KivNowMs();
            call();
            lasted = KivNowMs() - begin;
        }));
        KivTesting::AdvanceTime(20 * kSecond);
        return lasted.load();
    };
    Engine engine = Make(kSmall);
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    EXPECT_EQ(Hear(1).size(), 3u);
    KivTesting::HangCamera(kCamera.instance, true);
    EXPECT_EQ(measure([&] { engine->Stop(); }), 10000u);
    KivTesting::HangCamera(kCamera.instance, false);
    EXPECT_TRUE(Hear(1).empty());
    consumer->Take();

    KivTesting::HangCamera(kCamera.instance, true);
    KivResult started = ZEL_S_OK;
    EXPECT_EQ(measure([&] { started = engine->Start(false); }), 15000u);
    EXPECT_EQ(started, ZEL_E_VIDEO_CAMERA);
    KivTesting::HangCamera(kCamera.instance, false);
    EXPECT_TRUE(Hear(1).empty());
    EXPECT_TRUE(consumer->Take().empty());
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    EXPECT_EQ(Hear(1), (Notes{"size 160x120", "start 0"}));
    engine->Stop();

    // A camera that was only asked for its formats is open, too.
    engine.Reset();
    device = ListCameras(kMediaFoundation).at(0);
    static_cast<torva::CKivMFVideoCaptureDevice&>(*device).GetReaderSink().SetMediaType(kSmall);
    KivTesting::HangCamera(kCamera.instance, true);
    EXPECT_EQ(measure([&] { device.Reset(); }), 1200u);
    KivTesting::HangCamera(kCamera.instance, false);
}

TEST_F(MFEngineTest, AnswersQuestions) {
    const Engine engine = Make(kSmall);
    uint64_t count = 1;
    int32_t intervals[4] = {};
    float rate = 1;
    EXPECT_EQ(engine->GetOption(torva::KIV_CAPTURE_OPTION_INTERVAL_STATS, intervals, sizeof(intervals)),
              ZEL_S_OK);
    EXPECT_EQ(intervals[0], INT32_MAX);
    EXPECT_EQ(intervals[3], INT32_MIN);
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    KivTesting::AdvanceTime(4 * kSecond);
    EXPECT_EQ(engine->GetOption(torva::KIV_CAPTURE_OPTION_FRAME_COUNT, &count, sizeof(count)), ZEL_S_OK);
    EXPECT_NEAR(count, 120, 2);
    EXPECT_EQ(count, consumer->Take().size());
    EXPECT_EQ(engine->GetOption(torva::KIV_CAPTURE_OPTION_INTERVAL_STATS, intervals, sizeof(intervals)),
              ZEL_S_OK);
    EXPECT_GE(intervals[0], 33);
    EXPECT_LE(intervals[1], 34);
    EXPECT_EQ(engine->GetOption(torva::KIV_CAPTURE_OPTION_CAPTURE_FPS, &rate, sizeof(rate)), ZEL_S_OK);
    EXPECT_NEAR(rate, 30, 0.5);
    EXPECT_EQ(engine->GetOption(torva::KIV_CAPTURE_OPTION_INTERVAL_STATS, intervals, 12), ZEL_E_INVALIDARG);
    EXPECT_EQ(engine->GetOption(0, &count, 1), ZEL_E_FAIL);

    // A stopped camera is still the same.
    engine->Stop();
    EXPECT_EQ(engine->GetOption(torva::KIV_CAPTURE_OPTION_FRAME_COUNT, &count, sizeof(count)), ZEL_S_OK);
    EXPECT_EQ(count, 0u);
    const char16_t* name = nullptr;
    ASSERT_EQ(device->GetUniqueName(&name), ZEL_S_OK);
    EXPECT_EQ(std::u16string(name),
              u"\\\\?\\usb#vid_046d&pid_0825&mi_00#6&2ab3f2c&0&0000"
              u"#{6994ad05-93ef-11d0-a3cc-00a0c9223196}\\global");
    EXPECT_EQ(engine->IsSameDevice(name), ZEL_S_OK);
}

TEST_F(MFEngineTest, CompressedPicturesAreDecoded) {
    KivTesting::SetCameras({{.formats = {{.subtype = Letters("MJPG"), .width = 90, .height = 66}}}});
    device = ListCameras(kMediaFoundation).at(0);
    const Engine engine = Make({.video_type = zel::ZelMJPG, .width = 90, .height = 66, .frame_rate = 30});
    const uint64_t begin = KivNowMs();
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    KivTesting::AdvanceTime(kSecond);
    engine->Stop();
    const auto pictures = consumer->Take();
    ASSERT_GE(pictures.size(), 25u);
    for (const PlainPicture& picture : pictures) {
        EXPECT_EQ(picture.format.video_type, zel::ZelI420);
        EXPECT_EQ(picture.format.width, 90u);
        EXPECT_EQ(picture.format.height, 66u);
        EXPECT_NEAR(picture.format.timestamp, begin + 1000 * (&picture - &pictures[0] + 1) / 30, 4);
    }
}

// The camera knows thirty a second alone.
TEST_F(MFEngineTest, NoMorePicturesComeThanWanted) {
    KivVideoFormat slow = kSmall;
    slow.frame_rate = 10;
    const Engine engine = Make(slow);
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    KivTesting::AdvanceTime(4 * kSecond);
    EXPECT_NEAR(consumer->Take().size(), 40, 3);
    engine->Stop();
}

// The engine's shut-down doesn't take the system away from a camera that is still open.
TEST_F(MFEngineTest, TheSystemStaysForTheLastCamera) {
    KivTesting::AdvanceTime(1);  // cameras of earlier tests may still be closing
    KivTesting::KeepLog(2);
    KivTesting::TakeLog();
    const auto is_shut_down = [] {
        return KivTesting::TakeLog().find("KivMFUnitInit() MFShutdown!") != std::string::npos;
    };
    Engine engine = Make(kSmall);
    ASSERT_EQ(engine->Start(false), ZEL_S_OK);
    torva::KivMFUninit();
    consumer->Take();
    KivTesting::AdvanceTime(kSecond);
    EXPECT_GE(consumer->Take().size(), 25u);
    engine->Stop();
    engine.Reset();
    KivTesting::AdvanceTime(1);
    EXPECT_FALSE(is_shut_down());
    EXPECT_TRUE(ListCameras(kMediaFoundation).empty());
    KivTesting::SetTime(UINT64_MAX);
    device.Reset();
    EXPECT_TRUE(is_shut_down());
}

// A host that holds a lock while it calls and takes it when it is called, stops in its own calls, and lets go
// of everything there.
TEST_F(MFEngineTest, HostsMayCallFromEverywhere) {
    KivTesting::SetTime(UINT64_MAX);
    std::recursive_mutex host;
    for (int round = 0; round < 20; ++round) {
        Engine engine;
        const KivPtr<Consumer> own(new Consumer);
        std::atomic<bool> done{false};
        own->on_picture = [&, round] {
            const std::lock_guard lock(host);
            if (round % 2 == 0 || !engine) return;
            engine->Stop();
            engine.Reset();
            done = true;
        };
        {
            const std::lock_guard lock(host);
            engine = MakeEngine(kMediaFoundation, device, &kSmall);
            engine->AppendVideoDeliverer(own.Get());
            ASSERT_EQ(engine->Start(false), ZEL_S_OK);
        }
        for (int wait = 0; wait < 60 && !done; ++wait) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            if (round % 2 == 0 && wait == 20 + round) break;
        }
        const std::lock_guard lock(host);
        if (engine) engine->Stop();
    }
}

}  // namespace
}  // namespace kivtest
