/*
 * Sends drawn pictures through a send channel under a mocked clock and judges what comes out at
 * two places: the appended preview, which is handed the channel's samples, and the RTP stack,
 * whose bytes are decoded again. A test sets parameters and viewers, calls StartSend, then takes
 * turns between delivering a picture and Wait, which moves m_now and the mocked clock together.
 * Numbers drawn into the pictures, or scenes that can be drawn alike at any size, tie a result to
 * its source. The fixture's destructor finally checks that no sample is still held.
 */
#include <gtest/gtest.h>

#include <numbers>
#include <thread>

#include "ColorPicture.h"
#include "SendHost.h"
#include "StoreReports.h"

namespace kivtest {
namespace {

// The order of the members counts: m_scope is built first and destroyed last, so it surrounds the
// pool's whole life. The constructor's body runs after both and sets the mocked clock to 50000 ms,
// given in microseconds.
class RoadTest : public testing::Test {
protected:
    RoadTest() { KivTesting::SetTime(m_now * 1000); }
    ~RoadTest() override {
        // Detach takes the reference out of m_pool, so that its destructor doesn't release it a
        // second time. The test body's channels and samples are gone by now, and a count above 0
        // means that somebody still holds on.
        EXPECT_EQ(m_pool.Detach()->Release(), 0u);  // every sample is back
    }

    // What was delivered has then been coded or dropped.
    void Wait(uint32_t milliseconds) {
        // m_now counts milliseconds and the mocked clock microseconds, so 33 becomes 33000. Moving
        // one without the other would tear the time stamps made from m_now away from the channel's
        // time.
        m_now += milliseconds;
        KivTesting::AdvanceTime(milliseconds * 1000);
    }

