#include <random>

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
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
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
    for (uint32_t i = 1; i <= 1500; ++i) {
        filter->DeliverImage(MakePicture(64, 36, i * 33, kGray).Get());
        std::this_thread::sleep_for(std::chrono::microseconds(500));
        if (i % 10 == 0) look();
    }
    stop = true;
    host.join();
    filter.Reset();
    WaitForTheThread();
    look();
    EXPECT_GT(count, 50u);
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
    std::minstd_rand random(2);
    for (int round = 0; round < 40; ++round) {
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
    for (int round = 0; round < 40; ++round) {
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

// On the filters' thread, or in the very call that brings the picture.
TEST_F(PortraitThreadsTest, FiltersEndInTheirOwnSinks) {
    for (int round = 0; round < 2 * kAll; ++round) {
        FinishedPictures sink;
        KivPtr<CKivWinVideoPortraitFilter> filter = MakeFilter(&sink);
        const std::thread::id host = std::this_thread::get_id();
        std::atomic<bool> returned{false}, ended{false};
        sink.on_picture = [&] {
            while (std::this_thread::get_id() != host && !returned) std::this_thread::yield();
            filter.Reset();
            ended = true;
        };
        SetEffects(*filter, round % kAll);
        filter.Get()->DeliverImage(MakePicture(64, 36, 1000, kGray).Get());
        returned = true;
        for (int i = 0; i < 5000 && !ended; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_TRUE(ended) << round;
        WaitForTheThread();
    }
}

}  // namespace
}  // namespace kivtest
