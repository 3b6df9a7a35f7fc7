/*
 * Runs capture engines on mock cameras to check the size that a camera is opened with, how a stop
 * waits, what happens when the library ends first, and whether many threads can do all this at
 * once. A listener hangs on each engine, notes sizes and pictures, and counts the calls that come
 * once the test has marked it as stopped. The stress test adds a lock that the host holds during
 * its own calls and that the listener takes too, so that a library which waits for the host there
 * is found out.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "CPnUnknown.h"
#include "CountReferences.h"
#include "IKivVideoCapDevice.h"
#include "IKivVideoCapEngine.h"
#include "IKivVideoDeliverer.h"
#include "IKivVideoSample.h"
#include "KivCameras.h"
#include "KivClient.h"
#include "KivClientSettings.h"
#include "KivTesting.h"
#include "MakeAllocator.h"
#include "VideoRawDataPack.h"

namespace kivtest {
namespace {

using namespace std::chrono_literals;
using namespace torva;
using Clock = std::chrono::steady_clock;
using Device = KivPtr<IKivVideoCapDevice>;
using Engine = KivPtr<IKivVideoCapEngine>;
using Formats = std::vector<KivTesting::CameraFormat>;

constexpr KivVideoFormat kWanted{.video_type = zel::ZelYUY2, .width = 160, .height = 120, .frame_rate = 30};

// Packs the letters with the first in the lowest byte: YUY2 grows from 0x32 over 0x3259 and
// 0x325955 to 0x32595559. The array of five takes a literal of just four letters and its end; a
// longer or shorter one doesn't compile.
constexpr KivTesting::CameraFormat Format(const char (&type)[5], int32_t width, int32_t height,
                                          float rate = 30) {
    uint32_t letters = 0;
    for (int i = 3; i >= 0; --i) letters = letters << 8 | static_cast<uint8_t>(type[i]);
    return {.subtype = letters, .width = width, .height = height, .min_rate = 5, .max_rate = rate};
}

KivTesting::Camera Make(const std::string& instance, const Formats& formats) {
    KivTesting::Camera camera{.formats = formats};
    camera.instance = instance;
    return camera;
}

// Gives an empty list if there is no camera and also if the enumeration can't be made, so callers
// that need a camera check the size first.
std::vector<Device> ListCameras() {
    KivPtr<IKivEnumVideoCapDevice> cameras;
    std::vector<Device> list;
    if (TorvaKivCreateEnumVideoCapDevice(0, cameras.Out()) != ZEL_S_OK) return list;
    Device camera;
    while (cameras->Next(camera.Out()) == ZEL_S_OK) list.push_back(std::move(camera));
    return list;
}

// All that a host hears, which takes the host's lock at times.
class Listener final : public IKivVideoCapEngineSink,
                       public IKivVideoCapDeviceSink,
                       public IKivVideoCapDevicesNotifierSink,
                       public CPnUnknown<IKivVideoDeliverer> {
public:
    explicit Listener(std::recursive_mutex* host = nullptr) : m_host(host) {}

    void OnStartResult(IKivVideoCapDevice*, KivResult) override { Hear(); }
    void OnPictureSizeChanged(uint32_t, uint32_t) override { Hear(); }
    void OnVideoTypeChanged(uint32_t) override { Hear(); }
    void OnKeepAliveTimeout(IKivVideoCapDevice*, uint32_t) override { Hear(); }
    void OnCaptureAccessDenied(IKivVideoCapDevice*) override { Hear(); }
    void OnCaptureEvent(const KivCaptureEvent*) override { Hear(); }
    void SetCapability(const char*, uint32_t, const char*, uint32_t) override { Hear(); }
    void GetCapability(const char*, uint32_t, uint32_t) override { Hear(); }
    void OnCapQueryResult(KivResult) override { Hear(); }
    void OnCameraNotify(const char*, uint32_t, uint32_t) override { Hear(); }

    KivResult DeliverRawImage(const VideoRawDataPack* pack) override { return See(pack->format); }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        return See(format);
    }

    std::chrono::milliseconds slowness{0};  // set before pictures come
    std::atomic<bool> stopped{false}, busy{false};
    std::atomic<int> late_calls{0}, pictures{0};
    std::atomic<uint32_t> width{0}, height{0};

private:
    // A call counts as late once the test has set `stopped`. Each eighth call also takes the
    // host's lock and drops it at once. While another thread holds that lock in Start or Stop,
    // this call can't return, so a Stop that waited without limit for the library's calls to end
    // would hang.
    void Hear() {
        late_calls += stopped;
        if (m_host && ++m_calls % 8 == 0) const std::lock_guard guard(*m_host);
    }
    // `busy` covers all of the call, also the wait for the host's lock and the sleep, so a test
    // that finds it false after Stop knows that no picture is in work.
    KivResult See(const KivVideoFormat& format) {
        busy = true;
        width = format.width;
        height = format.height;
        ++pictures;
        Hear();
        std::this_thread::sleep_for(slowness);
        busy = false;
        return ZEL_S_OK;
    }

    std::recursive_mutex* const m_host;
    std::atomic<int> m_calls{0};
};

class CamerasTest : public testing::TestWithParam<uint32_t> {
protected:
    CamerasTest() { EXPECT_EQ(TorvaKivInit(1), ZEL_S_OK); }
    // GTEST_SKIP and ASSERT need a void function, which a constructor isn't, so these checks stand
    // here. The destructor runs after a skip too and balances the constructor's start of the
    // library.
    void SetUp() override {
        // A failed start of Media Foundation counts for as long as the process lives.
        if (!TorvaKivSupportMP4VBG()) GTEST_SKIP() << "an earlier test made it fail: run this one alone";
        ASSERT_EQ(TorvaKivSetVideoFramework(GetParam()), ZEL_S_OK);
        KivTesting::KeepLog(0);
    }
    ~CamerasTest() override {
        KivTesting::SetTime(UINT64_MAX);
        EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK);
    }

private:
    KivTestScope m_scope;
};

// Whatever way leads to the camera, and whether its list is known yet or not.
TEST_P(CamerasTest, GiveTheSizeThatIsAskedFor) {
    // Each camera has 160x120 but also something that may lead away from it: the first gives that
    // size only at 10 pictures a second where 30 are asked for, the second only as MJPG, the third
    // also as H264, and the fourth has a larger H264 size beside it.
    const Formats cameras[] = {
        {Format("YUY2", 80, 60), Format("YUY2", 40, 30), Format("YUY2", 160, 120, 10)},
        {Format("YUY2", 80, 60), Format("MJPG", 80, 60), Format("MJPG", 160, 120)},
        {Format("H264", 160, 120), Format("UYVY", 80, 60), Format("NV12", 160, 120)},
        {Format("H264", 320, 240), Format("I420", 160, 120)},
    };
    KivTesting::SetTime(1'000'000'000);
    for (const Formats& formats : cameras) {
        for (const uint32_t type : {zel::ZelVideoTypeNone, zel::ZelI420, zel::ZelYUY2}) {
            // A new name for each framework, camera and type, for instance usb#1_0_ and then the
            // type, so that the first round meets a camera whose list nobody has asked for yet.
            const std::string name = "usb#" + std::to_string(GetParam()) + "_" +
                                     std::to_string(&formats - cameras) + "_" + std::to_string(type);
            KivTesting::SetCameras({Make(name, formats)});
            for (const bool known : {false, true}) {
                SCOPED_TRACE(name + (known ? " known" : " unknown"));
                const auto found = ListCameras();
                ASSERT_EQ(found.size(), 1u);
                KivCameraCapability first{};
                while (known && found[0]->GetCapCapabilities(0, &first) == ZEL_E_VIDEO_CAMERA_QUERY)
                    std::this_thread::sleep_for(1ms);
                KivVideoFormat wanted = kWanted;
                wanted.video_type = type;
                Engine engine;
                ASSERT_EQ(TorvaKivCreateVideoCapEngine(found[0].Get(), &wanted, nullptr, engine.Out()),
                          ZEL_S_OK);
                const KivPtr listener(new Listener);
                engine->AppendVideoDeliverer(listener.Get());
                engine->Start(false);
                KivTesting::AdvanceTime(250'000);
                EXPECT_EQ(listener->width, 160u);
                EXPECT_EQ(listener->height, 120u);
                engine->Stop();
            }
        }
    }
}

// The first Stop comes from another thread while a picture that takes 200 ms is being delivered,
// the second 20 ms later from this one. Neither may return before the picture is done, even if the
// second finds the engine already stopping.
TEST_P(CamerasTest, EachOfTwoStopsWaitsForTheLastPicture) {
    KivTesting::SetCameras({Make("usb#stop" + std::to_string(GetParam()), {Format("YUY2", 160, 120)})});
    const auto cameras = ListCameras();
    ASSERT_EQ(cameras.size(), 1u);
    Engine engine;
    ASSERT_EQ(TorvaKivCreateVideoCapEngine(cameras[0].Get(), &kWanted, nullptr, engine.Out()), ZEL_S_OK);
    const KivPtr listener(new Listener);
    listener->slowness = 200ms;
    engine->AppendVideoDeliverer(listener.Get());
    engine->Start(false);
    // Up to about five seconds for the first picture, or there would be none for the stops to wait
    // for.
    for (int i = 0; i < 5000 && !listener->busy; ++i) std::this_thread::sleep_for(1ms);
    std::thread other([&] { engine->Stop(); });
    std::this_thread::sleep_for(20ms);
    engine->Stop();
    EXPECT_FALSE(listener->busy);
    listener->stopped = true;
    other.join();
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(listener->late_calls, 0);
}

// A host that lets go of everything and ends the library at once.
TEST_P(CamerasTest, MayCloseAfterTheLibrarysEnd) {
    KivTesting::SetCameras({Make("usb#end" + std::to_string(GetParam()), {Format("YUY2", 160, 120)})});
    for (int round = 0; round < 8; ++round) {
        ASSERT_EQ(TorvaKivSetVideoFramework(GetParam()), ZEL_S_OK);
        auto cameras = ListCameras();
        ASSERT_EQ(cameras.size(), 1u);
        Engine engine;
        ASSERT_EQ(TorvaKivCreateVideoCapEngine(cameras[0].Get(), &kWanted, nullptr, engine.Out()), ZEL_S_OK);
        const KivPtr listener(new Listener);
        engine->AppendVideoDeliverer(listener.Get());
        engine->Start(false);
        // The last reference goes without a Stop, so the engine has to close the camera by itself.
        engine.Reset();
        // Release tells the count that is left; the reference taken first keeps the listener
        // alive. 1 means that the engine has given up its own.
        listener->AddRef();
        EXPECT_EQ(listener->Release(), 1u) << "its consumers are free, whatever still closes";
        cameras.clear();
        EXPECT_EQ(TorvaKivUninit(), ZEL_S_OK) << "the camera still closes";
        // Makes up for the round's end of the library, so that the destructor's TorvaKivUninit
        // still has its start.
        EXPECT_EQ(TorvaKivInit(1), ZEL_S_OK);
    }
}

INSTANTIATE_TEST_SUITE_P(, CamerasTest, testing::Values(0, 1, 2, 3));

// A host with many threads and one lock, which it holds in its calls.
class BusyHostTest : public CamerasTest {
protected:
    static constexpr size_t kCameras = 2;

    template <class Call>
    void Measure(std::atomic<int64_t>& longest, Call call) {
        // Taken before the clock is read, so the time doesn't include the wait for other threads.
        // It is held to the end, so that callbacks meet a busy host, and since all measuring goes
        // through here, the comparison and the store below can't be split by another thread.
        const std::lock_guard guard(m_host);
        const auto begin = Clock::now();
        call();
        // Whole milliseconds, cut off: 2.9 ms counts as 2.
        const int64_t took = (Clock::now() - begin) / 1ms;
        if (took > longest) longest = took;
    }
    // Hands the former engine to the caller instead of dropping it here, so that a last release,
    // which ends an engine, never runs under m_engines_lock.
    Engine Exchange(size_t index, Engine engine) {
        const std::lock_guard guard(m_engines_lock);
        return std::exchange(m_engines[index], std::move(engine));
    }

    void SwitchOnAndOff(size_t index) {
        std::minstd_rand random(static_cast<unsigned>(index + 1));
        while (!m_over) {
            const auto cameras = ListCameras();
            Engine engine;
            if (cameras.size() < kCameras ||
                TorvaKivCreateVideoCapEngine(cameras[index].Get(), &kWanted, m_pool.Get(), engine.Out()) !=
                    ZEL_S_OK)
                continue;
            const KivPtr listener(new Listener(&m_host));
            listener->slowness = random() % 4 == 0 ? 50ms : 0ms;
            engine->SetSink(listener.Get());
            engine->AppendVideoDeliverer(listener.Get());
            // From here on AskEngines may take the engine, and may even stop it before it is
            // started below.
            Exchange(index, engine);
            Measure(m_longest_start, [&] { engine->Start(false); });
            std::this_thread::sleep_for(std::chrono::milliseconds(random() % 200));
            Measure(m_longest_stop, [&] { engine->Stop(); });
            // After Stop has returned and before the sinks are taken away: a call in between
            // counts as late.
            listener->stopped = true;
            engine->SetSink(nullptr);
            engine->RemoveVideoDeliverer(listener.Get());
            m_late_calls += listener->late_calls;
            m_pictures += listener->pictures;
            Exchange(index, nullptr);
        }
    }
    // Takes engines away from those who use them, so that some end here.
    void AskEngines() {
        std::minstd_rand random;
        while (!m_over) {
            const size_t index = random() % kCameras;
            if (const Engine engine = Exchange(index, nullptr)) {
                uint64_t count = 0;
                KivVideoFormat format;
                const uint8_t adjust = random() % 2;
                KivPtr<IKivVideoCrossBar> crossbar;
                engine->GetOption(KIV_CAPTURE_OPTION_FRAME_COUNT, &count, sizeof(count));
                engine->SetOption(KIV_CAPTURE_OPTION_ADJUST_TIMESTAMP, &adjust, sizeof(adjust));
                engine->GetOutputVideoFormat(&format);
                engine->QueryInterface(IKivVideoCrossBar::kIid, reinterpret_cast<void**>(crossbar.Out()));
                if (random() % 8 == 0) Measure(m_longest_stop, [&] { engine->Stop(); });
            }
            std::this_thread::sleep_for(1ms);
        }
    }
    void AskCameras() {
        Listener listener(&m_host);
        while (!m_over) {
            for (const Device& camera : ListCameras()) {
                const std::lock_guard guard(m_host);
                KivCameraCapability found{};
                IKivVideoCapDevice* inner = nullptr;
                camera->SetDeviceSink(&listener);
                camera->GetCapCapabilities(0, &found);
                if (camera->QueryCapDevice(0, &inner) == ZEL_S_OK) inner->GetShutter();
                camera->SetDeviceSink(nullptr);
            }
            std::this_thread::sleep_for(5ms);
        }
    }
    void PlugCameras() {
        TorvaKivInitThreadContext();
        {
            // The block ends the notifier first, then the listener it calls, and both before the
            // thread context goes.
            Listener listener(&m_host);
            KivPtr<IPnUnknown> notifier;
            EXPECT_EQ(TorvaKivCreateVideoCapDevicesNotifier(0, &listener, notifier.Out()), ZEL_S_OK);
            for (unsigned round = 0; !m_over; ++round) {
                // The odd steps 9 and 21 reach both cameras in turn: round 0 covers and unplugs
                // the first, round 9 covers the second, round 21 unplugs it. A covered camera is
                // uncovered at its next turn, two rounds later.
                const KivTesting::Camera& camera = m_cameras[round % kCameras];
                KivTesting::CoverCamera(camera.instance, round % 9 == 0);
                if (round % 21 == 0) KivTesting::UnplugCamera(camera.instance);
                std::this_thread::sleep_for(10ms);
                if (round % 21 == 0) KivTesting::PlugCamera(camera);
                KivTesting::PumpMessages();
            }
        }
        TorvaKivUninitThreadContext();
    }

    const std::vector<KivTesting::Camera> m_cameras{
        Make("usb#vid_046d&pid_1#a", {Format("YUY2", 80, 60), Format("YUY2", 160, 120)}),
        Make("usb#vid_046d&pid_2#b", {Format("MJPG", 160, 120)})};
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    std::recursive_mutex m_host;
    std::mutex m_engines_lock;
    Engine m_engines[kCameras];  // guarded by m_engines_lock
    std::atomic<bool> m_over{false};
    std::atomic<int> m_late_calls{0}, m_pictures{0};
    std::atomic<int64_t> m_longest_start{0}, m_longest_stop{0};  // ms
};

TEST_P(BusyHostTest, NobodyHangsAndNothingStays) {
    KivTesting::SetCameras(m_cameras);
    std::thread threads[] = {std::thread([&] { SwitchOnAndOff(0); }), std::thread([&] { SwitchOnAndOff(1); }),
                             std::thread([&] { AskEngines(); }), std::thread([&] { AskCameras(); }),
                             std::thread([&] { PlugCameras(); })};
    std::this_thread::sleep_for(1s);
    // A slow machine gets up to 30 seconds more for its first counted picture, which
    // SwitchOnAndOff adds only after a Stop.
    for (int i = 0; i < 3000 && m_pictures == 0; ++i) std::this_thread::sleep_for(10ms);
    m_over = true;
    for (std::thread& thread : threads) thread.join();
    EXPECT_GT(m_pictures, 0);
    EXPECT_EQ(m_late_calls, 0);
    EXPECT_LT(m_longest_start, 1000);
    EXPECT_LT(m_longest_stop, 5000);  // two waits of 1.2 s at most
    // Engines, graphs and pictures keep their pool.
    for (int i = 0; i < 500 && CountReferences(*m_pool) != 1; ++i) std::this_thread::sleep_for(10ms);
    // Closing may go on after a Stop, so up to five seconds may pass before this; then m_pool
    // itself should be the only holder.
    EXPECT_EQ(CountReferences(*m_pool), 1u);
}

INSTANTIATE_TEST_SUITE_P(, BusyHostTest, testing::Values(1, 2));

}  // namespace
}  // namespace kivtest
