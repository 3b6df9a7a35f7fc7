#include <future>
#include <random>

#include "FailingAllocation.h"
#include "IKivFenwaFilterSink.h"
#include "PortraitHost.h"

namespace kivtest {
namespace {

constexpr Yuv kGray{128, 128, 128};

class PortraitThreadsTest : public PortraitTest {};

TEST_F(PortraitThreadsTest, PicturesKeepTheirOrderWhileEffectsAreSwitched) {
    FinishedPictures sink;
    auto filter = MakeFilter(&sink);
    SetBackground(*filter, kGray);
    std::atomic<bool> stop{false};
    std::thread host([&] {
        std::minstd_rand random(1);
        while (!stop) {
            SetEffects(*filter, static_cast<int>(random() >> 8) % kAll);
            SetBackground(*filter, kGray);
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    });
    size_t count = 0;
    uint32_t last = 0;
    const auto look = [&] {
        for (const auto& picture : sink.Take()) {
            const uint32_t time = KivGetFormat(picture.Get()).timestamp;
            EXPECT_GT(time, last);
            last = time;
            ++count;
        }
    };
    // On a busy machine a switch often comes before a picture is done.
    for (uint32_t i = 1; i <= 600 || (count <= 20 && i <= 20000); ++i) {
        filter->DeliverImage(MakePicture(64, 36, i * 33, kGray).Get());
        std::this_thread::sleep_for(std::chrono::microseconds(500));
        if (i % 10 == 0) look();
    }
    stop = true;
    host.join();
    filter.Reset();
    WaitForTheThread();
    look();
    EXPECT_GT(count, 20u);
}

// Hosts hold a lock of their own while they call, and take it when they are called.
TEST_F(PortraitThreadsTest, FiltersGoAtAnyTime) {
    std::mutex host_lock;
    std::atomic<int> calls{0};
    FinishedPictures sinks[2];
    for (FinishedPictures& sink : sinks) {
        sink.on_picture = [&] {
            const std::lock_guard guard(host_lock);
            ++calls;
        };
    }
    std::atomic<bool> stop{false};
    std::thread store([&] {
        for (bool on = true; !stop; on = !on) {
            KivTesting::SetFeatureToggle(zelStore::EnableRelitDetector, on);
            KivTesting::SettleConfig();
        }
    });
    std::minstd_rand random(2);
    for (int round = 0; round < 15; ++round) {
        KivPtr<CKivWinVideoPortraitFilter> filters[] = {MakeFilter(&sinks[0]), MakeFilter(&sinks[1])};
        for (uint32_t i = 1; i <= 8; ++i) {
            for (auto& filter : filters) {
                if (i % 3 == 1) {
                    const std::lock_guard guard(host_lock);
                    SetEffects(*filter, static_cast<int>(random() >> 8) % kAll);
                }
                filter->DeliverImage(MakePicture(64, 36, i * 50, kGray).Get());
            }
        }
        const std::lock_guard guard(host_lock);
        filters[round % 2].Reset();
        filters[1 - round % 2].Reset();
    }
    stop = true;
    store.join();
    WaitForTheThread();
    EXPECT_GT(calls, 0);
}

class Reports final : public IKivFenwaFilterSink {
public:
    ~Reports() { ended = true; }
    void ReportGesture(int32_t) override { Count(); }
    void ReportBrbState(uint8_t) override { Count(); }
    void Count() {
        EXPECT_FALSE(ended);
        ++count;
    }

    std::atomic<bool> ended{false};
    std::atomic<int> count{0};
};

TEST_F(PortraitThreadsTest, ReportsEndWithTheFilter) {
    int count = 0;
    for (int round = 0; round < 15; ++round) {
        Reports reports;
        auto filter = MakeFilter(nullptr);
        filter->SetFenwaFilterSink(&reports);
        filter->SetReportAllGestures(true);
        SetEffects(*filter, PortraitTest::kGestures | PortraitTest::kBrb);
        for (uint32_t i = 1; i <= 10; ++i) {
            filter->DeliverImage(MakePicture(64, 36, i * 1000, kGray).Get());
            std::this_thread::sleep_for(std::chrono::microseconds(300));
        }
        // Twice: reports come behind the pictures that wait.
        for (int i = 0; i < 2 && round % 2 == 0; ++i) WaitForTheThread();
        filter.Reset();
        count += reports.count;
    }
    EXPECT_GT(count, 0);
}

// Holds the filters' thread up until it ends.
class Standstill {
public:
    Standstill() {
        m_thread->GetEventQueue()->PostEvent(new CKoInvokeEvent([this] { m_end.get_future().wait(); }));
    }
    ~Standstill() {
        m_end.set_value();
        m_thread->GetEventQueue()->SendEvent(new CKoInvokeEvent([] {}));
        AKoThreadSingletonFactory::ResleseSingletonThread(kThread);
    }

private:
    static constexpr char kThread[] = "video_portraitfilter";
    AKoThread* const m_thread = AKoThreadSingletonFactory::GetSingletonThread(kThread);
    std::promise<void> m_end;
};

TEST_F(PortraitThreadsTest, OnlyTheNewestPictureWaits) {
    FinishedPictures sink;
    auto filter = MakeFilter(&sink);
    SetBackground(*filter, kGray);
    const auto newest = MakePicture(64, 36, 3000, kGray);
    for (const bool stopped : {false, true}) {
        {
            const Standstill standstill;
            filter->DeliverImage(MakePicture(64, 36, 2000, kGray).Get());
            filter->DeliverImage(newest.Get());
            if (stopped) filter->StopQueue();
        }
        const auto finished = sink.Take();
        ASSERT_EQ(finished.size(), stopped ? 0u : 1u);
        if (!stopped) {
            EXPECT_EQ(finished[0], newest);
        }
    }
    KivProcessingStatistics statistics{};
    EXPECT_EQ(filter->GetParams(KIV_PORTRAIT_PARAM_STATISTICS, &statistics, sizeof(statistics)), ZEL_S_OK);
    EXPECT_EQ(statistics.brighten[0], 0u) << "counted since the stop";
}

// While the filter was away, newer pictures found another way.
TEST_F(PortraitThreadsTest, AFilterThatIsPutBackBringsNothingOld) {
    FinishedPictures sink;
    auto filter = MakeFilter(&sink);
    SetBackground(*filter, kGray);
    {
        const Standstill standstill;
        filter->DeliverImage(MakePicture(64, 36, 1000, kGray).Get());
        filter->SetBgSubSink(nullptr);
        filter->SetBgSubSink(&sink);
    }
    EXPECT_TRUE(sink.Take().empty());
    filter->DeliverImage(MakePicture(64, 36, 2000, kGray).Get());
    WaitForTheThread();
    EXPECT_EQ(sink.Take().size(), 1u);
}

TEST_F(PortraitThreadsTest, APictureThatWentOutStaysAsItIs) {
    constexpr Yuv kPerson{200, 90, 160};
    FinishedPictures sink;
    auto filter = MakeFilter(&sink);
    SetEffects(*filter, PortraitTest::kGestures);
    const auto picture = MakePicture(64, 36, 1000, kPerson);
    {
        const Standstill standstill;
        filter->DeliverImage(picture.Get());
        SetBackground(*filter, kGray);
    }
    EXPECT_EQ(sink.Take().size(), 1u);
    EXPECT_EQ(GetPixel(picture.Get(), 60, 18), kPerson);
    EXPECT_EQ(m_model->asked, 1) << "it was still looked at";
}

TEST_F(PortraitThreadsTest, AReportMayWaitForAHostThatWaitsForItsPicture) {
    std::mutex host_lock;
    struct LockingHost final : IKivFenwaFilterSink {
        explicit LockingHost(std::mutex& mutex) : lock(mutex) {}
        void ReportGesture(int32_t) override {
            const std::lock_guard guard(lock);
            ++count;
        }
        void ReportBrbState(uint8_t) override {}

        std::mutex& lock;
        std::atomic<int> count{0};
    } host(host_lock);
    FinishedPictures sink;
    auto filter = MakeFilter(&sink);
    filter->SetFenwaFilterSink(&host);
    filter->SetReportAllGestures(true);
    filter->SetSyncProcess(1);
    SetEffects(*filter, PortraitTest::kGestures);
    {
        const std::lock_guard guard(host_lock);
        for (const uint32_t time : {1000u, 2000u}) filter->DeliverImage(MakePicture(64, 36, time, kGray).Get());
    }
    EXPECT_EQ(sink.Take().size(), 2u);
    for (int i = 0; i < 2; ++i) WaitForTheThread();
    EXPECT_GT(host.count, 0);
    filter->SetFenwaFilterSink(nullptr);
}

TEST_F(PortraitThreadsTest, APictureThatFindsNoMemoryIsTheOnlyOneLost) {
    FinishedPictures sink;
    std::atomic<bool> sink_fails{true};
    sink.on_picture = [&] {
        if (sink_fails.exchange(false)) throw std::bad_alloc();
    };
    auto filter = MakeFilter(&sink);
    SetBackground(*filter, kGray);
    uint32_t time = 1000;
    filter->DeliverImage(MakePicture(64, 36, time, kGray).Get());
    WaitForTheThread();
    EXPECT_FALSE(sink_fails);
    int failures = 0;
    for (bool failed = true; failed; failures += failed) {
        const auto lost = MakePicture(64, 36, time += 1000, kGray);
        {
            const FailingAllocation none(failures);
            filter->DeliverImage(lost.Get());
            failed = FailingAllocation::Failed();
        }
        WaitForTheThread();
        sink.Take();
        filter->DeliverImage(MakePicture(64, 36, time += 1000, kGray).Get());
        WaitForTheThread();
        EXPECT_EQ(sink.Take().size(), 1u) << failures;
    }
    EXPECT_GT(failures, 0);
}

// On the filters' thread, or in the very call that brings the picture.
TEST_F(PortraitThreadsTest, FiltersEndInTheirOwnSinks) {
    for (int round = 0; round < kAll; ++round) {
        FinishedPictures sink;
        KivPtr<CKivWinVideoPortraitFilter> filter = MakeFilter(&sink);
        const std::thread::id host = std::this_thread::get_id();
        std::atomic<bool> returned{false}, ended{false};
        sink.on_picture = [&] {
            while (std::this_thread::get_id() != host && !returned) std::this_thread::yield();
            filter.Reset();
            ended = true;
        };
        SetEffects(*filter, round);
        filter.Get()->DeliverImage(MakePicture(64, 36, 1000, kGray).Get());
        returned = true;
        for (int i = 0; i < 5000 && !ended; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_TRUE(ended) << round;
        WaitForTheThread();
    }
}

}  // namespace
}  // namespace kivtest
