#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <cmath>
#include <future>
#include <thread>

#include "CameraUser.h"
#include "FindHosts.h"
#include "KivCameras.h"
#include "KivTesting.h"
#include "OutgoingStream.h"
#include "Participant.h"
#include "Screen.h"

namespace {

using namespace torva;
using namespace std::chrono_literals;

// Somebody who sways before a wall of red and green stripes. Nothing else here has such colours, nor has the
// wall when it is blurred.
class StripedRoom final : public PictureSource {
public:
    StripedRoom() : PictureSource(KIV_SOURCE_VIDEO) {}

private:
    void Draw(uint64_t number) override {
        constexpr uint32_t kStripe = 16;
        for (uint32_t x = 0; x < kWidth; x += kStripe) {
            Fill(x, 0, kStripe, kHeight, {120, 128, static_cast<uint8_t>(x / kStripe % 2 ? 16 : 240)});
        }
        const int x = 640 + static_cast<int>(90 * std::sin(static_cast<double>(number) / kFrameRate));
        DrawEllipse(x, 500, 55, 90, {150, 110, 148});
        DrawEllipse(x, 760, 420, 230, {90, 150, 128});
        DrawEllipse(x, 300, 135, 170, {50, 118, 138});
        DrawEllipse(x, 330, 115, 150, {175, 108, 150});
    }
};

// Looks for colours that must not arrive.
class ColorFinder final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        KivVideoFormat format;
        uint8_t* red = nullptr;
        uint32_t stride = 0, found = 0;
        sample->GetVideoFormat(&format);
        sample->GetPlanePointer(&red, 2);
        sample->GetPlaneStride(&stride, 2);
        for (uint32_t y = 0; y < format.height / 2; ++y) {
            for (uint32_t x = 0; x < format.width / 2; ++x) found += std::abs(red[y * stride + x] - 128) > 70;
        }
        const double share = 4.0 * found / (format.width * format.height);
        if (format.timestamp >= hidden_since && share > most) most = share;
        last = share;
        newest = format.timestamp;
        ++pictures;
        return ZEL_S_OK;
    }

    std::atomic<uint32_t> hidden_since{UINT32_MAX};  // by the pictures' time
    std::atomic<double> most{0};                     // of a picture since then
    std::atomic<double> last{0};
    std::atomic<uint32_t> newest{0};  // its time
    std::atomic<uint32_t> pictures{0};
};

// Ben sees Ann, whom the models' real process finds. So time is real, and the call goes on until something is
// as it should be, however long that takes.
class RoomCallTest : public ::testing::Test {
protected:
    RoomCallTest() {
        EXPECT_EQ(TorvaKivInit(0), ZEL_S_OK);
        ann.emplace(room, KIV_SOURCE_SHARE, to_ben, to_ann);
        ben.emplace(page, KIV_SOURCE_VIDEO, to_ann, to_ben);
        ben->AddConsumer(finder.Get());
        ann->SendFor(640, 360);
    }
    ~RoomCallTest() override {
        ann.reset();
        ben.reset();
        TorvaKivUninit();
    }

    template <class Condition>
    bool CallUntil(Condition condition) {
        using Clock = std::chrono::steady_clock;
        for (const auto end = Clock::now() + 1min; Clock::now() < end;) {
            if (condition()) return true;
            now = static_cast<uint32_t>(
                std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begin).count());
            ann->Run(now);
            ben->Run(now);
            std::this_thread::sleep_for(1ms);
        }
        return false;
    }
    // Her mark is on her shirt.
    bool ShowsAnn() {
        const uint64_t number = uint64_t{now} * PictureSource::kFrameRate / 1000;
        return CallUntil([&] { return ben->GetSeen().newest > number; });
    }
    bool ShowsPictures(uint32_t milliseconds) {
        return CallUntil([&, end = now + milliseconds] { return finder->newest > end; });
    }

    const KivTestScope scope;
    const std::chrono::steady_clock::time_point begin = std::chrono::steady_clock::now();
    uint32_t now = 0;
    StripedRoom room;
    Screen page;
    const KivPtr<RtpLink> to_ben{new RtpLink(1, 100, {})}, to_ann{new RtpLink(1, 200, {})};
    const KivPtr<ColorFinder> finder{new ColorFinder};
    std::optional<Participant> ann, ben;
};