    KivTestScope m_scope;
    uint64_t m_now = 50000;  // ms
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

constexpr int kPeriod = 33;  // ms

// Whatever the source's clock does, the stream's rises at the pace of the pictures, and each picture is dropped
// or shown in its order.
TEST_F(RoadTest, PicturesAreDroppedOrShownInOrder) {
    struct Clock final : IKivAVSyncSourceController {
        // The channel calls this itself. The join doesn't return before another thread has got
        // through SetParams of the same channel, so a channel that asked while holding the lock of
        // its settings would hang here.
        uint32_t GetTimeStamp() override {
            // Whoever is asked may hold what another thread needs to get a setting done.
            std::thread([this] { channel->SetParams(KIV_ENTROPY_MODE, &off, nullptr, 0); }).join();
            return time;
        }
        IKivVideoSourceChannel* channel = nullptr;
        const uint32_t off = 0;
        std::atomic<uint32_t> time = 0;
    };
    const int count = PictureCount(60);
    constexpr uint32_t shown_width = 320;
    const struct {
        const char* clock;
        // Turns the time passed into what the source claims. With 60 pictures, picture 29 gets 957
        // + 100000 = 100957 and picture 30 gets 990 + 40000 = 40990. With passed - 1000, picture
        // 30 gets 4294967286 and picture 31 gets 23.
        uint32_t (*read)(uint32_t passed, bool late);  // late: in the second half
        bool turns;                                    // a phone in somebody's hand
        bool with_sound;
    } cases[] = {
        {"falls back by a minute", [](uint32_t passed, bool late) { return passed + (late ? 40000 : 100000); },
         false, false},
        {"wraps around", [](uint32_t passed, bool) { return passed - 1000; }, false, false},
        {"tells how the camera is turned, falls back",
         [](uint32_t passed, bool late) { return passed + (late ? 40000 : 100000); }, true, false},
        {"is the sound's, falls back, is missing once",
         [](uint32_t passed, bool late) { return passed == 43 * kPeriod ? 0 : passed + (late ? 2000 : 7000); },
         false, true},
    };
    for (const auto& run : cases) {
        SCOPED_TRACE(run.clock);
        const uint32_t id = 9;
        uint64_t identity = uint64_t{1} << 32 | id;
        // Declared before the call, so that it outlives the channel that keeps asking it.
        Clock sound;
        SendCall call;
        ASSERT_EQ(call.channel->SetParams(KIV_ZEL_IDENTITY, nullptr, &identity, sizeof(identity)), ZEL_S_OK);
        const uint32_t turns = run.turns;
        ASSERT_EQ(call.channel->SetParams(KIV_ROTATION_IN_TIMESTAMP, &turns, nullptr, 0), ZEL_S_OK);
        sound.channel = call.channel.Get();
        if (run.with_sound) call.channel->SetAVSyncSourceController(&sound);
        ASSERT_EQ(SetViewers(*call.channel, {{7, shown_width, shown_width * 9 / 16, 2500000}}), ZEL_S_OK);
        std::vector<int> coded;
        const KivPtr<Preview> preview(new Preview([&](IKivVideoSample* sample) {
            coded.push_back(static_cast<int>(ReadNumber(ReadSample(sample))));
        }));
        call.channel->AppendVideoDeliverer(preview.Get());
        ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);

        Picture scene = MakePicture(480, 270, 0);
        // The camera turns by a quarter every 8 pictures: 0 to 7 are upright, 8 to 15 turned once,
        // and 32 starts again at 0.
        const auto turned = [&](int number) { return run.turns ? number / 8 % 4 : 0; };
        // Pictures 0, 1 and 2 arrive at the same mocked moment, as do 10, 11 and 12. Of such a
        // group the last is the one that must be coded; the others may be dropped.
        const auto hurried = [](int number) { return number % 10 < 2; };  // the next one comes at once
        for (int i = 0; i < count; ++i) {
            DrawNumber(scene, i);
            uint32_t time = run.read(i * kPeriod, i >= count / 2);
            // The two lowest bits carry the quarter turns. Picture 17 has 561 + 100000 = 100561,
            // which is cut to 100560 and becomes 100562 with its two turns.
            if (run.turns) time = (time & ~3u) | turned(i);
            sound.time = time;
            // With sound, every picture carries the same time 1, so the pace that is checked below
            // can't come from the pictures themselves.
            call.Deliver(scene, run.with_sound ? 1 : time);
            if (!hurried(i)) Wait(kPeriod);
        }
        EXPECT_EQ(KivReadStatistics(1, id, "SetDeliveredFrames"), std::vector<double>(1, count));
        EXPECT_EQ(KivReadStatistics(1, id, "SetInputFrames"), std::vector<double>(1, coded.size()));
        call.channel->StopSend();

        // With less_equal, equal neighbours count as unsorted, so this also fails when a picture
        // was coded twice.
        EXPECT_TRUE(std::ranges::is_sorted(coded, std::less_equal()));
        for (int i = 0; i < count; ++i) {
            EXPECT_TRUE(hurried(i) || std::ranges::count(coded, i)) << i;
        }

        const std::vector<RtpStack::Received>& pictures = call.rtp.received[7];
        ASSERT_GT(pictures.size(), count / 2u);
        Judge judge;
        int first_number = 0;
        int last_number = -1;
        // One less than the first time stamp, so that the first picture passes the comparison in
        // the loop, too.
        uint32_t last_time = pictures[0].time_stamp - 1;
        for (const RtpStack::Received& picture : pictures) {
            EXPECT_EQ(picture.codec, KIV_RTP_H264);
            // The signed difference lets the stream's time wrap: from 4294967290 to 27 is a step
            // of 33, though the number is smaller.
            EXPECT_GT(static_cast<int32_t>(picture.time_stamp - last_time), 0);
            last_time = picture.time_stamp;
            const std::optional<Picture> shown = judge.Decode(picture.bytes);
            ASSERT_TRUE(shown);
            EXPECT_EQ(shown->width, static_cast<int>(shown_width));
            const int number = static_cast<int>(ReadNumber(*shown));
            EXPECT_GT(number, last_number);
            if (last_number < 0) first_number = number;
            last_number = number;
            EXPECT_EQ(picture.quarter_turns, turned(number)) << number;
        }
        EXPECT_GT(last_number, count - 5);  // the encoder leaves some out
        // The source's jump must not show here. Had the fall of a minute reached the stream, the
        // span would be off by some 60000 ms, while 330 are allowed.
        EXPECT_NEAR(last_time - pictures[0].time_stamp, (last_number - first_number) * kPeriod, 10 * kPeriod);
        call.channel.Reset();
        EXPECT_EQ(call.rtp.references, 0);
    }
}

// Its host finds out why most of its pictures are missing.
TEST_F(RoadTest, ASourceWhoseTimeStandsStillIsToldOnce) {
    // The loop delivers 75 pictures within 2.5 seconds. A clock in seconds then has just the
    // values 0, 1 and 2, and one that counts pictures rises by 1 where 33 ms have passed. Both
    // count as standing still, though neither is constant.
    const struct {
        const char* clock;
        uint32_t (*read)(uint32_t passed);
        int lines;
    } cases[] = {
        {"in milliseconds", [](uint32_t passed) { return passed; }, 0},
        {"constant", [](uint32_t) { return 7u; }, 1},
        {"in seconds", [](uint32_t passed) { return passed / 1000; }, 1},
        {"in whole seconds", [](uint32_t passed) { return passed / 1000 * 1000; }, 1},
        {"counts pictures", [](uint32_t passed) { return passed / kPeriod; }, 1},
    };
    const Picture scene = MakePicture(320, 180, 0);
    for (const auto& source : cases) {
        SCOPED_TRACE(source.clock);
        SendCall call;
        ASSERT_EQ(SetViewers(*call.channel, {{1, 320, 180, 500000}}), ZEL_S_OK);
        ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
        KivTesting::KeepLog(1);
        for (int i = 0; i < 75; ++i) {
            call.Deliver(scene, source.read(i * kPeriod));
            Wait(kPeriod);
        }
        const std::string log = KivTesting::TakeLog();
        int lines = 0;
        // Counts the message in the log. Stepping one character on after a hit keeps find from
        // returning the same place for ever.
        for (size_t at = 0; (at = log.find("time stamps stand still", at)) != log.npos; ++at) ++lines;
        EXPECT_EQ(lines, source.lines);
        EXPECT_EQ(call.rtp.received[1].size() > 50, source.lines == 0);
    }
}

// Tells every place of a picture, whatever its size.
void DrawScene(PictureAccess picture) {
    // An odd width or height is taken as the even one below it, so the last column of 1279 lies
    // just past the end of the scale. Both sizes must be at least 2, because they divide below.
    const uint32_t width = picture.width & ~1u, height = picture.height & ~1u;
    std::vector<int> waves;
    // One full wave in 1024 steps, from -40 to 40. The factors below fit whole waves into the
    // scale of 8192: 5/8 gives 5 waves, 9/8 gives 9.
    for (int i = 0; i < 1024; ++i)
        waves.push_back(static_cast<int>(std::lround(40 * std::sin(i * std::numbers::pi / 512))));
    for (uint32_t y = 0; y < picture.height; ++y) {
        for (uint32_t x = 0; x < picture.width; ++x) {
            // Takes the middle of the pixel, so a place has the same value at any size. The first
            // pixel of 320 gets 12; the first two of 640, which cover the same place, get 6 and
            // 19.
            const uint32_t right = (x * 2 + 1) * 4096 / width, down = (y * 2 + 1) * 4096 / height;  // of 8192
            // The first two values stay between 40 and 208 and the third between 70 and 150, so
            // none is clipped and the comparison of sizes holds everywhere.
            picture.Set(x, y,
                        {static_cast<int>(60 + right / 64) + waves[down * 5 / 8 % 1024] / 2,
                         static_cast<int>(60 + down / 64) + waves[right * 9 / 8 % 1024] / 2,
                         110 + waves[(right + down) * 3 / 8 % 1024]});
        }
    }
}

// The access is a view of the scene's own planes, so drawing through it fills the picture that is
// returned. The two colour planes have half the width as their stride.
Picture SceneOf(int width, int height) {
    Picture scene(width, height);
    PictureAccess access(zel::ZelI420, width, height);
    for (int plane = 0; plane < 3; ++plane) {
        access.planes[plane] = scene.Plane(plane);
        access.strides[plane] = plane ? width / 2 : width;
    }
    DrawScene(access);
    return scene;
}

double GetPsnr(const Picture& a, const Picture& b) {
    const auto width = static_cast<uint32_t>(a.width), height = static_cast<uint32_t>(a.height);
    // Half as many rows again take in both colour planes: 640 by 360 is compared as 540 rows, of
    // which the last 180 are colour. A wrong colour thus lowers the result as a wrong brightness
    // does.
    return GetLumaPsnr(a, b, {0, 0, width, height * 3 / 2});  // the colours lie below
}

// What a road makes of the pixels.
class RoadPicturesTest : public RoadTest {};

// A source of any type may change what its pictures are from one to the next.
TEST_F(RoadPicturesTest, AllKindsOfPicturesAreShownWhole) {
    // The viewer's 640 by 360 holds for upright pictures with its sides swapped, so 720 by 1280
    // becomes 360 by 640. A picture of 4:3 keeps its shape: 640 by 480 becomes 480 by 360. Smaller
    // ones aren't enlarged.
    const struct {
        uint32_t video_type;
        int width;
        int height;
        int shown_width;
        int shown_height;
        bool camera_only;  // the others are taken for 16:9
    } kinds[] = {
        {zel::ZelI420, 1280, 720, 640, 360, false},
        {zel::ZelI420, 360, 640, 360, 640, false},  // the camera was turned
        {zel::ZelNV12, 1279, 719, 640, 360, false},
        {zel::ZelNV12, 640, 480, 480, 360, true},
        {zel::ZelBGRA32, 640, 360, 640, 360, false},
        {zel::ZelRGB24Flip, 720, 1280, 360, 640, false},
        {zel::ZelRGBPlanar, 1280, 720, 640, 360, false},
        {zel::ZelYUY2, 320, 180, 320, 180, false},
        {zel::ZelI420, 1281, 720, 640, 360, false},
    };
    constexpr int kLength = 2;  // pictures of a kind
    std::vector<KivPtr<IKivVideoSample>> samples;
    std::vector<Picture> scenes;  // as they are shown
    for (const auto& kind : kinds) {
        const KivVideoFormat format{.video_type = kind.video_type,
                                    .width = static_cast<uint32_t>(kind.width),
                                    .height = static_cast<uint32_t>(kind.height)};
        ASSERT_EQ(m_pool->GetSample(&format, samples.emplace_back().Out(), false), ZEL_S_OK);
        DrawScene(PictureAccess(samples.back().Get()));
        // Drawn directly at the size that is shown instead of scaled down, so the expectation
        // doesn't depend on any scaler.
        scenes.push_back(SceneOf(kind.shown_width, kind.shown_height));
    }
    for (const KivVideoSourceType source : {KIV_SOURCE_VIDEO, KIV_SOURCE_SVS, KIV_SOURCE_SHARE,
                                            KIV_SOURCE_AVATAR, KIV_SOURCE_FILE, KIV_SOURCE_SHARE_HIGH_FPS}) {
        SCOPED_TRACE(source);
        SendCall call(source);
        ASSERT_EQ(SetViewers(*call.channel, {{1, 640, 360, 1500000}}), ZEL_S_OK);
        std::vector<uint32_t> times;
        const KivPtr<Preview> preview(new Preview([&](IKivVideoSample* sample) {
            KivVideoFormat format;
            sample->GetVideoFormat(&format);
            times.push_back(format.timestamp);
        }));
        call.channel->AppendVideoDeliverer(preview.Get());
        ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
        std::vector<RtpStack::Received>& pictures = call.rtp.received[1];
        Judge judge;
        for (size_t i = 0; i < std::size(kinds); ++i) {
            const auto& kind = kinds[i];
            if (kind.camera_only && source != KIV_SOURCE_VIDEO) continue;
            SCOPED_TRACE(i);
            if (source != KIV_SOURCE_VIDEO) {  // a camera tells by its pictures
                KivSourceInfo info{source, kind.width, kind.height, 30};
                ASSERT_EQ(call.channel->SetParams(KIV_SOURCE_INFO, nullptr, &info, sizeof(info)), ZEL_S_OK);
            }
            for (int k = 0; k < kLength; ++k) {
                KivVideoFormat format;
                samples[i]->GetVideoFormat(&format);
                // The samples are shared by all sources and kinds of this test, so each delivery
                // needs a fresh time.
                format.timestamp = static_cast<uint32_t>(m_now);
                samples[i]->SetVideoFormat(&format);
                ASSERT_EQ(call.channel->DeliverImage(samples[i].Get()), ZEL_S_OK);
                Wait(kPeriod);
            }
            EXPECT_EQ(pictures.size(), static_cast<size_t>(kLength));
            // The exchange empties the list, so the count above starts from 0 again for the next
            // kind.
            for (const RtpStack::Received& picture : std::exchange(pictures, {})) {
                const std::optional<Picture> shown = judge.Decode(picture.bytes);
                ASSERT_TRUE(shown);
                ASSERT_EQ(shown->width, kind.shown_width);
                ASSERT_EQ(shown->height, kind.shown_height);
                EXPECT_GT(GetPsnr(scenes[i], *shown), 36);
            }
        }
        const bool shared = source == KIV_SOURCE_SHARE || source == KIV_SOURCE_SHARE_HIGH_FPS;
        EXPECT_EQ(call.rtp.codecs[1], shared ? KIV_RTP_H264 : KIV_RTP_NO_CODEC);  // a camera's never changes
        // The same picture again. Its time is changed for this channel alone, and where the source doesn't
        // answer for it.
        ASSERT_EQ(call.channel->DeliverImage(samples.back().Get()), ZEL_S_OK);
        Wait(kPeriod);
        // The sample was last stamped two waits ago: stamped at 50000, the clock now shows 50066,
        // and 66 less is the stamp it must still have. The preview saw 50001 for the repeated
        // picture, or 50000 from KIV_SOURCE_SVS.
        const auto time = static_cast<uint32_t>(m_now - 2 * kPeriod);
        EXPECT_EQ(times.back(), source == KIV_SOURCE_SVS ? time : time + 1);
        KivVideoFormat format;
        samples.back()->GetVideoFormat(&format);
        EXPECT_EQ(format.timestamp, time);
    }
}

// A camera's pictures that are made smaller lose their noise, too.
TEST_F(RoadPicturesTest, SmallerPicturesAreDenoised) {
    Picture wall(1280, 720);
    std::ranges::fill(wall.data, 128);
    const Picture small_wall = Halve(wall);
    std::vector<Picture> pictures;
    for (int i = 0; i < 8; ++i) pictures.push_back(AddNoise(wall, 8, i));
    const auto get_psnr = [&](uint32_t disabled, uint32_t scene_change) {
        SendCall call;
        const KivCameraCapability camera{zel::ZelI420, 1280, 720, 30, 30};
        KivCameraCapability chosen;
        call.channel->SetCaptureCameraCapability(1, &camera);
        EXPECT_EQ(call.channel->GetCaptureCapability(1, &camera, &chosen), ZEL_S_OK);
        call.channel->SetParams(KIV_DISABLE_DENOISE, &disabled, nullptr, 0);
        call.channel->SetParams(KIV_SCENE_CHANGE_TYPE, nullptr, &scene_change, sizeof(scene_change));
        SetViewers(*call.channel, {{1, 640, 360, 800000}});
        // Overwritten by each previewed picture, so the result is that of the last one, by when a
        // filter that works across pictures has had the earlier ones to learn from.
        double psnr = 0;
        const KivPtr<Preview> preview(
            new Preview([&](IKivVideoSample* sample) { psnr = GetLumaPsnr(ReadSample(sample), small_wall); }));
        call.channel->AppendVideoDeliverer(preview.Get());
        call.channel->StartSend();
        for (const Picture& picture : pictures) {
            call.Deliver(picture, m_now);
            Wait(kPeriod);
        }
        // Stays 0 if the preview was never called, which would otherwise pass for a very bad
        // picture.
        EXPECT_GT(psnr, 0);
        return psnr;
    };
    const double denoised = get_psnr(false, 0);
    EXPECT_GT(denoised, get_psnr(true, 0) + 3);
    EXPECT_GT(denoised, get_psnr(false, 3) + 3);  // each picture for itself
}

// A shared picture that is too large one way only goes out as it is. The host hears once that this goes on.
TEST_F(RoadTest, PicturesThatDoNotFitAreTold) {
    SendCall call(KIV_SOURCE_SHARE);
    // The window has the shape 16:9. At 320 by 200 the width fits and the height is 20 rows too
    // large, while 640 by 360 is too large both ways and can simply be halved.
    KivSourceInfo window{KIV_SOURCE_SHARE, 320, 180, 5};
    call.channel->SetParams(KIV_SOURCE_INFO, nullptr, &window, sizeof(window));
    SetViewers(*call.channel, {{1, 320, 180, 300000}});
    const std::string notice = "failure " + std::to_string(ZEL_E_SEND_STALLED) + " 0";
    // The counts in told add up over the steps. Twice 14 seconds with a fitting picture between
    // them tell nothing, but 14 and 20 seconds in a row do. The picture of 640 by 360 ends that
    // run, so the next 17 seconds bring a second notice.
    const struct {
        int width;
        int height;
        int seconds;
        int told;
    } steps[] = {{320, 200, 14, 0}, {320, 180, 1, 0}, {320, 200, 14, 0},
                 {320, 200, 20, 1}, {640, 360, 1, 1}, {320, 200, 17, 2}};
    call.channel->StartSend();
    for (const auto& step : steps) {
        for (int i = 0; i < step.seconds; ++i) {
            call.Deliver(MakePicture(step.width, step.height, 1), m_now);
            Wait(1000);
        }
        EXPECT_EQ(call.notices.Count(notice), step.told) << &step - steps;
    }
    EXPECT_EQ(call.notices.Count("bypass"), 0);  // only cameras have noise
}

}  // namespace
}  // namespace kivtest
