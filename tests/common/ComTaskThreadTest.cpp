#include "ComTaskThread.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

#include "KivTesting.h"
#include "KoTimer.h"

namespace {

constexpr uint32_t kPosters = 4;
constexpr uint32_t kEvents = 3'000;

struct Tally {
    std::array<uint32_t, kPosters> next{};  // touched by the worker only
    std::atomic<uint32_t> run{0};
    std::atomic<uint32_t> destroyed{0};
    std::atomic<bool> out_of_order{false};
};

class CNumberedEvent : public IKoEvent {
public:
    CNumberedEvent(Tally& tally, uint32_t poster, uint32_t number)
        : m_tally(tally), m_poster(poster), m_number(number) {}
    KivResult OnEventFire() override {
        if (std::exchange(m_tally.next[m_poster], m_number + 1) != m_number) m_tally.out_of_order = true;
        ++m_tally.run;
        return ZEL_S_OK;
    }
    ~CNumberedEvent() override { ++m_tally.destroyed; }

private:
    Tally& m_tally;
    uint32_t m_poster;
    uint32_t m_number;
};

TEST(ComTaskThread, RunsOrDestroysEachEventOnceWheneverItIsStopped) {
    std::mt19937 random(7);
    for (int round = 0; round < 15; ++round) {
        Tally tally;
        KIVUTIL::ComTaskThread worker;
        std::vector<std::thread> posters;
        for (uint32_t poster = 0; poster < kPosters; ++poster) {
            posters.emplace_back([&, poster] {
                for (uint32_t i = 0; i < kEvents; ++i) {
                    worker.GetEventQueue()->PostEvent(new CNumberedEvent(tally, poster, i));
                }
            });
        }
        ASSERT_EQ(worker.Create("kivenc_test", 1, 1), ZEL_S_OK);
        const uint32_t stop_at = round % 3 == 0 ? 0 : random() % (kPosters * kEvents);
        while (tally.run < stop_at) std::this_thread::yield();
        worker.Stop();
        EXPECT_EQ(worker.Join(), ZEL_S_OK);
        for (std::thread& poster : posters) poster.join();
        EXPECT_EQ(tally.destroyed, kPosters * kEvents);
        EXPECT_GE(tally.run, stop_at);
        EXPECT_FALSE(tally.out_of_order);
        EXPECT_EQ(worker.GetEventQueue()->GetPendingEventsCount(), 0u);
    }
}

TEST(ComTaskThread, RunsEventsPostedBeforeItsStopAndTellsOfItsLife) {
    KivTestScope scope;
    KivTesting::KeepLog(2);
    std::string calls;
    KIVUTIL::ComTaskThread worker;
    EXPECT_TRUE(worker.GetStopFlag());
    EXPECT_EQ(worker.GetTimerQueue(), nullptr);
    ASSERT_EQ(worker.Create("kivenc_x", 1, 1), ZEL_S_OK);
    EXPECT_FALSE(worker.GetStopFlag());
    for (int i = 0; i < 12; ++i) KoPostInvoke(&worker, [&, i] { calls += std::to_string(i) + " "; });
    worker.Stop();
    worker.Stop();
    worker.Join();
    EXPECT_EQ(calls, "0 1 2 3 4 5 6 7 8 9 10 11 ");

    const std::string log = KivTesting::TakeLog();
    for (const char* line :
         {"2 KIV ComTaskThread::OnThreadRun, Begin. name=kivenc_x [this=0x", "2 KIV ComTaskThread::Stop\n",
          "1 KIV ComTaskThread::Stop, PostEvent Failed\n", "2 KIV ComTaskThread::OnThreadRun, End.\n"}) {
        EXPECT_NE(log.find(line), std::string::npos) << line;
    }
}

}  // namespace