TEST_F(RoomCallTest, StaysHiddenWhateverHappensToTheModels) {
    ASSERT_TRUE(CallUntil([&] { return finder->last > 0.3; })) << "the test sees the room";
    ann->SetBackground(Background::kPicture);
    finder->hidden_since = now + 1;
    ASSERT_TRUE(ShowsAnn());
    for (const Background next : {Background::kBlurred, Background::kPicture}) {
        auto change = std::async(std::launch::async, [&] { ann->SetBackground(next); });
        EXPECT_TRUE(CallUntil([&] { return change.wait_for(0s) == std::future_status::ready; }));
        change.get();
        EXPECT_TRUE(ShowsAnn());
    }
    const auto hosts = kivtest::FindHosts(GetCurrentProcessId());
    ASSERT_EQ(hosts.size(), 1u);
    kill(hosts[0], SIGSTOP);
    EXPECT_TRUE(ShowsPictures(1500));
    kill(hosts[0], SIGCONT);
    EXPECT_TRUE(ShowsAnn());
    kill(hosts[0], SIGKILL);
    EXPECT_TRUE(CallUntil([&] {
        const auto left = kivtest::FindHosts(GetCurrentProcessId());
        return !left.empty() && left != hosts;
    }));
    EXPECT_TRUE(ShowsAnn());
    EXPECT_LT(finder->most, 0.02) << "of a picture; her outline may be a little off";
}

constexpr uint32_t kWidth = 640, kHeight = 360;  // of the camera's pictures

// Fills the pool's memory with a colour that nothing else here has, as if somebody's pictures had been there.
void LeavePictures(IKivVideoSampleAllocator& pool) {
    std::array<KivPtr<IKivVideoSample>, 8> pictures;
    for (const uint32_t type : {zel::ZelI420, zel::ZelNV12}) {
        const KivVideoFormat format{type, kWidth, kHeight};
        for (KivPtr<IKivVideoSample>& picture : pictures) {
            uint8_t* data = nullptr;
            uint32_t length = 0;
            Check(pool.GetSample(&format, picture.Out(), false));
            picture->GetDataPointer(&data);
            picture->GetDataLength(&length);
            std::memset(data, 240, length);
        }
        for (KivPtr<IKivVideoSample>& picture : pictures) picture.Reset();
    }
}

// A camera's pictures lie where somebody else's were. Of every third one half gets lost on the way.
TEST(DamagedCamera, ShowsNobodyElse) {
    for (const bool own_samples : {false, true}) {
        SCOPED_TRACE(own_samples);
        const KivTestScope scope;
        KivTesting::SetTime(1'000'000'000);
        KivTesting::SetFeatureToggle(zelStore::DeliverOwnCameraSamples, own_samples);
        KivPtr<IKivVideoSampleAllocator> pool;
        CreateVideoSampleAllocator(64, pool.Out());
        constexpr uint32_t kNV12 = 'N' | 'V' << 8 | '1' << 16 | '2' << 24;
        const auto paint = [&](const KivTesting::CameraPicture& picture, std::span<uint8_t> room) {
            std::ranges::fill(room, uint8_t{128});
            LeavePictures(*pool);
            if (picture.index % 3 == 0) KivTesting::FailNext("CameraPicture", 1);
        };
        KivTesting::SetCameras(
            {{.formats = {{.subtype = kNV12, .width = kWidth, .height = kHeight}}, .paint = paint}});

        const KivPtr<RtpLink> to_ben{new RtpLink(1, 100, {})}, to_ann{new RtpLink(1, 200, {})};
        const KivPtr<ColorFinder> finder{new ColorFinder};
        finder->hidden_since = 0;
        Screen page;
        Participant ben(page, KIV_SOURCE_VIDEO, to_ann, to_ben);
        ben.AddConsumer(finder.Get());

        KivPtr<IKivEngine> engine;
        Check(TorvaKivCreateEngine(engine.Out()));
        OutgoingStream stream(*engine, 1, KIV_SOURCE_VIDEO);
        stream.SetViewer(to_ben, 640, 360);
        stream.Subscribe();
        const auto pipeline = OpenPipeline(stream.GetChannel(), pool.Get());
        CameraUser camera("Camera", {0, kWidth, kHeight, PictureSource::kFrameRate}, *pipeline, *pool);
        for (uint64_t now = 0; now < 600; now += 5) {
            camera.Run(now);
            stream.Run(now);
            ben.Run(now);
            KivTesting::AdvanceTime(5000);
        }
        EXPECT_GE(finder->pictures, 6u);
        EXPECT_EQ(finder->most, 0);
    }
}

}  // namespace
