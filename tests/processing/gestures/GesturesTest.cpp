#include <algorithm>
#include <atomic>

#include "CKivWinVideoGestureFilter.h"
#include "GestureSign.h"
#include "ProcessingHost.h"

namespace kivtest {
namespace {

// Does something in each call, if it is told to.
class GestureSink final : public IKivGestureSink, public IKivGestureStatSink {
public:
    void ReportGesture(uint32_t gesture) override {
        {
            const std::lock_guard guard(m_lock);
            m_gestures.push_back(gesture);
        }
        if (on_gesture) on_gesture();
    }
    void ReportStat(uint32_t kind, const char* milliseconds) override {
        EXPECT_EQ(kind, 0u);
        EXPECT_STREQ(milliseconds, "0");  // the clock stands still
        ++inferences;
    }
    std::vector<uint32_t> Take() {
        const std::lock_guard guard(m_lock);
        return std::exchange(m_gestures, {});
    }

    std::function<void()> on_gesture;  // to be set before pictures come
    std::atomic<int> inferences{0};

private:
    std::mutex m_lock;
    std::vector<uint32_t> m_gestures;
};

template <class Condition>
bool WaitFor(Condition condition) {
    for (int i = 0; i < 10000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return condition();
}

constexpr int kNothing = -1;

class GesturesTest : public ProcessingTest {
protected:
    GesturesTest() { KivTesting::SetTime(m_ms * 1000); }
    ~GesturesTest() override { KivTesting::AdvanceTime(1000); }  // until the filters' threads are through

    static KivPtr<IKivVideoGestureFilter> MakeFilter(GestureSink* sink) {
        KivPtr<IKivVideoGestureFilter> filter;
        EXPECT_EQ(CreateGestureFilter(filter.Out()), ZEL_S_OK);
        filter->SetGestureSink(sink);
        filter->SetStatSink(sink);
        return filter;
    }

    // A camera's picture, with a sign on busy ground. Its rows lie apart, as cameras may have them.
    KivPtr<IKivVideoSample> Draw(int gesture, uint32_t width = 640, uint32_t height = 360,
                                 uint32_t type = zel::ZelI420) {
        KivVideoFormatEx format{
            .format = {.video_type = type, .width = width, .height = height, .timestamp = m_ms}};
        std::ranges::fill(format.strides, width + 32);
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSampleEx(&format, sample.Out(), true), ZEL_S_OK);
        const KivPictureView view = KivViewSample(sample.Get());
        for (uint32_t y = 0; y < height; ++y) {
            for (uint32_t x = 0; x < width; ++x) view.planes[0][y * view.strides[0] + x] = 60 + x * y / 7 % 130;
        }
        if (gesture != kNothing) {
            DrawGestureSign(gesture, view.planes[0] + height / 4 * view.strides[0] + width / 8, width * 3 / 4,
                            height / 3, view.strides[0]);
        }
        return sample;
    }

    static void Deliver(IKivVideoDeliverer& camera, IKivVideoSample* picture, uint32_t time) {
        KivVideoFormat format = KivGetFormat(picture);
        format.timestamp = time;
        picture->SetVideoFormat(&format);
        camera.DeliverImage(picture);
    }

    // 25 pictures a second.
    void Show(IKivVideoDeliverer& camera, int gesture, int seconds, uint32_t width = 640, uint32_t height = 360,
              uint32_t type = zel::ZelI420) {
        const auto picture = Draw(gesture, width, height, type);
        for (int i = 0; i < 25 * seconds; ++i) {
            m_ms += 40;
            KivTesting::AdvanceTime(40000);
            Deliver(camera, picture.Get(), m_ms);
        }
        KivTesting::AdvanceTime(0);
    }

    uint32_t m_ms = 10000;
};

TEST_F(GesturesTest, SignsBeforeThePipelinesCameraAreReportedOnceHeld) {
    const struct {
        int sign;
        uint32_t width, height, type;
        std::vector<uint32_t> reports;
    } cases[]{{5, 640, 360, zel::ZelI420, {5, 1}},
              {0, 1280, 720, zel::ZelNV12, {0, 1}},
              {8, 224, 224, zel::ZelI420, {8, 1}},
              {6, 360, 640, zel::ZelI420, {6, 1}},
              {4, 640, 360, zel::ZelI420, {}}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.sign);
        GestureSink sink;
        const KivPtr<ProcessedPictures> pictures(new ProcessedPictures);
        const auto pipeline = MakePipeline(pictures.Get());
        SetOutput(*pipeline, zel::ZelI420, 64, 36, KIV_RESIZE_CROP);
        {
            const auto filter = MakeFilter(&sink);
            EXPECT_EQ(pipeline->SetOption(KIV_PROCESSING_OPTION_GESTURE_FILTER, filter.Get(), 8), ZEL_S_OK);
        }
        Show(*pipeline, one.sign, 1, one.width, one.height, one.type);
        EXPECT_EQ(sink.Take(), std::vector<uint32_t>());
        Show(*pipeline, one.sign, 2, one.width, one.height, one.type);
        Show(*pipeline, kNothing, 3, one.width, one.height, one.type);
        EXPECT_EQ(sink.Take(), one.reports);
        EXPECT_EQ(sink.inferences, 30);
        EXPECT_GT(pictures->Count(), 100);

        EXPECT_EQ(pipeline->SetOption(KIV_PROCESSING_OPTION_GESTURE_FILTER, nullptr, 8), ZEL_S_OK);
        Show(*pipeline, one.sign, 1, one.width, one.height, one.type);
        EXPECT_EQ(sink.inferences, 30);
    }
}

TEST_F(GesturesTest, AFailingModelMayRecover) {
    constexpr uint32_t kNoDevice = 0x887A0004;
    const struct {
        const char* call;
        uint32_t code;
        uint32_t device;
        bool recovers;
    } cases[]{{"IKivMLModel::Run", 1, 0, true},
              {"IKivMLModel::InitModel", kNoDevice, 0, true},  // the processor is left
              {"IKivMLModel::InitModel", kNoDevice, 1, false},
              {"IKivMLModel::InitModel", 1, 0, false},
              {"CreateKivMLModel", 1, 0, false},
              {"kivml.dll", 1, 0, false},
              {"AKoThread::Create", 1, 0, false}};
    for (const auto& one : cases) {
        SCOPED_TRACE(std::string(one.call) + " " + std::to_string(one.device));
        GestureSink sink;
        KivTesting::FailNext(one.call, one.code);
        const auto filter = MakeFilter(&sink);
        EXPECT_EQ(filter->SetOption(29, &one.device, 4), ZEL_S_OK);
        Show(*filter, 5, 3);
        EXPECT_EQ(sink.Take(), one.recovers ? std::vector<uint32_t>{5} : std::vector<uint32_t>());
    }
}

TEST_F(GesturesTest, WhatIsNoPictureOrOptionIsRefused) {
    GestureSink sink;
    const auto filter = MakeFilter(&sink);
    filter->setReportAllGestures(true);
    const uint64_t device = 2;
    EXPECT_EQ(filter->SetOption(29, &device, 8), ZEL_E_PLATFORM);
    EXPECT_EQ(filter->SetOption(28, &device, 4), ZEL_E_PLATFORM);
    EXPECT_EQ(filter->SetOption(29, nullptr, 4), ZEL_E_PLATFORM);
    EXPECT_EQ(filter->DeliverImage(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(filter->DeliverRawImage(nullptr), ZEL_E_NOTIMPL);
    EXPECT_EQ(KivQuery<IKivVideoProvider>(filter.Get())->AppendVideoDeliverer(filter.Get()), ZEL_E_NOTIMPL);
    EXPECT_EQ(CreateGestureFilter(nullptr), ZEL_E_INVALIDARG);
    Show(*filter, 5, 1, 640, 360, zel::ZelNV12);
    EXPECT_EQ(sink.inferences, 0);
    Show(*filter, 7, 1);
    EXPECT_EQ(sink.Take(), std::vector<uint32_t>(5, 7));
    filter->setReportAllGestures(false);
    Show(*filter, 7, 3);
    EXPECT_EQ(sink.Take(), std::vector<uint32_t>());
}

TEST_F(GesturesTest, ASlowModelSeesTheNewestPicture) {
    GestureSink sink;
    std::atomic<bool> busy{false}, go_on{false};
    sink.on_gesture = [&] {
        busy = true;
        WaitFor([&] { return go_on.load(); });
    };
    const auto filter = MakeFilter(&sink);
    filter->setReportAllGestures(true);
    const auto first = Draw(2), passing = Draw(3), last = Draw(4);
    for (int i = 0; i < 5; ++i) filter->DeliverImage(first.Get());
    ASSERT_TRUE(WaitFor([&] { return busy.load(); }));
    for (int i = 0; i < 100; ++i) filter->DeliverImage(passing.Get());
    for (int i = 0; i < 5; ++i) filter->DeliverImage(last.Get());
    go_on = true;
    ASSERT_TRUE(WaitFor([&] { return sink.inferences == 2; }));
    KivTesting::AdvanceTime(1000);
    EXPECT_EQ(sink.Take(), (std::vector<uint32_t>{2, 4}));
    EXPECT_EQ(sink.inferences, 2);
}

TEST_F(GesturesTest, TheHostMayReleaseFiltersInTheirOwnSink) {
    const auto picture = Draw(5);
    const KivPtr<ProcessedPictures> pictures(new ProcessedPictures);
    const auto pipeline = MakePipeline(pictures.Get());
    SetOutput(*pipeline, zel::ZelI420, 64, 36, KIV_RESIZE_CROP);
    std::atomic<bool> done{false};
    std::thread camera([&] {
        for (uint32_t time = 10000; !done; time += 40) Deliver(*pipeline, picture.Get(), time);
    });
    constexpr int kFilters = 15;
    std::vector<GestureSink> sinks(kFilters);  // calls may still end while the next filter begins
    std::vector<KivPtr<IKivVideoGestureFilter>> filters(kFilters);
    std::atomic<int> released{0};
    for (int i = 0; i < kFilters; ++i) {
        sinks[i].on_gesture = [&, i] {
            if (!filters[i]) return;
            pipeline->SetOption(KIV_PROCESSING_OPTION_GESTURE_FILTER, nullptr, 8);
            filters[i].Reset();
            ++released;
        };
        filters[i] = MakeFilter(&sinks[i]);
        filters[i]->setReportAllGestures(true);
        pipeline->SetOption(KIV_PROCESSING_OPTION_GESTURE_FILTER, filters[i].Get(), 8);
        EXPECT_TRUE(WaitFor([&] { return released == i + 1; }));
    }
    done = true;
    camera.join();
    KivTesting::AdvanceTime(1000);
}

TEST_F(GesturesTest, TheHostMayHoldItsLockWhileItReleasesAFilter) {
    KivTesting::Reset();  // the time goes on: the release waits for the sink a little
    std::mutex host;
    const auto picture = Draw(5);
    for (int i = 0; i < 3; ++i) {
        std::atomic<bool> entered{false}, left{false};
        GestureSink sink;
        sink.on_gesture = [&] {
            entered = true;
            { const std::lock_guard guard(host); }
            left = true;
        };
        KivPtr<IKivVideoGestureFilter> filter;
        EXPECT_EQ(CreateGestureFilter(filter.Out()), ZEL_S_OK);
        filter->setReportAllGestures(true);
        {
            const std::lock_guard guard(host);
            filter->SetGestureSink(&sink);
            for (int k = 0; k < 5; ++k) filter->DeliverImage(picture.Get());
            ASSERT_TRUE(WaitFor([&] { return entered.load(); }));
            for (int k = 0; k < 5; ++k) filter->DeliverImage(picture.Get());  // is never looked at
            const auto begin = std::chrono::steady_clock::now();
            filter.Reset();
            EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
            EXPECT_FALSE(left);
        }
        EXPECT_TRUE(WaitFor([&] { return left.load(); }));
        EXPECT_EQ(sink.Take(), std::vector<uint32_t>{5});
    }
    KivTesting::SetTime(1000000);
}

}  // namespace
}  // namespace kivtest
